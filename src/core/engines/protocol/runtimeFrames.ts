// Frames that listeners hear as a "runtimeEvent": one table from the frame's type to the event's record. Frames that have
// an event of their own, and frames that only the session itself handles, aren't in it.

import { type Loose, number, text } from '../../../base/loose.ts';
import {
  mapBackgroundProcess,
  mapDeliverables,
  mapPatchPreview,
  mapRetryStatus,
  mapToolOutputDelta,
  mapTurnDiff,
} from './activity.ts';
import { turnIdOf } from './fields.ts';
import { mapClarifyRequest, mapElicitationRequest } from './questions.ts';
import { mapReviewResult } from './review.ts';
import { mapTokenPayload } from './turnStart.ts';

const said = (frame: Loose) => ({ text: text(frame.text), ...turnIdOf(frame) });

const runtimeFrames = {
  reasoning: event('reasoning', mapTokenPayload),
  steerApplied: event('steer-applied', said),
  steerRequeued: event('steer-requeued', said),
  toolOutputDelta: event('tool-output', mapToolOutputDelta),
  patchPreview: event('patch-preview', mapPatchPreview),
  turnDiff: event('turn-diff', mapTurnDiff),
  retryStatus: event('retry-status', mapRetryStatus),
  reviewResult: event('review-result', mapReviewResult),
  clarifyRequest: event('clarify-request', mapClarifyRequest),
  elicitationRequest: event('elicitation-request', mapElicitationRequest),
  backgroundProcess: event('background-process', mapBackgroundProcess),
  deliverables: event('deliverables', (frame) => {
    const files = mapDeliverables(frame);
    return files && { files };
  }),
  contextCompacting: event('context-compacting', turnIdOf),
  contextCompacted: event('context-compacted', (frame) => ({
    beforeTokens: number(frame.before_tokens),
    afterTokens: number(frame.after_tokens),
    droppedMessages: number(frame.dropped_messages),
  })),
};

/** The event's kind in front of the record that the frame's mapper gives. */
function event<Kind extends string, Fields extends object>(kind: Kind, map: (frame: Loose) => Fields | undefined) {
  return (frame: Loose): ({ readonly kind: Kind } & Fields) | undefined => {
    const fields = map(frame);
    return fields && { kind, ...fields };
  };
}

type RuntimeFrames = typeof runtimeFrames;
export type FrameRuntimeEvent = NonNullable<ReturnType<RuntimeFrames[keyof RuntimeFrames]>>;

/** Nothing for any other frame, and for one that lacks what its event needs. */
export function mapRuntimeFrame(frame: Loose): FrameRuntimeEvent | undefined {
  const type = text(frame.type);
  return Object.hasOwn(runtimeFrames, type) ? runtimeFrames[type as keyof RuntimeFrames](frame) : undefined;
}
