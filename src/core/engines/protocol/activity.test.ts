/*
 * Feeds frames through mapRuntimeFrame, mapTurnDiff and mapDeliverables and compares the records
 * that come back. The first loop turns each row of a table into a test of its own, and the tests
 * after it cover rules that need several entries. The last loop fills frames with odd JSON values
 * and asks only that reading them doesn't throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../../base/loose.ts';
import { mapDeliverables, mapTurnDiff } from './activity.ts';
import { mapRuntimeFrame } from './runtimeFrames.ts';

/**
 * Two different halves make the kept end visible: the last 16,384 characters are 6,384 a's and
 * 10,000 z's, the first 16,384 are 10,000 a's and 6,384 z's.
 */
const long = `${'a'.repeat(10_000)}${'z'.repeat(10_000)}`;

for (const [what, frame, read] of [
  [
    'live output keeps the end of a long piece',
    { type: 'toolOutputDelta', tool_use_id: 'u', text: long, stream: 'other', seq: 2.5 },
    { kind: 'tool-output', toolUseId: 'u', text: long.slice(-16_384), stream: 'stdout', seq: 2 },
  ],
  ['live output needs its tool call', { type: 'toolOutputDelta', text: 'x' }, undefined],
  [
    'a file change keeps the beginning of a long piece',
    { type: 'patchPreview', tool_name: 'write_file', text: long },
    {
      kind: 'patch-preview',
      toolCallIndex: 0,
      toolName: 'write_file',
      offset: 0,
      text: long.slice(0, 16_384),
      seq: 0,
      truncated: false,
      done: false,
    },
  ],
  ['an empty piece of a file change is passed over', { type: 'patchPreview', text: '' }, undefined],
  [
    'a retry stays within its attempts and a day',
    { type: 'retryStatus', attempt: 3, max_attempts: 2, wait_seconds: 100_000, reason_kind: 'rate limit' },
    { kind: 'retry-status', attempt: 3, maxAttempts: 3, waitSeconds: 86_400, reasonKind: 'other' },
  ],
  ['a retry counts from one', { type: 'retryStatus', attempt: 0 }, undefined],
  [
    'a background command runs unless it says otherwise',
    { type: 'backgroundProcess', process_id: 'p' },
    { kind: 'background-process', processId: 'p', command: '', status: 'running' },
  ],
] as const) {
  test(what, () => {
    // The strict deepEqual tells a missing key from one set to undefined, so optional fields such
    // as turnId must be left out of the record altogether.
    assert.deepEqual(mapRuntimeFrame(frame), read);
  });
}

test('the last piece of a file change may be empty', () => {
  assert.ok(mapRuntimeFrame({ type: 'patchPreview', text: '', done: true }));
});

test('only a renamed file has an old path', () => {
  // "copy" isn't among the known kinds, so it reads as "modify" and loses its old path. Counts are
  // floored and then raised to 0: -1 gives 0 and 2.5 gives 2.
  const files = [
    { path: 'a', change: 'copy', old_path: 'b', added: -1 },
    { path: 'a', change: 'rename', old_path: 'b', removed: 2.5 },
    { path: ' ' },
  ];
  assert.deepEqual(mapTurnDiff({ type: 'turnDiff', files })?.files, [
    { path: 'a', added: 0, removed: 0, change: 'modify' },
    { path: 'a', added: 0, removed: 2, change: 'rename', oldPath: 'b' },
  ]);
});

test('presented files come with a size, at most eight of them', () => {
  // Ten entries: the cut to eight comes before blank paths are dropped, so "a", the blank one and
  // six of "b" are looked at, and seven remain.
  const files = [
    { path: 'a', size: -1, description: ' Report ' },
    { path: ' ' },
    ...Array(8).fill({ path: 'b', size: 5 }),
  ];
  const [first, ...others] = mapDeliverables({ files }) ?? [];
  assert.deepEqual(first, { path: 'a', size: 0, description: 'Report' });
  assert.equal(others.length, 6);
  assert.equal(mapDeliverables({ files: [{}] }), undefined);
});

const depth = 100_000;
/**
 * 1e999 parses to Infinity, and an object whose toString is 1 throws when it is converted to a
 * string. The deep nesting would exhaust the stack of a reader that walked it recursively.
 */
const strange = ['null', '-1', '1e999', '""', '[null,[],{}]', '{"toString":1}', '['.repeat(depth) + ']'.repeat(depth)];
for (const type of [
  'toolOutputDelta',
  'patchPreview',
  'turnDiff',
  'retryStatus',
  'reviewResult',
  'clarifyRequest',
  'elicitationRequest',
  'backgroundProcess',
  'deliverables',
]) {
  test(`no content of a "${type}" frame throws`, () => {
    for (const json of strange) {
      const value: unknown = JSON.parse(json);
      for (const filling of [value, [value], { nested: value }]) {
        // Answers every field but the type with the same filling, so a reader meets it under
        // whatever name it asks for.
        const frame: Loose = new Proxy({}, { get: (_, name) => (name === 'type' ? type : filling) });
        assert.doesNotThrow(() => mapRuntimeFrame(frame));
        // Usable ids and a question let readers that insist on them go on to the schema, choices
        // and files.
        const identified: Loose = { type, request_id: 'r', question: 'q', process_id: 'p', tool_use_id: 'u' };
        assert.doesNotThrow(() =>
          mapRuntimeFrame({ ...identified, schema: filling, choices: filling, files: filling }),
        );
      }
    }
  });
}
