/*
 * Runs a table of frames through mapRuntimeFrame and compares each event as a whole. The frames
 * are typed by the agent's contract, so a row that no longer fits it fails type checking.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentFrame } from '../../../../agent/contract.ts';
import { mapRuntimeFrame } from './runtimeFrames.ts';

/**
 * Named as on the wire so that the rows can use the shorthand; events carry it as turnId.
 */
const turn_id = 't1';
/**
 * The compacted event has no turnId although its frame names a turn, because its mapper copies
 * just the three counts. A seq of 0 must survive as a real value. The last two rows have types
 * that aren't in the mapper's table, so they give undefined.
 */
const frames: readonly (readonly [AgentFrame, object | undefined])[] = [
  [
    { type: 'reasoning', turn_id, text: 'Hm' },
    { kind: 'reasoning', text: 'Hm', turnId: 't1' },
  ],
  [
    { type: 'steerApplied', turn_id, text: 'a' },
    { kind: 'steer-applied', text: 'a', turnId: 't1' },
  ],
  [
    { type: 'steerRequeued', turn_id, text: 'a\nb' },
    { kind: 'steer-requeued', text: 'a\nb', turnId: 't1' },
  ],
  [
    { type: 'contextCompacting', turn_id },
    { kind: 'context-compacting', turnId: 't1' },
  ],
  [
    { type: 'contextCompacted', turn_id, before_tokens: 9, after_tokens: 4, dropped_messages: 2 },
    { kind: 'context-compacted', beforeTokens: 9, afterTokens: 4, droppedMessages: 2 },
  ],
  [
    { type: 'retryStatus', turn_id, attempt: 1, max_attempts: 3, wait_seconds: 2, reason_kind: 'network' },
    { kind: 'retry-status', attempt: 1, maxAttempts: 3, waitSeconds: 2, reasonKind: 'network', turnId: 't1' },
  ],
  [
    { type: 'toolOutputDelta', turn_id, tool_use_id: 'u', stream: 'stderr', text: 'x', seq: 0 },
    { kind: 'tool-output', toolUseId: 'u', stream: 'stderr', text: 'x', seq: 0, turnId: 't1' },
  ],
  [{ type: 'token', turn_id, text: 'a' }, undefined],
  [{ type: 'stateChange', state: 'idle' }, undefined],
];

for (const [frame, event] of frames) {
  test(`"${frame.type}" ${event ? 'becomes a runtime event' : 'has an event of its own'}`, () => {
    assert.deepEqual(mapRuntimeFrame({ ...frame }), event);
  });
}
