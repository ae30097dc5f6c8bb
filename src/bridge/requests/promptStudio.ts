// The prompt studio: a few AI employees turn a short request into a complete prompt, round by round. And the prompts that
// people keep from it as templates.

interface ById {
  readonly id: string;
}
interface Done {
  readonly ok: boolean;
}

export interface PromptStudioRequests {
  /** No model is asked yet. */
  PROMPT_STUDIO_CREATE: { asks: { readonly goal: string; readonly maxRounds?: number }; gets: PromptStudioSession };
  PROMPT_STUDIO_GET: { asks: ById; gets: PromptStudioSession | null };
  /** The newest first. */
  PROMPT_STUDIO_LIST: { gets: readonly PromptStudioSummary[] };
  /** Answers at once; the progress follows as events. */
  PROMPT_STUDIO_RUN_ROUND: { asks: PromptStudioRunRoundRequest; gets: PromptStudioSession };
  PROMPT_STUDIO_EDIT: { asks: PromptStudioEditRequest; gets: PromptStudioSession };
  /** The old version becomes a new one. */
  PROMPT_STUDIO_REVERT: { asks: ById & { readonly versionId: string }; gets: PromptStudioSession };
  /** `ok`: something was running. */
  PROMPT_STUDIO_CANCEL: { asks: ById; gets: Done };
  PROMPT_STUDIO_DELETE: { asks: ById; gets: Done };

  /** Those that were changed last first. */
  PROMPT_TEMPLATE_LIST: { gets: readonly PromptTemplate[] };
  PROMPT_TEMPLATE_SAVE: { asks: PromptTemplateSaveRequest; gets: PromptTemplate };
  PROMPT_TEMPLATE_DELETE: { asks: ById; gets: Done };
}

export interface PromptStudioPushes {
  PROMPT_STUDIO_EVENT: PromptStudioEvent;
}

export type SectionKey = 'goal' | 'background' | 'constraints' | 'deliverables' | 'acceptance';
export type Sections = Readonly<Record<SectionKey, string>>;

export interface PromptStudioRunRoundRequest extends ById {
  /** Questions without an answer are passed over. */
  readonly answers?: readonly { readonly questionId: string; readonly answer: string }[];
  /** One more round, also beyond the limit. */
  readonly force?: boolean;
}

export interface PromptStudioEditRequest extends ById {
  readonly sections: Partial<Sections>;
  readonly note?: string;
}

/** Records of it never change; a change is a new record. */
export interface PromptStudioSession {
  readonly id: string;
  /** In the user's words. */
  readonly goal: string;
  readonly title: string;
  /** Who speaks, in this order; the host comes last. */
  readonly roles: readonly StudioRole[];
  /** The oldest first. None is ever changed or removed. */
  readonly versions: readonly DraftVersion[];
  readonly currentVersionId: string;
  readonly rounds: readonly StudioRound[];
  readonly questions: readonly StudioQuestion[];
  readonly maxRounds: number;
  readonly status: 'idle' | 'running' | 'waiting_user';
  /** Milliseconds since 1970, as all times here. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface StudioRole {
  readonly id: string;
  readonly kind: 'analyst' | 'engineer' | 'qa' | 'expert' | 'host';
  readonly name: string;
  readonly icon: string;
  /** The employee who is this expert. */
  readonly roleId?: string;
}

export interface DraftVersion {
  readonly id: string;
  /** From 1 on. */
  readonly index: number;
  readonly sections: Sections;
  readonly by: 'seed' | 'host' | 'user' | 'revert';
  readonly note: string;
  readonly at: number;
  /** The round that made it. */
  readonly round?: number;
  /** Id of the version that came back. */
  readonly basedOn?: string;
}

export interface StudioRound {
  readonly index: number;
  readonly status: 'running' | 'done' | 'cancelled' | 'failed';
  readonly opinions: readonly Opinion[];
  /** What the host says of the new version, and what is new in it. */
  readonly summary?: string;
  readonly changes?: readonly string[];
  readonly finishedAt?: number;
}

export interface Opinion {
  readonly role: StudioRole;
  readonly status: 'pending' | 'running' | 'done' | 'skipped' | 'failed';
  readonly suggestions: readonly Suggestion[];
  readonly revised: Partial<Sections>;
  readonly questions: readonly string[];
  /** Why it failed, for people. */
  readonly error?: string;
}

export interface Suggestion {
  readonly section: SectionKey | 'general';
  readonly text: string;
}

export interface StudioQuestion {
  readonly id: string;
  readonly text: string;
  /** Absent while it is open; empty once it was passed over. */
  readonly answer?: string;
  readonly answeredAt?: number;
}

export interface PromptStudioSummary {
  readonly id: string;
  readonly title: string;
  readonly status: PromptStudioSession['status'];
  /** How many there are, as `versions`. */
  readonly rounds: number;
  readonly versions: number;
  readonly updatedAt: number;
}

/** Each has the whole session as it was then. */
export type PromptStudioEvent = { readonly id: string; readonly session: PromptStudioSession } & (
  | { readonly type: 'progress' | 'waiting-user' | 'done' }
  | { readonly type: 'cancelled'; readonly round: number }
  | { readonly type: 'error'; readonly message: string }
);

export interface PromptTemplate {
  readonly id: string;
  readonly title: string;
  readonly content: string;
  /** Of the draft that it was made from. */
  readonly sections?: Sections;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** With the id of a template it takes that one's place. */
export type PromptTemplateSaveRequest = Pick<PromptTemplate, 'content'> &
  Partial<Pick<PromptTemplate, 'id' | 'title' | 'sections'>>;
