/*
 * Checks how a transcript is cut into pages and what tool calls tell about their outputs and
 * files. The page cases share one made transcript of 200 utterances, whose ids carry their
 * positions, so an expected first id also tells where the cut fell. The later cases build single
 * tool calls from one successful call and override what matters, then pass them to the path,
 * output and file functions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  fileRefsOf,
  findToolOutput,
  type TranscriptPage,
  type TranscriptPageRequest,
  transcriptPageOrAll,
} from './pages.ts';
import { previewOutput, writtenArtifactPaths } from './toolOutputs.ts';
import type { ToolCallRecord, Utterance } from './utterance.ts';

/** Questions and answers in turn; every fifth utterance belongs to run "r", the one at 100 to node "n". */
const transcript = Array.from({ length: 200 }, (_, position): Utterance => {
  const isQuestion = position % 2 === 0;
  return {
    id: `u${position}`,
    speakerId: isQuestion ? 'user' : 'general_assistant',
    speakerName: '',
    content: '',
    kind: isQuestion ? 'trigger' : 'node',
    timestamp: position,
    ...(position % 5 === 0 && { runId: 'r' }),
    ...(position === 100 && { nodeId: 'n' }),
  };
});

// The last column is the number of questions before the page, and undefined where nothing earlier
// is reported. For a limit of 50 the page starts at u150, and the even positions 0 to 148 are 75
// questions. A limit of -3 becomes 1, which leaves u0 to u198 before the page, with 100 questions.
for (const [what, request, first, count, userTurnsBefore] of [
  ['the last page', { limit: 50 }, 'u150', 50, 75],
  ['a page of an odd size', { limit: 'x' }, 'u150', 50, 75],
  ['a page of no size', { limit: 0 }, 'u150', 50, 75],
  ['the smallest page', { limit: -3 }, 'u199', 1, 100],
  ['more than there is', { limit: 10_000 }, 'u0', 200, undefined],
  ['an earlier page', { beforeId: 'u20' }, 'u0', 20, undefined],
  ['a page before an unknown utterance', { beforeId: 'x' }, undefined, 0, undefined],
  ['a page that reaches back to a node', { nodeId: 'n' }, 'u100', 100, 50],
  ['a node that said nothing', { nodeId: 'x' }, undefined, 0, undefined],
  ['chosen utterances', { ids: ['u7', 'u3'] }, 'u3', 2, undefined],
  ['a run', { runId: 'r' }, 'u0', 40, undefined],
  ['a run with its trigger', { runId: 'r', range: { triggerId: 'u1' } }, 'u0', 41, undefined],
  ['positions', { range: { from: 10, to: 12 } }, 'u10', 2, undefined],
] as const) {
  test(`the window gets ${what}`, () => {
    const page = transcriptPageOrAll(transcript, request as TranscriptPageRequest) as TranscriptPage;
    assert.equal(page.utterances[0]?.id, first);
    assert.equal(page.utterances.length, count);
    assert.equal(page.hasMore, userTurnsBefore !== undefined);
    assert.equal(page.userTurnsBefore, userTurnsBefore);
  });
}

test('a request for no page gets the whole list', () => {
  assert.equal((transcriptPageOrAll(transcript) as readonly Utterance[]).length, 200);
});

/**
 * A call that succeeded unless overridden. The blanks around its path must be gone in the results.
 */
const call = (over: Partial<ToolCallRecord>): ToolCallRecord => ({
  toolUseId: 't',
  toolName: 'write_file',
  toolInput: { path: ' a.txt ' },
  status: 'success',
  ...over,
});

// A JSON text and an object are judged alike. A null error is no failure, and the last tool is
// known by its artifacts, not by its input.
for (const [what, over, paths] of [
  ['a plain answer', { output: 'written' }, ['a.txt']],
  ['a refusal in JSON', { output: '{"ok":false}' }, []],
  ['a failed exit', { output: { exit_code: 1 } }, []],
  ['an empty error field', { output: '{"error":null}' }, ['a.txt']],
  ['a running call', { status: 'running' }, []],
  ['another tool with artifacts', { toolName: 'draw', outputFacts: { artifacts: [{ path: 'b.png' }] } }, ['b.png']],
] as const) {
  test(`${what} tells the files ${JSON.stringify(paths)}`, () => {
    assert.deepEqual(writtenArtifactPaths([call(over)]), paths);
  });
}

// With one byte per character, 4096 splits into 1024 at the start and 3072 at the end, so 10000 -
// 4096 = 5904 are left out. Exactly 4096 bytes still fit.
test('a long output keeps its beginning and its longer end', () => {
  const { text, truncated } = previewOutput('a'.repeat(10_000));
  assert.ok(truncated);
  assert.match(text, /^a{1024}\n….* 5904 .*…\na{3072}$/);
  assert.equal(previewOutput('a'.repeat(4096)).truncated, false);
});

// Both utterances hold a call with the id "t", so the second must win.
test('the newest call with an id gives the whole output, or the preview when its file is gone', () => {
  const said = (output: string): Utterance => ({
    ...(transcript[1] as Utterance),
    content: '看 [附件: a.pdf]\n  [图片: b.png]',
    toolCalls: [call({ output, outputFile: 'x' })],
  });
  const utterances = [said('old'), said('preview')];
  assert.equal(
    findToolOutput(utterances, 't', () => 'whole'),
    'whole',
  );
  assert.equal(findToolOutput(utterances, 't'), 'preview');
  assert.equal(findToolOutput(utterances, 'other'), undefined);
  assert.deepEqual(fileRefsOf(utterances.slice(1)), {
    attachmentLines: ['看 [附件: a.pdf]', '[图片: b.png]'],
    written: ['a.txt'],
  });
});
