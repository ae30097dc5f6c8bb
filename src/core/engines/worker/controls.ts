// Acts on one conversation that the runtime service keeps: steers, stops and answers its turn, and corrects its history
// and goal. No call throws: what goes wrong comes back with a reason and a sentence for people.

import { MAX_EXPECT_TEXT, MAX_STEER_CHARS, SERVICE_PATHS } from '../../../../agent/contract.ts';
import { finiteNumber, type Loose, list, number, numeric, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import { YelvoApiClient } from '../../runtime/client.ts';
import { cut } from '../protocol/fields.ts';
import { mapModelShares } from '../protocol/turnEnd.ts';
import type { ElicitationAction, SubagentAction } from '../session.ts';
import { type ControlFailure, classifyAgentError, unavailable } from './controlFailure.ts';

export interface ControlEndpoint {
  /** The supervisor of the runtime service, if there is one. */
  readonly yelvoApiProc?: {
    getStatus(): string;
    getBaseUrl(): string;
    getBearerToken(): string;
  } | null;
}

export type ControlResult<Reply> = { readonly ok: true; readonly data: Reply } | ControlFailure;

interface Request<Reply> {
  /** Below the conversation's own path. */
  readonly path: string;
  /** Absent for a request that only reads. */
  readonly body?: Loose;
  readonly timeoutMs: number;
  readonly read: (reply: Loose) => Reply;
}

const MAX_SESSION_ID = 256;
const MAX_REPLY_TEXT = 8000;
const MAX_COMPACT_FOCUS = 500;
/** For requests that only read; any other is sent once. */
const READ_RETRY_DELAYS_MS = [0, 500, 1500];

const isSessionId = (id: unknown): boolean =>
  typeof id === 'string' && id.length <= MAX_SESSION_ID && /^[\w.:-]+$/.test(id) && id !== '.' && id !== '..';

const invalidSessionId = (): ControlFailure => ({ ok: false, reason: 'error', message: t('会话 id 不合法') });

async function call<Reply>(
  endpoint: ControlEndpoint,
  sessionId: string,
  { path, body, timeoutMs, read }: Request<Reply>,
): Promise<ControlResult<Reply>> {
  if (!isSessionId(sessionId)) return invalidSessionId();
  const client = clientOf(endpoint);
  if (!client) return unavailable();
  try {
    const address = `${SERVICE_PATHS.conversation}/${encodeURIComponent(sessionId)}${path}`;
    const reply = body ? await client.postRaw(address, body, timeoutMs) : await client.getRaw(address, timeoutMs);
    if (typeof reply === 'object' && reply !== null) return { ok: true, data: read(record(reply)) };
    return { ok: false, reason: 'error', message: t('运行时返回了无法识别的结果') };
  } catch (error) {
    return classifyAgentError(error);
  }
}

/** Nothing while the service can't be asked. */
function clientOf({ yelvoApiProc: service }: ControlEndpoint): YelvoApiClient | undefined {
  try {
    if (service?.getStatus() !== 'ready') return undefined;
    return new YelvoApiClient({
      baseUrl: service.getBaseUrl(),
      getBearerToken: () => service.getBearerToken(),
      retry: { delaysMs: READ_RETRY_DELAYS_MS },
    });
  } catch {
    return undefined;
  }
}

/** The service's own yes or no to a request that reached it. */
export interface Receipt {
  readonly ok: boolean;
  readonly reason?: string;
}

const receipt = ({ ok, reason }: Loose): Receipt => present({ ok: ok === true, reason: text(reason) || undefined });

export const steerSession = (endpoint: ControlEndpoint, sessionId: string, message: string) =>
  call(endpoint, sessionId, {
    path: '/steer',
    body: { text: cut(message, MAX_STEER_CHARS) },
    timeoutMs: 5000,
    read: ({ accepted, mode, reason }) =>
      present({
        accepted: accepted === true,
        mode: mode === 'merged' ? ('merged' as const) : ('no_active_turn' as const),
        reason: text(reason) || undefined,
      }),
  });

/** Either id names the turn; without both it is the running one. */
export const cancelSessionTurn = (endpoint: ControlEndpoint, sessionId: string, turnId?: string, runId?: string) =>
  call(endpoint, sessionId, {
    path: '/cancel',
    body: present({ turnId, runId }),
    timeoutMs: 5000,
    read: ({ cancelled, reason }) => present({ cancelled: cancelled === true, reason: text(reason) || undefined }),
  });

/** Takes back the last turns, or all from the one on that the agent's "turnStarted" named so. */
export const rollbackSession = (endpoint: ControlEndpoint, sessionId: string, turns: number | string) =>
  call(endpoint, sessionId, {
    path: '/rollback',
    body: typeof turns === 'string' ? { turn_id: turns } : { turns },
    timeoutMs: 20_000,
    read: (reply) =>
      present({
        ...receipt(reply),
        removedMessages: numeric(reply.removed_messages) ?? 0,
        restoredPrompt: typeof reply.restored_prompt === 'string' ? reply.restored_prompt : undefined,
      }),
  });

/** Copies what was said before one of the user's turns into a new session: its place from 0 on, or the agent's own id. */
export async function forkSession(
  endpoint: ControlEndpoint,
  sessionId: string,
  beforeUserTurn: number | string,
  newSessionId: string,
): Promise<ControlResult<Receipt & { readonly inheritedTurns: number }>> {
  if (!isSessionId(newSessionId)) return invalidSessionId();
  return call(endpoint, sessionId, {
    path: '/fork',
    body: {
      [typeof beforeUserTurn === 'string' ? 'before_turn_id' : 'before_user_turn']: beforeUserTurn,
      new_session_id: newSessionId,
    },
    timeoutMs: 20_000,
    read: (reply) => ({ ...receipt(reply), inheritedTurns: number(reply.inherited_turns) }),
  });
}

/** What a summary of the older turns is made with and should keep. */
export interface CompactionWish {
  readonly model?: string;
  readonly provider?: string;
  readonly focus?: string;
}

export interface CompactionNeeds extends ControlEndpoint {
  /** Told what the summary took. */
  readonly tokenTracker: { record(use: TokenUse): unknown } | undefined;
}

/** Stops a running turn first. */
export function compactSession(
  needs: CompactionNeeds,
  sessionId: string,
  { model, provider, focus }: CompactionWish = {},
) {
  const startedAt = Date.now();
  return call(needs, sessionId, {
    path: '/compact',
    body: present({
      when_busy: 'stop_first',
      model: text(model).trim().slice(0, 200) || undefined,
      provider: text(provider).trim().slice(0, 100) || undefined,
      focus: text(focus).trim().slice(0, MAX_COMPACT_FOCUS) || undefined,
    }),
    timeoutMs: 180_000,
    read: (reply) => {
      const timestamp = Date.now();
      const use = { timestamp, roleId: 'context_compaction', sessionId, durationMs: timestamp - startedAt };
      for (const { cacheReadTokens: cachedTokens, ...share } of mapModelShares(reply.spent)) {
        needs.tokenTracker?.record({ ...use, ...share, cachedTokens });
      }
      return present({
        ...receipt(reply),
        beforeTokens: finiteNumber(reply.before_tokens),
        afterTokens: finiteNumber(reply.after_tokens),
        detail: cut(reply.detail, 300) || undefined,
        deferred: reply.deferred === true || undefined,
        stopRequested: reply.stop_requested === true || undefined,
        stoppedTurn: reply.stopped_turn === true || undefined,
      });
    },
  });
}

/** `ForgetRequest` of the agent's contract says what each field means there. */
export interface MessageToDelete {
  /** As the agent's "turnStarted" named it. */
  readonly turnId?: string;
  /** Counted from the first message that the user wrote. */
  readonly userTurn?: number;
  /** "turn" is the user's message, "assistant" the reply to it, "text" what was sent along with other messages. */
  readonly part: 'turn' | 'assistant' | 'text';
  readonly text?: string;
  /** The runtime refuses when it holds another text there. */
  readonly expectText?: string;
}

export const deleteSessionMessage = (
  endpoint: ControlEndpoint,
  sessionId: string,
  { turnId, userTurn, part, text: sentAlong, expectText }: MessageToDelete,
) =>
  call(endpoint, sessionId, {
    path: '/messages/delete',
    body: present({
      turn_id: turnId,
      user_turn: userTurn,
      part,
      text: sentAlong,
      expect_text: expectText?.slice(0, MAX_EXPECT_TEXT),
    }),
    timeoutMs: 30_000,
    read: receipt,
  });

export const respondSessionElicitation = (
  endpoint: ControlEndpoint,
  sessionId: string,
  {
    requestId,
    action,
    content,
  }: { readonly requestId: string; readonly action: ElicitationAction; readonly content?: Loose },
) =>
  call(endpoint, sessionId, {
    path: '/elicitation',
    body: present({ request_id: requestId, action, content: action === 'accept' ? content : undefined }),
    timeoutMs: 15_000,
    read: receipt,
  });

/** Without an answer the person declined. */
export const respondSessionClarify = (
  endpoint: ControlEndpoint,
  sessionId: string,
  { requestId, answer }: { readonly requestId: string; readonly answer?: string },
) =>
  call(endpoint, sessionId, {
    path: '/clarify',
    body:
      answer === undefined
        ? { request_id: requestId, action: 'cancel' }
        : { request_id: requestId, action: 'accept', answer: cut(answer, MAX_REPLY_TEXT) },
    timeoutMs: 15_000,
    read: receipt,
  });

export const controlSessionSubagent = (
  endpoint: ControlEndpoint,
  sessionId: string,
  {
    subagentId,
    action,
    message,
  }: { readonly subagentId?: string; readonly action: SubagentAction; readonly message?: string },
) =>
  call(endpoint, sessionId, {
    path: '/subagents/control',
    body: present({
      action,
      subagent_id: subagentId || undefined,
      text: action === 'steer' ? cut(message, MAX_REPLY_TEXT) || undefined : undefined,
    }),
    timeoutMs: 30_000,
    read: (reply) =>
      present({
        ...receipt(reply),
        subagents: Array.isArray(reply.subagents) ? list(reply.subagents).slice(0, 100).map(record) : undefined,
      }),
  });

/** The goal as the runtime holds it. */
export const getSessionGoal = (endpoint: ControlEndpoint, sessionId: string) =>
  call(endpoint, sessionId, { path: '/goal', timeoutMs: 5000, read: ({ goal }) => ({ goal }) });

export type GoalChange =
  | {
      readonly action: 'set';
      readonly objective: string;
      readonly token_budget?: number;
      readonly max_turns?: number;
    }
  | { readonly action: 'add_subgoal'; readonly text: string }
  | { readonly action: 'pause' | 'resume' | 'clear' };

export const postSessionGoal = (endpoint: ControlEndpoint, sessionId: string, change: GoalChange) =>
  call(endpoint, sessionId, { path: '/goal', body: change, timeoutMs: 15_000, read: ({ goal }) => ({ goal }) });

export interface HistoryMessage {
  readonly role: 'user' | 'assistant';
  readonly content: string;
  /** The agent's own id of the turn that the message began. */
  readonly turn_id?: string;
  /** Whose data the reply may repeat. */
  readonly databases?: readonly string[];
}

/** The agent then knows these messages and no others. */
export const replaceSessionHistory = (
  endpoint: ControlEndpoint,
  sessionId: string,
  messages: readonly HistoryMessage[],
) => call(endpoint, sessionId, { path: '/history', body: { messages }, timeoutMs: 30_000, read: receipt });
