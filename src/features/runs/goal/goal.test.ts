/*
 * Checks how a run comes by its checklist of demands and how its steps are reminded of them. The
 * first tests start runs on a real store in a temporary directory, with a function in place of the
 * model, and compare what the run holds with what the store kept. They wait for `settled` where
 * the checklist is made in the background. The later tests need no store: they check the shortened
 * goal, the reminder of a step and the naming of an item.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { checklistOfTask, createChecklist } from '../../tasks/requirements/files.ts';
import { storeWith, workflow } from '../../tasks/testing/tasks.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import { buildAnchorBlock, goalSummary, refOf } from './anchor.ts';
import { prepareRunRequirements, type RunRequirementsNeeds } from './runRequirements.ts';

/**
 * `fields` come last and win over the defaults. Without them a demand has no source and no step
 * that sees to it.
 */
const item = (id: string, nodeIds: readonly string[] = [], fields: Partial<RequirementItem> = {}): RequirementItem => ({
  ...{ id, kind: 'need', text: `要求 ${id}`, priority: 'must', source: [], nodeIds },
  ...fields,
});

/** Answers for a goal of one demand, which the step "write" sees to. */
const llm = async (prompt: string): Promise<string> =>
  prompt.startsWith('[task:coverage]')
    ? '{"map":{"R001":["write"]}}'
    : '[{"kind":"deliverable","text":"写一份周报","lineFrom":1}]';

/**
 * Each call makes its own directory and store. `write` puts a checklist there as somebody else
 * would, and `prepare` starts a run. `checklist` and `path` ask the store anew each time, so a
 * test sees what is kept now.
 */
function taskAtStart(fields: Partial<RunRequirementsNeeds> = {}) {
  const root = mkdtempSync(join(tmpdir(), 'run-requirements-'));
  const { tasks, workspaceId, departmentId } = storeWith({ accountPath: (...names) => join(root, ...names) }, 1);
  const taskId = tasks.listWorkspaces()[0]?.departments[0]?.tasks[0]?.id ?? assert.fail();
  const versions: number[] = [];
  const needs = { taskId, tasks, root, rootGoal: '写一份周报', workflow, llm, log: silentLog, ...fields };
  const checklist = () => checklistOfTask(tasks.findTaskLocation(taskId)?.task);
  const write = (items: readonly RequirementItem[], version = 1) => {
    // The file alone isn't enough: the task finds its checklist by the `ref` that is set next.
    const { ref } = createChecklist(root, { taskId, sourceText: '', origin: 'short', items, version });
    tasks.setTaskRequirementChecklistRef(workspaceId, departmentId, taskId, ref);
  };
  const path = () => tasks.findTaskLocation(taskId)?.task.requirementChecklistRef?.path ?? assert.fail();
  const prepare = () => prepareRunRequirements({ ...needs, onFrozen: (version) => versions.push(version) });
  return { prepare, checklist, write, versions, path };
}

test('a run freezes the checklist once, and later runs work by the same', () => {
  const { prepare, checklist, write, versions } = taskAtStart();
  write([item('R001')]);
  const { version, checklist: ofRun } = prepare();
  const frozenAt = checklist()?.frozenAt;
  assert.ok(frozenAt);
  assert.deepEqual([version, ofRun()?.frozenAt], [1, frozenAt]);
  prepare();
  assert.equal(checklist()?.frozenAt, frozenAt);
  // `onFrozen` is told at both starts, though the second one kept the time of the first.
  assert.deepEqual(versions, [1, 1]);
});

test('a task without a checklist gets one while its run goes on, made once for two starts', async () => {
  let calls = 0;
  const counted = (prompt: string) => {
    calls += 1;
    return llm(prompt);
  };
  const { prepare, checklist, write, versions } = taskAtStart({ llm: counted });
  // An empty checklist counts as none, and the one made in its place takes the next version: 4
  // becomes 5.
  write([], 4);
  const [one, other] = [prepare(), prepare()];
  // `prepare` doesn't wait for the model, so a run can begin before its checklist is there.
  assert.equal(one.checklist(), undefined);
  await Promise.all([one.settled, other.settled]);
  // One call finds the demands and one maps them to steps; two starts that didn't share the work
  // would make four.
  assert.equal(calls, 2);
  assert.deepEqual([checklist()?.version, checklist()?.origin, versions], [5, 'legacy', [5, 5]]);
  assert.deepEqual(one.checklist()?.items[0]?.nodeIds, ['write']);
});

test('a checklist that somebody wrote meanwhile isn’t replaced', async () => {
  const { prepare, checklist, write } = taskAtStart({
    llm: (prompt) => {
      // Written while the model is being asked, so the run has to look again before it keeps its
      // own.
      write([item('R007')], 1);
      return llm(prompt);
    },
  });
  const run = prepare();
  await run.settled;
  assert.equal(run.checklist()?.items[0]?.id, 'R007');
  assert.equal(checklist()?.items[0]?.id, 'R007');
});

test('a checklist that can’t be read for the moment isn’t replaced', async () => {
  const { prepare, checklist, write, path } = taskAtStart();
  write([item('R009')]);
  renameSync(path(), `${path()}.away`);
  // A directory in place of the file makes reading fail in another way than a missing file would.
  mkdirSync(path());
  const run = prepare();
  await run.settled;
  assert.equal(run.checklist(), undefined);
  // `rmdirSync` removes only an empty directory, so it would throw if something had been put there
  // meanwhile.
  rmdirSync(path());
  renameSync(`${path()}.away`, path());
  assert.equal(checklist()?.items[0]?.id, 'R009');
});

test('a run goes on without a checklist when no model answers', async () => {
  const { prepare, checklist, versions } = taskAtStart({ llm: () => Promise.reject(new Error('HTTP 401')) });
  const run = prepare();
  // `settled` resolves even though the model's call was rejected.
  await run.settled;
  assert.deepEqual([run.checklist(), checklist(), versions], [undefined, undefined, []]);
});

test('the demands of a written plan need no model', async () => {
  const planned = { ...workflow, nodes: workflow.nodes.map((node) => ({ ...node, config: { plan: { ref: '1' } } })) };
  const fromPlan = item('R001', ['write'], { source: [{ doc: 'plan' }] });
  const { prepare } = taskAtStart({ workflow: planned, llm: () => assert.fail('asked'), planItems: () => [fromPlan] });
  const run = prepare();
  await run.settled;
  assert.equal(run.checklist()?.origin, 'plan');
});

// A heading or code block ends the summary, supplements stay even when they follow a heading, and
// 700 characters become 600 and an ellipsis.
for (const [goal, summary] of [
  ['写周报\n# 背景\n很长', '写周报'],
  ['写周报\n\n用中文\n\n```\ncode', '写周报\n\n用中文'],
  [goalWithSupplements('写周报\n## 附件', ['只看国内', '用表格']), '写周报\n补充要求（按先后）：\n只看国内\n用表格'],
  ['长'.repeat(700), `${'长'.repeat(600)}…`],
] as const) {
  test(`"${goal.slice(0, 20)}…" in short`, () => assert.equal(goalSummary(goal), summary));
}

test('a step is reminded of the goal, of its own demands, and of what others see to', () => {
  const own = item('R002', ['write'], { source: [{ doc: 'trigger', section: '范围', lineFrom: 3, lineTo: 4 }] });
  // R001 belongs to another step and is named by its id alone. R003 belongs to none, so the
  // reminder leaves it out.
  const items = [item('R001', ['collect']), own, item('R003')];
  const checklist = { version: 1, taskId: 't', origin: 'short', sourceHash: '', items } as const;
  const upstreamNotes = new Map([['analyse', '数据只到九月']]);
  const source = { rootGoal: '写周报', workflow, checklist };
  const { content } = buildAnchorBlock(source, 'write', { upstreamNotes }) ?? assert.fail();
  for (const part of ['写周报', 'R002 范围 L3-4 [需求点] 要求 R002', '数据只到九月', '【由其他步骤负责的需求】R001']) {
    assert.ok(content.includes(part), part);
  }
  assert.ok(!content.includes('R003'));
  assert.equal(buildAnchorBlock({ rootGoal: ' ', workflow }, 'write'), undefined);
});

test('an item is named with the place where it was said', () => {
  const at = (source: RequirementItem['source'][number]) => refOf(item('R001', [], { source: [source] }));
  // Equal line numbers shrink to one, and the paragraph appears only when there is no section.
  assert.equal(at({ doc: 'trigger', lineFrom: 3, lineTo: 3, paragraph: 2 }), 'R001 L3 ¶2');
  assert.equal(at({ doc: 'trigger', section: 'A', lineFrom: 3, lineTo: 5, paragraph: 2 }), 'R001 A L3-5');
});
