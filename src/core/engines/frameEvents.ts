// What a session's listeners hear of a turn's frames, be it the user's turn or one that the agent started by itself.

import { humanizeFailure } from './errorTexts.ts';
import type { Frame, SessionState } from './protocol/frames.ts';
import { frameState } from './protocol/frames.ts';
import { mapPermissionRequestPayload } from './protocol/permissionRequest.ts';
import { mapRuntimeFrame } from './protocol/runtimeFrames.ts';
import {
  mapSubagentCompletePayload,
  mapSubagentProgressPayload,
  mapSubagentStartPayload,
} from './protocol/subagents.ts';
import { mapToolResultPayload, mapToolUsePayload } from './protocol/toolCalls.ts';
import {
  mapCompletionStats,
  mapContextUsage,
  mapModelShare,
  mapTurnOutcome,
  type TurnOutcome,
} from './protocol/turnEnd.ts';
import { mapTokenPayload } from './protocol/turnStart.ts';
import { mapReceiptWarning, mapWarningPayload } from './protocol/warnings.ts';
import type { SessionEvent, SessionPayload, TurnComplete } from './sessionEvents.ts';

export type Tell = <Event extends SessionEvent>(event: Event, payload: SessionPayload<Event>) => void;

const tellers: Readonly<Record<string, (frame: Frame, tell: Tell) => void>> = {
  token: (frame, tell) => {
    const token = mapTokenPayload(frame);
    if (token) tell('token', token);
  },
  toolUse: (frame, tell) => tell('toolUse', mapToolUsePayload(frame)),
  toolResult: (frame, tell) => tell('toolResult', mapToolResultPayload(frame)),
  permissionRequest: (frame, tell) => tell('permissionRequest', mapPermissionRequestPayload(frame)),
  spent: (frame, tell) => tell('spent', mapModelShare(frame)),
  subagentStart: (frame, tell) => tell('subagentStart', mapSubagentStartPayload(frame)),
  subagentProgress: (frame, tell) => tell('subagentProgress', mapSubagentProgressPayload(frame)),
  subagentComplete: (frame, tell) => tell('subagentComplete', mapSubagentCompletePayload(frame)),
  warning: (frame, tell) => {
    const receipt = mapReceiptWarning(frame);
    if (!receipt) tell('warning', mapWarningPayload(frame));
    else if (receipt !== 'ignore') tell('runtimeEvent', receipt);
  },
};

/** Frames that begin or end a turn, or only change its state, tell nothing here. */
export function tellFrame(frame: Frame, tell: Tell): void {
  if (Object.hasOwn(tellers, frame.type)) {
    tellers[frame.type]?.(frame, tell);
    return;
  }
  const event = mapRuntimeFrame(frame);
  if (event) tell('runtimeEvent', event);
}

/** The state in which a frame puts the session. */
export function stateAfter(frame: Frame): SessionState | undefined {
  if (frame.type === 'toolUse') return 'calling_tool';
  if (frame.type === 'permissionRequest') return 'waiting_for_permission';
  return frame.type === 'stateChange' ? frameState(frame) : undefined;
}

/** What a "complete" frame says. The streamed reply counts when the frame doesn't repeat it. */
export const completionOf = (
  frame: Frame,
  { reply, startedAt }: { readonly reply: string; readonly startedAt: number },
): TurnComplete & { readonly outcome: TurnOutcome } => ({
  finalMessage: typeof frame.final_message === 'string' ? frame.final_message : reply,
  stats: mapCompletionStats(frame.stats, Date.now() - startedAt, frame.usage),
  outcome: withSentence(mapTurnOutcome(frame)),
});

function withSentence(outcome: TurnOutcome): TurnOutcome {
  const { failure } = outcome;
  return failure ? { ...outcome, failure: { ...failure, message: humanizeFailure(failure) } } : outcome;
}

/** Goes before "complete": how full the context is, and how the turn ended when there is anything to say about it. */
export function tellEnding(outcome: TurnOutcome, tell: Tell, frame?: Frame): void {
  const usage = mapContextUsage(frame?.usage);
  if (usage) tell('runtimeEvent', { kind: 'context-usage', usage });
  if (!outcome.completed || outcome.partial || outcome.rateLimits) {
    tell('runtimeEvent', { kind: 'turn-outcome', ...outcome });
  }
}
