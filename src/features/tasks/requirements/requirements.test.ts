/*
 * Takes the checklist of a task through its life with real files in a temporary folder: saved with
 * the task, edited by pages, frozen for a run, checked again after a new workflow.
 * taskWithChecklist sets the scene, and its helpers look the task up afresh on each call, so they
 * show the version the task points at now. Functions in the place of the model make changes during
 * the very wait in which a recheck could lose them. The last tests need no task and hand raw input
 * straight to the cleaning functions and the folder path.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { storeWith, workflow } from '../testing/tasks.ts';
import { cleanSource, sanitizeItems } from './checklist.ts';
import { checklistOfTask, freezeChecklist, requirementsFolder } from './files.ts';
import { recheckChecklistAfterRegenerate } from './recheck.ts';
import { registerLongTaskRequirementsHandlers } from './register.ts';
import { keepChecklistRef, saveNewTaskRequirements } from './taskRequirements.ts';

/**
 * Fields are unknown and the result is cast, so that tests can also build items the type forbids,
 * such as one of kind "wish" or with a number among its steps.
 */
const item = (id: string, fields: Partial<Record<keyof RequirementItem, unknown>> = {}) =>
  ({ id, kind: 'need', text: `要求 ${id}`, priority: 'must', source: [], nodeIds: [], ...fields }) as RequirementItem;

/** A task with two items, and the way in which pages reach its checklist. */
async function taskWithChecklist() {
  const home = mkdtempSync(join(tmpdir(), 'requirements-'));
  const { tasks } = storeWith({ accountPath: (...names) => join(home, ...names) }, 1);
  const needs = {
    tasks,
    workFolders: { get: async () => undefined, superTaskDirectory: async () => join(home, 'super') },
    defaultFolder: () => home,
    log: silentLog,
  };
  // assert.fail() throws, so behind ?? it both ends the test with a clear failure and takes
  // undefined out of the type.
  const taskId = tasks.listWorkspaces()[0]?.departments[0]?.tasks[0]?.id ?? assert.fail();
  const location = () => tasks.findTaskLocation(taskId) ?? assert.fail();
  const items = [item('R001', { nodeIds: ['write'] }), item('R002')];
  const saved = await saveNewTaskRequirements(needs, location(), { sourceText: '写报告', items, origin: 'short' });
  assert.ok(saved);
  const { registry, ask } = openRegistry();
  registerLongTaskRequirementsHandlers(registry, needs);
  const edit = (baseVersion: number, edited: readonly RequirementItem[]) =>
    ask('WORKSPACE_TASK_REQUIREMENTS_UPDATE', { taskId, baseVersion, items: edited });
  const current = () => checklistOfTask(location().task) ?? assert.fail();
  return { needs, home, taskId, location, saved, ask, edit, current };
}

test('an edit makes the next version; who edited an older one hears of it and overwrites nothing', async () => {
  const { edit, current, saved, taskId, ask, location } = await taskWithChecklist();
  const [first = assert.fail(), second = assert.fail()] = current().items;
  // The workflow has a step "collect" but none called "gone", so the second item keeps only the
  // first of the two. The edit itself still succeeds.
  assert.deepEqual(await edit(1, [first, { ...second, nodeIds: ['collect', 'gone'] }]), { ok: true, version: 2 });
  // Version 2 counts by now, so an edit based on 1 is refused. Had it gone through, the second
  // item would be missing from the list checked next.
  assert.deepEqual(await edit(1, [first]), { ok: false, error: 'VERSION_CONFLICT' });
  assert.deepEqual(
    current().items.map(({ nodeIds }) => nodeIds),
    [['write'], ['collect']],
  );
  assert.deepEqual(readdirSync(dirname(saved.ref.path)).sort(), [
    'checklist.v1.json',
    'checklist.v2.json',
    'source.md',
  ]);
  const shown = await ask('WORKSPACE_TASK_REQUIREMENTS_GET', { taskId, includeSource: true });
  assert.equal(shown?.sourceText, '写报告');

  // Once the unknown step is dropped, R001 has no step left and has to turn up among the uncovered
  // items.
  assert.deepEqual(await edit(2, [{ ...first, nodeIds: ['gone'] }]), { ok: true, version: 3 });
  assert.deepEqual(current().uncovered, ['R001']);
  // Half a JSON document, as a write that broke off would leave it. The task still points at this
  // file, and the page gets null instead of an error.
  writeFileSync(location().task.requirementChecklistRef?.path ?? '', '{"version":3,"items":');
  assert.equal(await ask('WORKSPACE_TASK_REQUIREMENTS_GET', { taskId }), null);
});

test('a frozen version stays for its run when somebody edits it', async () => {
  const { home, needs, location, current, edit } = await taskWithChecklist();
  // Freezing keeps the version number at 1 and adds the time, here 5. The task has to be pointed
  // at the frozen file separately, which the next line does.
  const { ref } = freezeChecklist(home, current(), 5);
  keepChecklistRef(needs, location(), { ref });
  assert.deepEqual([current().version, current().frozenAt], [1, 5]);
  assert.deepEqual(await edit(1, current().items.slice(1)), { ok: true, version: 2 });
  assert.equal(current().frozenAt, undefined);
  // Read straight from the frozen file, because the task already points at version 2, which
  // carries no frozenAt.
  assert.equal(JSON.parse(readFileSync(ref.path, 'utf8')).frozenAt, 5);
});

test('what people change while a model checks a new workflow stays', async () => {
  const { needs, taskId, current, edit } = await taskWithChecklist();
  const [first = assert.fail()] = current().items;
  // The edit inside makes version 2 while the recheck waits, so the recheck writes version 3. R001
  // keeps its new wording and takes "check" from the answer. The answer for R002 finds no item any
  // more. R003 was never asked about, keeps its own empty list and so counts as uncovered.
  const llm = async () => {
    // Meanwhile somebody rewords one item, removes the other and adds a third.
    assert.ok((await edit(1, [{ ...first, text: '改过的要求' }, item('R003')])).ok);
    return '{"map":{"R001":["check"],"R002":["collect"]}}';
  };
  assert.equal(await recheckChecklistAfterRegenerate({ ...needs, llm }, taskId, workflow), 'rechecked');
  const { version, items, uncovered } = current();
  assert.deepEqual([version, uncovered], [3, ['R003']]);
  assert.deepEqual(
    items.map(({ id, text, nodeIds }) => [id, text, ...nodeIds]),
    [
      ['R001', '改过的要求', 'check'],
      ['R003', '要求 R003'],
    ],
  );
});

test('an answer about a workflow that was replaced meanwhile changes nothing', async () => {
  const { needs, taskId, location, current } = await taskWithChecklist();
  const llm = async () => {
    const { workspaceId, departmentId } = location();
    // After the wait the task's workflow is "wf_newer", which is neither the workflow the model
    // was asked about nor the one the task had before. The recheck therefore stops before it
    // writes.
    needs.tasks.setTaskWorkflow(workspaceId, departmentId, taskId, { ...workflow, id: 'wf_newer' }, []);
    return '{"map":{"R001":["check"]}}';
  };
  assert.equal(await recheckChecklistAfterRegenerate({ ...needs, llm }, taskId, workflow), 'none');
  assert.equal(current().version, 1);
});

test('without an answer no step is said to see to anything, and the next run freezes the checklist anew', async () => {
  const { home, needs, location, taskId, current } = await taskWithChecklist();
  keepChecklistRef(needs, location(), freezeChecklist(home, current(), 5));
  const llm = () => Promise.reject(new Error('no connection'));
  assert.equal(await recheckChecklistAfterRegenerate({ ...needs, llm }, taskId, workflow), 'cleared');
  // The expected list holds one undefined, for frozenAt, and nothing after it. A single step left
  // on an item, such as the "write" that R001 had, would make it longer.
  assert.deepEqual([current().frozenAt, ...current().items.flatMap(({ nodeIds }) => nodeIds)], [undefined]);
});

test('a task whose checklist can’t be saved is there all the same', async () => {
  const { needs, location } = await taskWithChecklist();
  // The thrown assertion plays the failing disk. saveNewTaskRequirements catches it, logs a
  // warning and returns undefined, so whoever creates the task sees no error.
  const away = { ...needs, defaultFolder: () => assert.fail('the disk is away') };
  const input = { sourceText: '', items: [], origin: 'short' } as const;
  const task = { ...location().task, workflowDef: undefined };
  assert.equal(await saveNewTaskRequirements(away, { ...location(), task }, input), undefined);
});

// sanitizeItems answers with a string when it refuses a list and with the items otherwise. The
// 2001 empty objects show that the number is checked before the items, or the reason would be a
// bad id.
for (const [raw, reason] of [
  [{}, 'items must be an array'],
  [Array.from({ length: 2001 }, () => ({})), 'too many items (2001>2000)'],
  [['R001'], 'item must be an object'],
  [[item('R12')], 'bad or duplicate item id: R12'],
  [[item('R001'), item('R001')], 'bad or duplicate item id: R001'],
  [[item('R001', { kind: 'wish' })], 'bad kind for R001'],
  [[item('R001', { text: ' ' })], 'empty text for R001'],
] as const) {
  test(`a list is refused as a whole: ${reason}`, () => assert.equal(sanitizeItems(raw), reason));
}

test('whatever an item has too much is left out', () => {
  const [clean] = sanitizeItems([
    {
      ...item('R001', { priority: 'maybe', presumed: 1, conflictsWith: ['R001', 'R999'], nodeIds: ['a', 'a', 7] }),
      x: 1,
    },
  ]);
  // Strict equality also counts keys that hold undefined, so what is left out must be gone
  // altogether. An unknown priority becomes "must", a conflict with the item itself or with an
  // unknown one goes, and of the steps "a", "a" and 7 one "a" stays.
  assert.deepEqual(clean, item('R001', { nodeIds: ['a'] }));
  // An end before the start (3 after 5) and a paragraph 0 are dropped, while the start stays.
  assert.deepEqual(cleanSource({ doc: 'book', lineFrom: 5, lineTo: 3, paragraph: 0 }), { doc: 'trigger', lineFrom: 5 });
});

test('no id of a task leads out of its folder', () => {
  for (const id of ['..', '.', '', '../../x']) {
    // The parent must be the requirements folder itself, so each id, even the empty one, has to
    // give exactly one folder name below it.
    assert.equal(dirname(requirementsFolder('/work', id)), join('/work', 'requirements'), id);
    assert.ok(!existsSync(requirementsFolder('/work', id)));
  }
});
