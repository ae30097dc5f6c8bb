// What is remembered of chats: short notes that employees get in later ones. People see them, correct them and delete them.

export interface MemoryRequests {
  /** Looks for what is worth remembering in the last rounds of a chat at once. */
  MEMORY_DISTILL: { asks: { readonly conversationId: string }; gets: { readonly knowledgeCount: number } };
  /** Oldest first. */
  MEMORY_GET_FRAGMENTS: { gets: readonly MemoryFragment[] };
  /** What a new chat would get, the most important first. */
  MEMORY_GET_RELEVANT: {
    asks: { readonly roleId?: string; readonly workspaceId?: string; readonly limit?: number };
    gets: readonly MemoryFragment[];
  };
  /** With an id it takes the place of what was remembered there. */
  MEMORY_SAVE_FRAGMENT: {
    asks: { readonly id?: string; readonly content: string; readonly type?: string; readonly workspaceId?: string };
    gets: MemoryFragment;
  };
  MEMORY_DELETE_FRAGMENT: { asks: { readonly id: string }; gets: { readonly ok: boolean } };
  MEMORY_STATS: { gets: MemoryStats };
}

export interface MemoryPushes {
  /** A chat was looked through. */
  MEMORY_DISTILL_COMPLETED: { readonly knowledgeCount: number };
  /** By a person. */
  MEMORY_FRAGMENT_ADDED: MemoryFragment;
}

export interface MemoryFragment {
  readonly id: string;
  /** "user": a person wrote it; "system": it was merged from others. */
  readonly sourceAgentId?: string;
  readonly sourceRoleId?: string;
  /** The chat that it comes from. */
  readonly sessionId?: string;
  /** Absent: it holds everywhere. */
  readonly workspaceId?: string;
  /** "conversation_summary", "fact", "decision", "code_pattern", "bug_fix", or whatever a model calls it. */
  readonly type: string;
  readonly content: string;
  /** From 0 to 1. */
  readonly importance: number;
  /** How often employees got it. */
  readonly referenceCount: number;
  readonly tags: readonly string[];
  /** Milliseconds since 1970, as the next one. */
  readonly createdAt: number;
  readonly lastAccessedAt: number;
  readonly distilled: true;
  /** 0: by a person; 1: from a chat; 2: merged. */
  readonly distillLevel: number;
  /** Of what it was merged, so that a chat that is deleted can be taken out again. */
  readonly parts?: readonly Pick<MemoryFragment, 'sessionId' | 'content'>[];
}

export interface MemoryStats {
  readonly total: number;
  readonly byType: Readonly<Record<string, number>>;
  readonly byLevel: Readonly<Record<number, number>>;
}
