// What was said in a conversation, line by line, and the pages in which windows get it.

import type { FileChange } from './approvals.ts';

/** Writers may add fields; they are kept. */
export interface Utterance {
  /** Unique within the transcript. */
  readonly id: string;
  /** "user", "system", "cron", "tool", or the role id of whoever speaks. */
  readonly speakerId: string;
  readonly speakerName: string;
  readonly content: string;
  readonly kind: UtteranceKind;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly runId?: string;
  readonly nodeId?: string;
  readonly toolCalls?: readonly ToolCallRecord[];
  /** The reply waits for the user's decision among `options`, if there are any. */
  readonly pendingHumanInput?: true;
  readonly options?: readonly string[];
  readonly meta?: UtteranceMeta;
}

export type UtteranceKind =
  /** A user message that starts a turn or a run. */
  | 'trigger'
  /** A user message while a turn or run is going on. */
  | 'interjection'
  /** A reply or result of an employee, tool or job. */
  | 'node'
  /** A system note or timeline entry. */
  | 'system'
  /** A summary card of the project manager. */
  | 'pm-summary';

export interface ToolCallRecord {
  readonly toolUseId: string;
  readonly toolName: string;
  readonly toolInput?: Readonly<Record<string, unknown>>;
  /** "completed" for workflow tools. */
  readonly status: 'pending' | 'running' | 'success' | 'error' | 'completed';
  readonly startedAt?: number;
  readonly completedAt?: number;
  readonly output?: unknown;
  readonly isError?: boolean;
  /** A person or a rule has refused it. */
  readonly denied?: true;
  /** The turn ended before the call did: `output` is what it had said by then. Its status stays as it was. */
  readonly interrupted?: true;
  readonly explore?: boolean;
  readonly parentToolUseId?: string;
  readonly dataAccess?: unknown;
  /** What it was to change, as its permission request told. */
  readonly fileChanges?: readonly FileChange[];
  /** `output` is a preview; the whole text lies in `outputFile`. */
  readonly outputTruncated?: true;
  readonly outputFile?: string;
  /** What counts of an output that became a preview. */
  readonly outputFacts?: OutputFacts;
}

export interface OutputFacts {
  readonly success?: unknown;
  readonly ok?: unknown;
  readonly exit_code?: unknown;
  readonly output_path?: unknown;
  readonly outputPath?: unknown;
  readonly error?: string | true;
  readonly artifacts?: readonly { readonly path: unknown }[];
}

/** A stretch of a reply: text between tool calls, or calls between texts. */
export type Segment =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'tools'; readonly toolUseIds: readonly string[] };

/** Facts of the writer. */
export interface UtteranceMeta {
  readonly usage?: unknown;
  readonly errorDetail?: unknown;
  readonly localReply?: boolean;
  readonly execTarget?: unknown;
  readonly roleSig?: string;
  readonly stopped?: boolean;
  readonly stopReason?: string;
  readonly autonomous?: boolean;
  readonly turnKind?: string;
  /** As the agent names the turn. */
  readonly turnId?: string;
  readonly steer?: boolean;
  readonly autoResume?: boolean;
  readonly hookBlocked?: boolean;
  readonly capabilityBlocked?: unknown;
  /** The message before it never reached the agent. */
  readonly undelivered?: boolean;
  readonly turnInterrupted?: boolean;
  /** On the line that ended a turn: the user's lines in it that the agent gets with the next message only. */
  readonly unreadAdditions?: readonly string[];
  /** On the line that ended a turn: its message went out behind earlier turns, so the agent remembers those in it, too. */
  readonly hasHistory?: boolean;
  /** The engine didn't start. That is repaired, and then the message can be sent again. */
  readonly engineNotStarted?: true;
  /** Why the turn didn't come to its end. */
  readonly failure?: { readonly kind: string; readonly message: string };
  /** Makes the utterance a timeline entry. */
  readonly timeline?: { readonly kind: string; readonly data?: TimelineData };
  readonly excludeFromContext?: boolean;
  /** The file with the whole output, of which `content` is a part. */
  readonly fullOutputPath?: string;
  /** The reply as it came, in place of `content` for whoever shows it. */
  readonly segments?: readonly Segment[];
  /** The whole reply, when paragraphs of it were taken out because they repeat the system's own rules. */
  readonly original?: string;
  readonly reasoning?: { readonly text: string; readonly startedAt: number; readonly endedAt: number };
  readonly turnDiff?: readonly { readonly path: string; readonly added: number; readonly removed: number }[];
  /** The user's own words, where `content` holds more for employees. */
  readonly said?: string;
  /** What only the model gets to read beside the user's text. */
  readonly modelContext?: string;
  /** Several for a message that was written in pieces. */
  readonly requestId?: string | readonly string[];
  /** The prompt that a group writes, as this member has left it. */
  readonly promptDraft?: string;
  readonly [fact: string]: unknown;
}

/** What a timeline entry is about. */
export interface TimelineData {
  /** Of a decision about a tool call, as `decider`: "auto" when no person was asked. */
  readonly approved?: boolean;
  readonly decider?: string;
  /** The file that it is about. */
  readonly path?: string;
  readonly [fact: string]: unknown;
}

export interface TranscriptPageRequest {
  /** Exactly these utterances. */
  readonly ids?: readonly string[];
  /** Positions of a run, `to` excluded, and the utterance that started it. */
  readonly range?: RunRange;
  readonly runId?: string;
  readonly limit?: number;
  /** The page ends just before this utterance. */
  readonly beforeId?: string;
  /** The page reaches back to the last utterance of this workflow node. */
  readonly nodeId?: string;
  readonly fileRefs?: boolean;
  /** Asks for the whole output of this tool call. */
  readonly toolUseId?: string;
}

export interface RunRange {
  readonly from?: number;
  readonly to?: number;
  readonly triggerId?: string;
}

export interface FileRefs {
  /** The lines by which messages name their attachments. */
  readonly attachmentLines: readonly string[];
  readonly written: readonly string[];
}

export interface TranscriptPage {
  readonly utterances: readonly Utterance[];
  readonly hasMore: boolean;
  /** User turns before the page, when there is more. */
  readonly userTurnsBefore?: number;
  readonly fileRefs?: FileRefs;
  readonly toolOutput?: string;
}
