// Some model channels refuse a request whose thinking doesn't fit under their limit for the reply. Such a turn is sent
// again with a limit of ours, unless it had changed anything by then; the session and its model keep the limit. They keep
// the one that the agent found by itself, too.

import { detectChannelErrorReply, rejectedNoticeKind } from '../../../base/billing/channelReply.ts';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { classifyConsequence } from '../../../core/approvals/call/consequence.ts';

const REJECTED_OUTPUT_CAP = 32_000;
export const MAX_REJECTED_RETRIES = 3;
const MAX_SESSIONS = 2000;

const namesOutputLimit = /max_(?:completion_|output_)?tokens/i;

export interface EndedTurn {
  readonly sessionId: string;
  /** The turn's final text. */
  readonly reply: string;
  /** How often the turn was sent again already. */
  readonly attempts: number;
  /** The message that was sent. */
  readonly sent: string;
  readonly tools: readonly { readonly toolName: string; readonly toolInput?: unknown }[];
  /** What a turn that has read something already is told to go on with. */
  readonly resume: string;
}

export class OutputCaps {
  /** The model of each session's latest turn. */
  readonly #models = new BoundedMap<string, string>(MAX_SESSIONS);
  readonly #cappedSessions = new BoundedMap<string, number>(MAX_SESSIONS);
  readonly #cappedModels = new Map<string, number>();
  /** Their channel refuses the limit itself. */
  readonly #uncappableModels = new Set<string>();

  /** The most tokens that the turn's reply may have; nothing when the channel's own limit will do. */
  outputCapFor(sessionId: string | undefined, model = ''): number | undefined {
    const key = model.trim().toLowerCase();
    if (sessionId && key) this.#models.set(sessionId, key);
    if (this.#uncappableModels.has(key)) return undefined;
    return this.#cappedModels.get(key) ?? this.#cappedSessions.get(sessionId ?? '');
  }

  /** The session's model refuses requests without this limit. */
  keepCap(sessionId: string, tokens: number): void {
    const model = this.#models.get(sessionId);
    this.#cappedSessions.set(sessionId, tokens);
    if (model) this.#cappedModels.set(model, tokens);
  }

  /** The message to send again, or nothing when the turn is over. */
  rejectedRetryMessage({ sessionId, reply, attempts, sent, tools, resume }: EndedTurn): string | undefined {
    const refusal = detectChannelErrorReply(reply);
    if (!refusal || !sessionId || attempts >= MAX_REJECTED_RETRIES) return undefined;
    if (refusal.kind === 'rejected' && rejectedNoticeKind(refusal.raw) === 'rejected-thinking') {
      this.keepCap(sessionId, REJECTED_OUTPUT_CAP);
    } else if (this.#isCapped(sessionId) && namesOutputLimit.test(refusal.raw)) this.#giveUpCap(sessionId);
    else return undefined;
    if (tools.length === 0) return sent;
    return tools.every((call) => classifyConsequence(call).cls === 'read') ? resume : undefined;
  }

  #isCapped(sessionId: string): boolean {
    return this.#cappedSessions.has(sessionId) || this.#cappedModels.has(this.#models.get(sessionId) ?? '');
  }

  #giveUpCap(sessionId: string): void {
    const model = this.#models.get(sessionId);
    this.#cappedSessions.delete(sessionId);
    if (!model) return;
    this.#cappedModels.delete(model);
    this.#uncappableModels.add(model);
  }
}
