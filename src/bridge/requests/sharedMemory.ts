// What the main window hears of the account's shared memory.

export interface SharedMemoryPushes {
  /** Its file couldn't be opened. Until the application ends, entries are kept in memory only. */
  MEMORY_DEGRADED: MemoryDegraded;
}

export interface MemoryDegraded {
  readonly from: 'sqlite';
  readonly to: 'in-memory';
  readonly reason: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}
