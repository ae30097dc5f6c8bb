// What every component may ask of the application log. The log itself masks secrets; still, hand it none.

export interface LogContext {
  readonly traceId?: string;
  readonly sessionId?: string;
  readonly runId?: string;
}

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

export interface LogEntry extends LogContext {
  /** ISO 8601, UTC. */
  readonly timestamp: string;
  readonly level: LogLevel;
  readonly source: string;
  readonly message: string;
  readonly data?: unknown;
}

type Write = (source: string, message: string, data?: unknown, context?: LogContext) => void;

export interface Log {
  readonly debug: Write;
  readonly info: Write;
  readonly warn: Write;
  readonly error: Write;
  /** Written whatever the minimum level. */
  readonly audit: Write;
}

const nothing: Write = () => {};

/** For tests and for whatever runs before the log is open. */
export const silentLog: Log = { debug: nothing, info: nothing, warn: nothing, error: nothing, audit: nothing };
