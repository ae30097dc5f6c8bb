/*
 * Checks what a finished step hands on and what a broken-off one leaves behind. Both tables drive
 * `workflowCompletionText`: the first compares the text it returns, the second inspects the error
 * it throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type IncompleteTurnError, type TurnEnd, workflowCompletionText } from './completion.ts';

const data = 'Done.\n===DATA===\n{"total":3}\n===END_DATA===';

// In the second row the answer 'Done.' has no data mark but the streamed text has, so the answer
// is passed over for the whole stream.
for (const [what, finalMessage, streamed, answer, expected] of [
  ['the answer, without what was said between tools', undefined, 'Let me look. Done.', 'Done.', 'Done.'],
  ['all that was written, when only that holds the data', undefined, data, 'Done.', data],
  ['the final message, when nothing else was said', 'Final', '', ' ', 'Final'],
  ['the final message, when only that holds the data', data, 'Done.', 'Done.', data],
  ['the answer, when both hold data', data, `${data} more`, `${data} more`, `${data} more`],
] as const) {
  test(`a step hands on ${what}`, () => {
    assert.equal(workflowCompletionText({ finalMessage }, streamed, answer), expected);
  });
}

for (const [what, outcome, reason, kind] of [
  ['a part of the result', { partial: true }, '运行时只返回了部分结果'],
  ['a failure', { failure: { kind: 'network', message: 'Stream dropped' } }, 'Stream dropped', 'network'],
  ['tools that failed again and again', { exitReason: 'tool_loop_halt' }, '工具连续失败保护已中止本轮'],
] as const) {
  test(`a turn that ends with ${what} hands on nothing, but keeps what was written`, () => {
    const end = { finalMessage: 'Half a report', outcome } as TurnEnd;
    assert.throws(
      () => workflowCompletionText(end, '', 'answer'),
      (error: IncompleteTurnError) => {
        assert.equal(error.message, `当前步骤未完成，已停止向下游交付：${reason}`);
        // The streamed text is '' here, so the final message takes its place as partial output.
        // Only the row with a `failure` has a kind; the others expect undefined.
        assert.deepEqual([error.partialOutput, error.failureKind], ['Half a report', kind]);
        return true;
      },
    );
  });
}
