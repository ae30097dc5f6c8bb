/*
 * Checks how a model's reading of a long plan is merged, checked against the text and cached. The
 * merging and dropping tests call those steps directly on hand-made tasks. The others go through
 * `normalizeWithCache` with a fake model and a temporary folder, counting the questions asked to
 * tell a cached answer from a new one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { beginGeneration, disposeGeneration, interjectGeneration } from '../../workflow/generation/interjection.ts';
import { writingModel } from '../../workflow/generation/testing/writingModel.ts';
import { specTasksIn } from '../../workflow/plans/spec.ts';
import { dropUngrounded, mergeSegments } from './grounding.ts';
import { looksLikeLongPlan, normalizeWithCache } from './normalizePlan.ts';
import { keepRoute, readRoute } from './planCache.ts';

const steps = ['1.1 收集价格', '1.2 整理表格', '2.1 写出报告', '2.2 发给销售'];
/**
 * It meets the limits for headings and steps exactly: three headings and four different step
 * numbers. The repeated line has 11 characters with its line break, so 200 of them give 2200,
 * above the 1500 needed.
 */
const plan = `# 展会方案\n## 一、准备\n${steps.join('\n')}\n## 二、执行\n${'每一步都要留下记录。\n'.repeat(200)}`;
const part = (tasks: readonly unknown[], notes = '') => ({ tasks: specTasksIn(tasks), jobs: [], notes });

test('a task that goes on in the next segment stays one task', () => {
  // Neither task has an id, so the normalized title joins them, and the space and the full stop in
  // the second don't count. The blank note adds no empty line to "x".
  const { tasks, notes } = mergeSegments([
    part([{ title: '准备', nodes: [{ id: '1.1', name: '收集价格' }], dependsOn: ['a'] }], 'x'),
    part(
      [
        {
          title: '准 备。',
          goal: '准备好',
          dependsOn: ['a', 'b'],
          nodes: [
            { id: '1.1', name: '收集 价格' },
            { id: '1.2', name: '整理' },
          ],
        },
      ],
      ' ',
    ),
  ]);
  // The default runs `assert.fail` when there is no task at all, and `others` must be empty, or
  // the two weren't joined.
  const [{ goal, dependsOn, nodes } = assert.fail(), ...others] = tasks;
  assert.deepEqual(
    [goal, dependsOn, nodes.map(({ id }) => id), others, notes],
    ['准备好', ['a', 'b'], ['1.1', '1.2'], [], 'x'],
  );
});

test('what the text doesn’t name is dropped, and nothing waits for it', () => {
  const tasks = specTasksIn([
    { id: 'a', title: '准备', nodes: [{ name: '收集价格' }, { name: '庆祝' }], dependsOn: ['a', 'b'] },
    { id: 'b', title: '庆功宴', nodes: [{ name: '收集价格' }] },
    { id: 'c', title: '执行', nodes: [{ name: '放假' }] },
  ]);
  const { kept, dropped, total } = dropUngrounded({ tasks, jobs: [], notes: '' }, plan);
  assert.deepEqual(
    kept.tasks.map(({ id, nodes, dependsOn }) => [id, nodes.length, dependsOn]),
    [['a', 1, []]],
  );
  // The total is 3 + 2 + 2: each task and its nodes. The node of "庆功宴" isn't listed, because nodes
  // aren't looked at once the title fails. "执行" does stand in the text, but goes after its last
  // node.
  assert.deepEqual([dropped, total], [['node:庆祝', 'task:庆功宴', 'node:放假', 'task:执行'], 7]);
});

const reply = JSON.stringify({
  title: '展会方案',
  tasks: [
    { title: '准备', nodes: [{ id: '1.1', name: '收集价格', executor: 'AI + 人审' }] },
    { title: '执行', nodes: [{ id: '2.1', name: '写出报告', executor: 'manual' }] },
  ],
});

function reader(answer: () => string) {
  let asked = 0;
  const llm = writingModel(assert.fail, () => {
    asked += 1;
    return answer();
  });
  const at = mkdtempSync(join(tmpdir(), 'plans-'));
  // All reads of one reader share the folder and the key, so a later one finds what an earlier one
  // kept.
  const read = (regenerate = false) => normalizeWithCache({ llm }, plan, 'g', { key: 'k', at, regenerate });
  return { read, at, asked: () => asked };
}

test('a long plan gets its fixed form once', async () => {
  assert.ok(looksLikeLongPlan(plan) && !looksLikeLongPlan('写一份周报\n'.repeat(400)));
  const { read, asked, at } = reader(() => reply);
  const spec = await read();
  assert.deepEqual(
    spec?.tasks.map(({ id, order, nodes }) => [id, order, nodes[0]?.executor]),
    [
      ['T1', 1, 'AI+审'],
      ['T2', 2, '人'],
    ],
  );
  assert.deepEqual([await read(), asked()], [spec, 1]);
  // A route that holds a `plan` in place of a `spec` means the goal was planned as ordinary words,
  // so the model isn't asked.
  keepRoute(at, 'k', { plan: { tasks: [], checklist: { origin: 'short' } } });
  assert.deepEqual([await read(), asked()], [undefined, 1]);
  assert.deepEqual([await read(true), asked()], [spec, 2]);
});

for (const [what, answer] of [
  ['no plan', 'I can’t do that'],
  ['a plan of its own', '{"tasks":[{"title":"庆功宴","nodes":[{"name":"跳舞"}]}]}'],
] as const) {
  test(`a model that gives ${what} is not heard, and asked again the next time`, async () => {
    const { read, at } = reader(() => answer);
    assert.deepEqual([await read(), readRoute(at, 'k')], [undefined, undefined]);
  });
}

test('a word that is added meanwhile ends the reading, and nothing is kept', async () => {
  beginGeneration('g');
  // The word arrives while the model is answering. Its reply is still a good plan, so the abort
  // alone must keep it from being used.
  const { read, at } = reader(() => {
    interjectGeneration('g', '只看国内的');
    return reply;
  });
  assert.deepEqual([await read(), readRoute(at, 'k')], [undefined, undefined]);
  disposeGeneration('g');
});
