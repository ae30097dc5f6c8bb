/*
 * Checks how answers of the customer are stored and shared, and how steps wait for them. Stores
 * are tried on real files in temporary folders and without a file; the waiting is tried with stub
 * executors that return their prompt, so that the text an employee would get can be read from the
 * result.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { isStopped } from '../../workflow/stopped.ts';
import {
  customerInputLines,
  customerInputRound,
  customerInputStore,
  customerInputsFile,
  withCustomerInputWait,
} from './customerInputs.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'customer-inputs-'));
const needs = (...items: string[]) => ({ requires: [{ kind: 'customer_input', id: 'a', items }] });

test('tasks of one plan share their answers, and none loses those of another', () => {
  const root = emptyFolder();
  const plan = join(root, 'plan.md');
  writeFileSync(plan, '# Plan');
  // Undefined comes back only where there is no root, so failing here merely narrows the type.
  const fileOf = (task: string, batch?: string) => customerInputsFile(root, task, plan, batch) ?? assert.fail();
  assert.equal(fileOf('1'), fileOf('2'));
  // A batch takes precedence over the plan's contents as the key.
  assert.notEqual(fileOf('1'), fileOf('1', 'chain'));
  const [one, other] = [customerInputStore(fileOf('1')), customerInputStore(fileOf('2'))];
  assert.deepEqual([one.get(), other.get()], [{}, {}]);
  one.set({ 合同号: 'C-1' });
  // Writing merges with what the file holds at that moment, so the answer that the first store
  // saved stays.
  other.set({ 报价单: '' });
  assert.deepEqual(one.get(), { 合同号: 'C-1', 报价单: '' });
  assert.deepEqual(JSON.parse(readFileSync(fileOf('3'), 'utf8')), one.get());
});

test('where nothing can be written, answers hold for the run', () => {
  const file = join(emptyFolder(), 'file');
  writeFileSync(file, '');
  // The second path lies below a regular file, so writing fails and the store has to keep the
  // answers in memory.
  for (const path of [undefined, join(file, 'answers.json')]) {
    const store = customerInputStore(path);
    store.set({ 合同号: 'C-1' });
    assert.deepEqual(store.get(), { 合同号: 'C-1' });
  }
});

test('steps that need the customer wait for one card; its employees learn the answers', async () => {
  const store = customerInputStore(undefined);
  // An empty answer means that the customer was already asked: the item is not asked for again,
  // but the step is told that it is missing.
  store.set({ 报价单: '' });
  // Resolved by hand, to hold the card open while the steps are compared.
  const card = Promise.withResolvers<void>();
  const asked: (readonly string[])[] = [];
  const nodes = [{ id: 'a', config: needs('合同号', '报价单') }, { id: 'b', config: needs('合同号') }, { id: 'c' }];
  const ask = (items: readonly string[]) => {
    asked.push(items);
    return card.promise;
  };
  const round = customerInputRound({ store, nodes, ask });
  const inner = { llmCall: async (prompt: string) => prompt } as Partial<WorkflowExecutors> as WorkflowExecutors;
  const executors = withCustomerInputWait(inner, round);
  const stop = new AbortController();
  const work = (nodeId: string, signal?: AbortSignal) =>
    executors.llmCall('Write', undefined, { nodeId, signal } as never, undefined);
  const first = work('a');
  const second = work('b');
  // Stopping ends the wait of this step alone; the card and the other steps go on.
  const stopped = assert.rejects(work('b', stop.signal), isStopped);
  assert.equal(await work('c'), 'Write');
  stop.abort();
  await stopped;
  // The answer has to be stored before the card resolves, since waiting steps read the store right
  // after that.
  store.set({ 合同号: 'C-1' });
  card.resolve();
  assert.match(await first, /^Write\n.*合同号：C-1\n客户未提供：报价单$/s);
  assert.match(await second, /合同号：C-1$/);
  // Three waiting steps led to a single question.
  assert.deepEqual(asked, [['合同号']]);
});

test('a card that can’t be shown keeps no step from going on', async () => {
  const ask = () => Promise.reject(new Error('no window'));
  const round = customerInputRound({
    store: customerInputStore(undefined),
    nodes: [{ id: 'a', config: needs('合同号') }],
    ask,
  });
  // The failed card counts as settled, so the step hears that the item is missing.
  assert.deepEqual(await round.wait('a'), ['客户未提供：合同号']);
});

test('a long answer is cut among facts', () => {
  // The limit of 500 holds by default; waiting steps lift it for their own prompt.
  assert.equal(customerInputLines(needs('合同号'), { 合同号: 'x'.repeat(900) })[0]?.match(/x+/)?.[0].length, 500);
});
