/*
 * Sends the real create-from-goal request through a registry and checks what ends up in the
 * stores. Each test builds its own desk over a fresh temporary folder, so tasks and kept plans
 * don't carry over from one test to the next. The model is scripted: the function given to the
 * desk answers drafts of steps, while practice replies answer the other prompts. That function
 * runs in the middle of planning, which is how tests interject, cancel or fail at that moment.
 * Interjections and stops find their generation by the id 'g', which is the one the desk sends.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ModelRequest } from '../../../../cloud/forms/modelForm.ts';
import { taskOf, taskReplies } from '../../../../cloud/practice/tasks.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import { onPush } from '../../../bridge/pushes.ts';
import type { HandoffStage } from '../../../bridge/requests/workflows.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { attachmentLine } from '../../../bridge/vocabulary/attachments.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { Window } from '../../../host/index.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import { cancelGeneration, interjectGeneration } from '../../workflow/generation/interjection.ts';
import { type Written, writingModel } from '../../workflow/generation/testing/writingModel.ts';
import { checklistOfTask } from '../requirements/files.ts';
import { TaskStore } from '../store/taskStore.ts';
import type { GoalNeeds } from './createTasks.ts';
import { registerTasksFromGoal } from './register.ts';

/** The practice model answers, as it does without a key. */
function practice(system: string, question: string): string {
  const parts = [{ kind: 'text', text: question }] as const;
  const request: ModelRequest = {
    ...{ model: 'practice', system, tools: [], toolChoice: 'none', stream: false },
    messages: [{ role: 'user', parts }],
  };
  // A prompt without a practice reply fails the test and shows its system text, so a new kind of
  // prompt is noticed at once.
  return taskReplies[taskOf(request)]?.(request) ?? assert.fail(system);
}
const draft = (prompt: string): Written => ({ text: practice('[task:workflow-draft]', prompt) });

/**
 * The cast hides that just these two members exist; code that reads more of the window needs them
 * added here.
 */
const window = { id: 'main', send: () => {} } as unknown as Window;

function newDesk(write: typeof draft = draft, more: Partial<GoalNeeds> = {}) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'goals-')));
  const tasks = new TaskStore({ scope, log });
  const transcripts = new TranscriptStore({ scope, log });
  const needs: GoalNeeds = {
    ...{ scope, tasks, transcripts, log },
    conversations: new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log }),
    llm: writingModel(write, (prompt) => {
      // The first line of the prompt selects the practice reply, and the rest is the question it
      // answers.
      const [form = '', ...question] = prompt.split('\n');
      return practice(form, question.join('\n'));
    }),
    ensureRolesInstalled: async () => {},
    // These two are all there is to choose from, which is why a task's members can be compared
    // exactly. The cap of 3 leaves room for both.
    roles: () => ['writer', 'analyst'].map((id) => ({ id, name: id, description: id })),
    seatCap: () => 3,
    workFolders: { get: async () => undefined, superTaskDirectory: async () => scope.deviceRoot() },
    defaultFolder: () => scope.deviceRoot(),
    ...more,
  };
  const { registry, ask } = openRegistry();
  registerTasksFromGoal(registry, needs);
  // What a test wants is spread last, so it can replace the generation id too.
  const create = (goal: string, wanted: object = {}) =>
    ask('WORKSPACE_TASK_CREATE_FROM_GOAL', { goal, generationId: 'g', ...wanted }, window);
  // The empty default lets tests pass an optional id: a task that wasn't made then fails here and
  // not in a later comparison.
  const stored = (taskId = '') => tasks.findTaskLocation(taskId)?.task ?? assert.fail();
  const notesOf = (taskId = '') =>
    transcripts
      .getNewest(stored(taskId).groupSessionId)
      .flatMap(({ kind, content }) => (kind === 'system' ? content : []));
  return { create, notesOf, stored, tasks, scope };
}

/**
 * Numbered from 1 to 30. The checks look for the text without its leading number, as the checklist
 * keeps it.
 */
const demands = Array.from({ length: 30 }, (_, at) => `${at + 1}. 写清楚第 ${at + 1} 个竞品的价格变化`);

test('a goal becomes a task with its steps, its people, its goal and its checklist', async () => {
  const { create, stored, tasks } = newDesk();
  const { tasks: made, requirementsSummary, isRepeated } = await create('写一份竞品周报');
  // The default is evaluated just when the list is empty, so a missing task ends the test here.
  const [{ id, conversationId } = assert.fail()] = made;
  const task = stored(id);
  // A single task without jobs gets no chain, since a chain needs at least two members.
  assert.deepEqual([made.length, isRepeated, conversationId !== ''], [1, false, true]);
  assert.deepEqual(
    [task.name, task.workflowDef?.description, task.chain],
    ['写一份竞品周报', '写一份竞品周报', undefined],
  );
  assert.deepEqual(task.members, ['writer', 'analyst']);
  const items = checklistOfTask(task)?.items ?? [];
  assert.deepEqual([items.length, requirementsSummary.itemCount], [4, 4]);

  // The same goal gives the kept plan again, but a new task is made from it, with a workflow id of
  // its own. With the regenerated one that makes three tasks: 1 + 1 + 1.
  const again = await create('写一份竞品周报');
  assert.ok(again.isRepeated);
  assert.notEqual(stored(again.tasks[0]?.id).workflowDef?.id, task.workflowDef?.id);
  assert.ok(!(await create('写一份竞品周报', { regenerate: true })).isRepeated);
  assert.equal(tasks.listWorkspaces()[0]?.departments[0]?.tasks.length, 3);
});

test('many demands become tasks that follow each other, each with its own part and the limits of all', async () => {
  const { create, stored } = newDesk();
  const goal = ['写一份竞品周报', ...demands, '最多三页'].join('\n');
  const { tasks: made, requirementsSummary } = await create(goal, { additions: ['只看国内的'] });
  const [first, second] = made.map(({ id }) => stored(id));
  // The number is put before a name only when another task of the goal has the same one.
  assert.deepEqual([first?.name, second?.name], ['1/2 写一份竞品周报', '2/2 写一份竞品周报']);
  // Without prerequisites in the plan each task waits for the one before it: the second, at index
  // 1, depends on the first, which waits for a person.
  assert.deepEqual(
    [first?.chain?.manualStart, second?.chain?.dependsOn, made[1]?.chain?.index],
    [true, [first?.id], 1],
  );
  const [ofFirst, ofSecond] = [first, second].map((task) => checklistOfTask(task)?.items.map(({ text }) => text) ?? []);
  assert.ok(ofFirst?.includes('写清楚第 1 个竞品的价格变化') && ofSecond?.includes('写清楚第 30 个竞品的价格变化'));
  assert.ok([ofFirst, ofSecond].every((texts) => texts?.includes('只看国内的') && texts.includes('最多三页')));
  // A limit that stands in both checklists counts once, so the sum of their lengths would be too
  // high.
  assert.equal(requirementsSummary.itemCount, new Set([...(ofFirst ?? []), ...(ofSecond ?? [])]).size);
  assert.ok(second?.workflowDef?.description?.includes('写清楚第 30 个竞品的价格变化'));
});

test('words that are added meanwhile are in the steps and in the goal; later ones at least in the goal', async () => {
  let turn = 0;
  // Each draft adds another supplement, so planning would never settle if every one caused a
  // restart. The fourth draft is the last: it has heard 1 to 3, and number 4, which arrives during
  // it, is appended to the goal alone.
  const { create, stored } = newDesk((prompt) => {
    turn += 1;
    interjectGeneration('g', `补充 ${turn}`);
    return draft(prompt);
  });
  const { tasks: made } = await create('写一份竞品周报');
  const { description = '', nodes = [] } = stored(made[0]?.id).workflowDef ?? {};
  assert.equal(turn, 4);
  assert.ok(['补充 1', '补充 3', '补充 4'].every((words) => description.includes(words)));
  assert.ok(nodes.some(({ config }) => config?.goal?.includes('补充 3') && !config.goal.includes('补充 4')));
});

test('whoever stops it gets no task, and other windows hear of it', async () => {
  const stages: HandoffStage['stage'][] = [];
  const end = onPush('CONVERSATION_HANDOFF_STAGE', ({ stage }) => stages.push(stage));
  const { create, tasks } = newDesk((prompt) => {
    // The draft still returns a usable answer after the stop; it must be dropped before anything
    // is stored.
    cancelGeneration('g');
    return draft(prompt);
  });
  await assert.rejects(create('写一份竞品周报'), { code: 'GENERATION_CANCELLED' });
  end();
  assert.deepEqual([tasks.listWorkspaces(), stages.at(-1)], [[], 'cancelled']);
});

test('a model that fails leaves no task, and says why in a sentence', async () => {
  const reasons: string[] = [];
  const end = onPush('CONVERSATION_HANDOFF_STAGE', (now) => now.stage === 'failed' && reasons.push(now.error));
  const { create, tasks } = newDesk(() => ({ text: '', failure: 'HTTP 401: invalid api key' }));
  // The caller and the listeners must get the same sentence. If no failure was pushed, reasons[0]
  // is undefined and this fails as well.
  await assert.rejects(create('写一份竞品周报'), (error: Error) => error.message === reasons[0]);
  end();
  assert.deepEqual([tasks.listWorkspaces(), /HTTP 401/.test(reasons[0] ?? '')], [[], false]);
});

test('files of a goal are read, and people hear which ones could not be', async () => {
  const { create, notesOf, stored, scope } = newDesk();
  const path = scope.devicePath('wishes.txt');
  writeFileSync(path, '- 附上价格表\n- 周五之前交付\n');
  const file = (name: string, where: string) => attachmentLine({ kind: 'file', name, detail: '1 KB', path: where });
  // The second file is never written, so reading it has to fail while the first still adds its
  // demands.
  const goal = ['写一份竞品周报', file('wishes.txt', path), file('gone.pdf', scope.devicePath('gone.pdf'))].join('\n');
  const { tasks: made } = await create(goal);
  const texts = checklistOfTask(stored(made[0]?.id))?.items.map(({ text }) => text);
  assert.ok(texts?.includes('附上价格表'));
  assert.ok(notesOf(made[0]?.id).some((note) => note.includes('gone.pdf') && !note.includes('wishes.txt')));
});

test('a written plan is taken as it stands once something can read it', async () => {
  const workflow = { id: 'w', name: '准备', version: 1, nodes: [] } as const;
  // Its content doesn't matter: the test checks by identity that what parse returns is what
  // compile receives.
  const spec = { version: 1, tasks: [], jobs: [] } as never;
  const { create, stored } = newDesk(() => assert.fail('no model is needed'), {
    writtenPlans: {
      parse: () => spec,
      compile: async (plan, goal) => {
        assert.equal(plan, spec);
        return {
          tasks: ['准备', '执行'].map((name) => ({ name, goal, workflow: { ...workflow, nodes: [] }, members: [] })),
        };
      },
    },
  });
  const { tasks: made } = await create('# 展会方案');
  // The names differ, so they stay without numbers.
  assert.deepEqual(
    made.map(({ name }) => name),
    ['准备', '执行'],
  );
  // The compiled tasks bring no requirements, so no checklist is written for them.
  assert.equal(stored(made[1]?.id).requirementChecklistRef, undefined);
});
