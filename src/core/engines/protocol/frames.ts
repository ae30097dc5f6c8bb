// The desktop's side of the turn protocol: what a frame is, how the agent's words read here, and the protocol's limits.
// Frame types, fields and the words that both sides use stand in the agent's contract.

import type { WireState } from '../../../../agent/contract.ts';
import type { Loose } from '../../../base/loose.ts';

export { CODES, MAX_STEER_CHARS } from '../../../../agent/contract.ts';

/** One message, in either direction. Only its type is certain: every other field is read as a value from outside. */
export type Frame = Loose & { readonly type: string };

export type SessionState = 'idle' | 'thinking' | 'calling_tool' | 'waiting_for_permission' | 'error' | 'closed';

export const WIRE_STATE_MAP: Readonly<Record<WireState, SessionState>> = {
  idle: 'idle',
  thinking: 'thinking',
  calling_tool: 'calling_tool',
  waiting_for_permission: 'waiting_for_permission',
  waiting_for_consent: 'waiting_for_permission',
  error: 'error',
  closed: 'closed',
};

/** The session state of a "stateChange" frame; nothing for a word that isn't in the table. */
export const frameState = ({ state }: Loose): SessionState | undefined =>
  typeof state === 'string' && Object.hasOwn(WIRE_STATE_MAP, state) ? WIRE_STATE_MAP[state as WireState] : undefined;

export const TOOLSET_NAME = /^[a-z0-9][\w.:-]{0,63}$/i;

const MAX_CAPABILITY_NAMES = 200;
const CAPABILITY_NAME_RE = /^[a-z][a-z0-9_.:-]{0,63}$/;

/** What the agent declares in "ready". Names of another form are left out one by one. */
export function declaredCapabilities({ capabilities }: Loose): ReadonlySet<string> {
  const names = Array.isArray(capabilities) ? capabilities : [];
  const valid = names.filter((name): name is string => typeof name === 'string' && CAPABILITY_NAME_RE.test(name));
  return new Set(valid.slice(0, MAX_CAPABILITY_NAMES));
}

/** A frame's place in the turn's event stream; only the runtime service numbers them. */
export const frameStreamSeq = ({ stream_seq }: Loose): number | undefined =>
  Number.isSafeInteger(stream_seq) ? (stream_seq as number) : undefined;

export const MAX_PATH = 4096;
export const MAX_RATE_LIMITS = 16;
export const REVIEW_MAX_FINDINGS = 50;
export const MAX_DIFF_FILES = 500;
export const CHANGE_KINDS = ['add', 'modify', 'delete', 'rename'] as const;
export const MAX_PROMPT_TEXT = 8000;
export const MAX_SCHEMA_JSON = 65_536;
export const MAX_CHOICES = 20;
export const CLARIFY_ANSWER_MAX = 16_000;
export const CLARIFY_ITEMS_MAX = 20;
export const CONTEXT_SECTION_MAX_CHARS = 65_536;
export const MAX_HOST_TOOLS = 64;
export const MAX_DELIVERABLES = 8;
export const MAX_DESCRIPTION = 500;
export const MAX_SUBGOALS = 200;
export const MAX_PAUSED_REASON_CHARS = 500;
export const SUBAGENT_PROGRESS_KINDS = ['thinking', 'tool_use', 'nested_summary'] as const;
export const GOAL_STATUSES = ['active', 'paused', 'blocked', 'usage_limited', 'budget_limited', 'complete'] as const;
