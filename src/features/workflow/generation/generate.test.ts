/*
 * Feeds the generator a scripted model and checks the workflow that comes out, the prompts that
 * went in and the progress told on the way. `generate` hands out one reply per prompt, so a test
 * also fails when the model is asked more often than it has replies. Most tests send `document`,
 * whole, cut in two or slightly changed; two others call the joining of cut replies and the
 * progress reporter directly, without a model.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowPreview } from '../../../bridge/requests/workflows.ts';
import { continuationCandidates } from './continuation.ts';
import { type GenerationRequest, generateWorkflowDef } from './generate.ts';
import { isGenerationRestart } from './interjection.ts';
import { progressReporter } from './progress.ts';
import { type Written, writingModel } from './testing/writingModel.ts';

const roles = ['writer', 'analyst', 'editor'].map((id) => ({ id, name: id, description: id, department: 'office' }));
const step = (id: string, next: string) => ({
  id,
  type: 'llm_call',
  name: id,
  roleId: 'writer',
  goal: id,
  next: [next],
});
const document = JSON.stringify({
  name: '周报',
  nodes: [
    { id: 'start', type: 'start', next: ['facts'] },
    ...[step('facts', 'report'), step('report', 'end')],
    { id: 'end', type: 'end', next: [] },
  ],
});

function generate(replies: readonly Written[], request: Partial<GenerationRequest> = {}) {
  const prompts: string[] = [];
  // `push` returns the new length, so minus 1 gives the index of this prompt: the first prompt
  // gets `replies[0]`.
  const llm = writingModel((prompt) => replies[prompts.push(prompt) - 1] ?? assert.fail('asked too often'));
  const wanted = { departmentDescription: '', requirement: '写周报', quota: 3, taskName: '写周报', roles, ...request };
  return { prompts, result: generateWorkflowDef({ llm }, wanted) };
}
const idsOf = (nodes: readonly { readonly id: string }[]) =>
  nodes.map(({ id }) => id).filter((id) => !id.includes('pm'));

test('a reply that was cut off is gone on with, whether or not the model repeats its last words', async () => {
  // The first `"report"` stands in the `next` of `facts`. Twenty characters from its start the
  // text breaks off at `{"id":"re`, inside the id of the following step, so neither half can be
  // read alone.
  const middle = document.indexOf('"report"') + 20;
  // 0 repeats nothing, and 8 is the shortest overlap that is recognised. 200 is more than was
  // written, so `Math.max` sets the start to 0 and the whole document comes again; a negative
  // index would take the tail instead.
  for (const again of [0, 8, 200]) {
    const rest = document.slice(Math.max(0, middle - again));
    const { result, prompts } = generate([{ text: document.slice(0, middle), isCut: true }, { text: rest }]);
    const { workflow, members } = await result;
    assert.deepEqual([idsOf(workflow.nodes).length, members, prompts.length], [4, ['writer'], 2]);
    // The second prompt has to hold what was written, or the model couldn't know where to go on.
    assert.ok(prompts[1]?.includes(document.slice(0, middle)));
  }
});

test('an overlap of seven characters may be chance', () => {
  const reply = (final: string) => ({ final, streamed: final, cut: false });
  // Order matters, as the first candidate that holds a workflow wins: the plain join, then the
  // join without the eight shared characters, then the reply alone.
  assert.deepEqual(continuationCandidates('abc 12345678', reply('12345678 def')), [
    ...['abc 1234567812345678 def', 'abc 12345678 def', '12345678 def'],
  ]);
  // Seven shared characters give no shortened join. The code fence is dropped where the texts are
  // joined but stays in the reply taken alone.
  assert.deepEqual(continuationCandidates('abc 1234567', reply('```json\n1234567 def')), [
    ...['abc 12345671234567 def', '```json\n1234567 def'],
  ]);
});

test('a workflow is seen step by step while it is written', async () => {
  const seen: (WorkflowPreview | undefined)[] = [];
  const { result } = generate([{ text: document }], { onProgress: (_, preview) => seen.push(preview) });
  await result;
  // Texts without a preview count as 0 and are filtered out; the set keeps the first sight of each
  // count, in order.
  const steps = seen.map((preview) => preview?.nodes.length ?? 0);
  assert.deepEqual([...new Set(steps)].filter(Boolean), [1, 2, 3, 4]);
});

test('words within 300 ms are told at once only when they end a step', () => {
  let clock = 0;
  const told: (readonly [number, number | undefined])[] = [];
  const report = progressReporter(
    (chars, preview) => told.push([chars, preview?.nodes.length]),
    () => clock,
  );
  // The clock is moved by hand to 0, 10, 20 and 30, so all four texts fall within 300 ms. Time
  // alone would let just the first through; the second entry is due to the finished step.
  for (const text of [
    '{',
    '{"na',
    '{"name":"x","nodes":[{"id":"start","type":"start"}',
    '{"name":"x","nodes":[{"id":"start","type":"start"},',
  ]) {
    report(text);
    clock += 10;
  }
  assert.deepEqual(
    told.map(([, nodes]) => nodes),
    [undefined, 1],
  );
});

test('whoever aborts it gets the error that asks for a new start, and nothing is sent when that came first', async () => {
  // Aborts as soon as it is handed a way to. The turn also registers null when it ends, hence the
  // `?.`.
  const { result, prompts } = generate([], { registerAbort: (abort) => abort?.() });
  await assert.rejects(result, isGenerationRestart);
  assert.equal(prompts.length, 0);
});

test('the notice of a channel without money is an error, not a workflow', async () => {
  const { result } = generate([{ text: '', failure: 'insufficient_quota: You exceeded your current quota' }]);
  // The message must not speak of nodes: the failure is the channel's, not that of a badly written
  // workflow.
  await assert.rejects(result, (error: Error) => !/nodes/.test(error.message));
});

test('data and files that come with the request are where steps that need data get them', async () => {
  // Marks both model steps as needing data without naming a source, which is the case where the
  // generator fills one in from the requirement.
  const withData = document.replaceAll('"goal"', '"involvesData":true,"goal"');
  const { result } = generate([{ text: withData }], { requirement: '画图\n销售数据：\n地区,金额\n华东,1200' });
  const { workflow } = await result;
  assert.deepEqual(workflow.nodes.find(({ id }) => id === 'facts')?.config?.dataSource, { kind: 'inline' });
});

test('nothing is published that nobody asked for, and who asks decides', async () => {
  const question = {
    id: 'ask',
    type: 'human_confirm',
    name: '请客户确认',
    question: '客户确认定稿吗？',
    next: ['publish'],
  };
  const nodes = [
    { id: 'start', type: 'start', next: ['write'] },
    ...[step('write', 'ask'), question, { ...step('publish', 'end'), name: '发布到公众号' }],
    { id: 'end', type: 'end', next: [] },
  ];
  // The requirement says that the requesters finalise the report themselves and asks for no
  // publishing. So the question to the customer must turn into one to the requester, and the
  // publishing step must go.
  const { result } = generate([{ text: JSON.stringify({ nodes }) }], { requirement: '写周报，由我们来定稿' });
  const { workflow } = await result;
  const names = workflow.nodes.map(({ name }) => name);
  assert.ok(names.includes('请需求方确认') && !names.includes('发布到公众号'), names.join());
});
