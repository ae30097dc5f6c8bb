/*
 * Gives every mapper of the protocol frames whose fields all hold the same odd value and asks only
 * that none throws; what they return isn't looked at. One test runs per value and goes through the
 * whole list of mappers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../../base/loose.ts';
import { declaredCapabilities, frameState, frameStreamSeq } from './frames.ts';
import { mapPermissionRequestPayload } from './permissionRequest.ts';
import { mapRuntimeFrame } from './runtimeFrames.ts';
import { mapSubagentCompletePayload, mapSubagentProgressPayload, mapSubagentStartPayload } from './subagents.ts';
import { detectApprovalRequiredText, mapToolResultPayload, mapToolUsePayload, toolInputDigest } from './toolCalls.ts';
import { mapCompletionStats, mapContextUsage, mapTurnOutcome } from './turnEnd.ts';
import { mapTokenPayload, mapTurnStarted } from './turnStart.ts';
import { mapErrorFields, mapReceiptWarning, mapWarningPayload } from './warnings.ts';

/**
 * These share mapRuntimeFrame, which needs a real type to reach the reader behind it.
 */
const runtimeTypes =
  `reasoning steerApplied toolOutputDelta patchPreview turnDiff retryStatus reviewResult clarifyRequest
  elicitationRequest backgroundProcess deliverables contextCompacted`.split(/\s+/);

/**
 * Passes every field through except the type, since an odd value there would keep the frame from
 * its reader.
 */
const withType = (type: string, frame: Loose): Loose =>
  new Proxy({}, { get: (_, name) => (name === 'type' ? type : frame[String(name)]) });

const mappers: readonly ((frame: Loose) => unknown)[] = [
  declaredCapabilities,
  frameState,
  frameStreamSeq,
  mapTurnStarted,
  mapTokenPayload,
  mapToolUsePayload,
  mapToolResultPayload,
  mapPermissionRequestPayload,
  mapReceiptWarning,
  mapWarningPayload,
  mapErrorFields,
  mapSubagentStartPayload,
  mapSubagentProgressPayload,
  mapSubagentCompletePayload,
  mapTurnOutcome,
  mapContextUsage,
  (frame) => mapCompletionStats(frame, 0, frame),
  (frame) => toolInputDigest(frame.tool_input),
  (frame) => detectApprovalRequiredText(frame.output),
  ...runtimeTypes.map((type) => (frame: Loose) => mapRuntimeFrame(withType(type, frame))),
];

const depth = 100_000;
const values = [
  'null',
  'true',
  '-1',
  '1e999',
  '""',
  '"\\ud800"',
  '[]',
  '[null,[],{}]',
  '{"toString":1,"__proto__":null}',
];
for (const json of [...values, '['.repeat(depth) + ']'.repeat(depth)]) {
  test(`every mapper takes a frame whose fields are all ${json.slice(0, 40)}`, () => {
    const value: unknown = JSON.parse(json);
    // Any field that is read gives the value, but the proxy's target is empty, so spreading the
    // frame or listing its keys yields nothing.
    const frame: Loose = new Proxy({}, { get: () => value });
    for (const map of mappers) assert.doesNotThrow(() => map(frame), map.name);
  });
}
