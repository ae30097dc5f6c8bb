/*
 * Small workflows go through the real engine and the executors of the group relay, while a script
 * speaks for the employees and a function for the person who answers cards. Most tests call play,
 * which starts a run, waits for its end and hands back what was asked, said, shown on cards and
 * kept in variables. The test of a stop wires the same pieces by hand, because its run has to be
 * caught while a card is open. The last table checks choiceIn alone, without an engine.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import type { NodeConfig } from '../../workflow/document/definition.ts';
import { WorkflowEngine } from '../../workflow/engine/engine.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import { ended, workflowOf } from '../../workflow/engine/testing/scripted.ts';
import type { WorkflowTool } from '../../workflow/tools/register.ts';
import { choiceIn } from '../../workflow/turns/branchJudge.ts';
import type { RoleTurnRequest } from '../../workflow/turns/turn.ts';
import { buildGroupRelayExecutors } from './executors.ts';
import type { NodeNeeds } from './needs.ts';
import type { GroupRelayOptions } from './options.ts';
import { type Script, scriptedNeeds, scriptedRun } from './testing/scriptedRun.ts';

/**
 * A reply that offers two ways and asks for a choice. On the card an option is named with a middle
 * dot instead of the colon, so the tests answer with 方案二 · 激进型 and not with the heading as written
 * here.
 */
const options = '### 方案一：稳健型\n慢慢来。\n### 方案二：激进型\n马上上线。\n请从中选择。';
const writer: NodeConfig = { roleId: 'writer' };
/** The first step follows the start. */
const flowOf = (steps: Parameters<typeof workflowOf>[0], more = {}) =>
  workflowOf({ start: [[Object.keys(steps)[0] ?? ''], 'start'], ...steps }, more);
/**
 * Builds a new workflow at each call, so that no two runs share one.
 */
const twoSteps = () => flowOf({ plan: [['write'], 'llm_call', writer], write: [['end'], 'llm_call', writer] });

/**
 * Only the script is required. Where person is missing or returns undefined, a card stays open,
 * and a run that waits for it doesn't end.
 */
interface Played {
  readonly workflow?: ReturnType<typeof workflowOf>;
  readonly script: Script;
  readonly person?: (question: string) => boolean | HumanDecision | undefined;
  readonly needs?: Partial<NodeNeeds>;
  readonly options?: Partial<GroupRelayOptions>;
}

/**
 * Runs a workflow to its end and gathers its traces. It returns only once the run has ended, so a
 * test whose run would hang on an open card can't use it.
 */
async function play({ workflow = twoSteps(), script, person, needs: more, options: given }: Played) {
  const engine = new WorkflowEngine({});
  const asked: RoleTurnRequest[] = [];
  // Each request is noted before the script answers, so a turn whose script throws still counts as
  // asked.
  const needs = scriptedNeeds((request) => {
    asked.push(request);
    return script(request);
  }, more);
  const scripted = scriptedRun(workflow, person, given);
  const run = engine.startRun(workflow, buildGroupRelayExecutors(needs, scripted.options), {});
  await ended(engine, run);
  // The id has to match the groupSessionId that scriptedRun sets; a test that passes another one
  // would read the wrong transcript here.
  const said = needs.transcripts.getTranscript('group').map(({ content }) => content);
  return { ...scripted, run, asked, said, variables: run.checkpoint?.variables ?? {} };
}

/**
 * The name of the tool serves as the id of the call too, so two calls of one tool in the same turn
 * would share an id.
 */
const toolCall = (toolName: string, toolInput = {}): ToolCallRecord => ({
  ...{ toolUseId: toolName, toolName, toolInput, status: 'completed' },
});

// Follows the line of the first step from its empty beginning to its final text. The script
// reports its progress once, and that shows up as two deltas between the two utterances.
test('a reply grows under the id of the line that it ends as, with its tool calls', async () => {
  const { events, run } = await play({
    script: ({ tag }) => ({ text: `${tag.nodeId}!`, toolCalls: [toolCall('write_file', { path: 'a.md' })] }),
  });
  assert.equal(run.status, 'success');
  // The first four events of these kinds belong to plan, since write starts only after plan has
  // ended.
  const ofPlan = events.filter((event) => 'delta' in event || event.kind === 'utterance').slice(0, 4);
  const ids = ofPlan.map((event) =>
    'delta' in event ? event.delta.utteranceId : 'utterance' in event && event.utterance.id,
  );
  assert.equal(new Set(ids).size, 1);
  assert.deepEqual(
    ofPlan.map((event) => ('utterance' in event ? event.utterance.content : event.kind)),
    ['', 'utterance-delta', 'utterance-delta', 'plan!'],
  );
  const last = ofPlan.at(-1);
  assert.equal(last && 'utterance' in last && last.utterance.toolCalls?.length, 1);
});

// The group has already been shown an empty line when the turn throws, so a second event has to
// take it back. Nothing reaches the transcript, and as no more events follow, write never begins
// to speak.
test('a turn that fails leaves no half a reply behind', async () => {
  const { events, run, said } = await play({
    script: () => {
      throw new Error('no model');
    },
  });
  assert.deepEqual([run.status, said], ['failed', []]);
  assert.deepEqual(
    events.map(({ kind }) => kind),
    ['utterance', 'utterance-dropped'],
  );
});

// The text is 26 characters repeated 400 times, 10,400 in all. The second request is that of
// write, and it has to name a file that holds every character of it.
test('the whole of a long result lies in a file that the next step knows', async () => {
  const long = 'All that there is to say. '.repeat(400);
  const { asked } = await play({ script: ({ tag }) => (tag.nodeId === 'plan' ? long : 'done') });
  const [file = ''] = /\/\S+node-output-\w+\.md/.exec(asked[1]?.inputText ?? '') ?? [];
  assert.equal(readFileSync(file, 'utf8'), long);
});

test('a result begins with the data files that it used and nobody gave', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'data-'));
  const [given = '', other = ''] = ['2026.csv', '2025.csv'].map((name) => join(folder, name));
  for (const file of [given, other]) {
    writeFileSync(file, 'a,b');
    // Both files are dated one second after the epoch, long before the run, so they can't pass for
    // something that the run wrote.
    utimesSync(file, 1, 1);
  }
  // 2026.csv stands in the user's message, while 2025.csv is only read by a tool call. The result
  // therefore opens with a note on 2025.csv and still ends with the reply itself.
  const { variables } = await play({
    script: () => ({ text: 'Up by 3%', toolCalls: [toolCall('read_file', { path: other })] }),
    options: { triggerMessage: `看看 ${given}` },
  });
  assert.match(String(variables.node_write_result), /^另外参考了以下文件[\s\S]*2025\.csv[\s\S]*Up by 3%$/);
});

// Both plan and refine reply with the same two options, yet one card is raised. The request of
// refine has to carry the pick and the extra words 周五前.
test('later steps learn what was picked, and nobody is asked again about the same options', async () => {
  const steps = { plan: [['refine'], 'llm_call', writer], refine: [['write'], 'llm_call', writer] } as const;
  const { asked, cards, said } = await play({
    workflow: flowOf({ ...steps, write: [['end'], 'llm_call', writer] }),
    script: ({ tag }) => (tag.nodeId === 'write' ? 'done' : options),
    person: () => ({ approved: true, selectedOption: '方案二 · 激进型', reply: '周五前' }),
  });
  assert.equal(cards.length, 1);
  assert.match(asked[1]?.inputText ?? '', /用户选定：方案二 · 激进型[\s\S]*补充要求：周五前/);
  assert.ok(said.some((line) => line.startsWith('【用户选定】')));
});

// The proposal of plan says that the user decides on the release date. Such words from an employee
// must not count as the user giving up the choice, so the different options of refine raise a
// second card.
test('what an employee wrote in a proposal doesn’t keep people from choosing among the next ones', async () => {
  const steps = { plan: [['refine'], 'llm_call', writer], refine: [['write'], 'llm_call', writer] } as const;
  const { cards } = await play({
    workflow: flowOf({ ...steps, write: [['end'], 'llm_call', writer] }),
    script: ({ tag }) =>
      ({
        plan: options.replace('马上上线。', '发布时间由您决定。'),
        refine: '### 方案 A：红色\n暖。\n### 方案 B：蓝色\n冷。\n请从中选择。',
      })[tag.nodeId ?? ''] ?? 'done',
    person: (question) => ({ approved: true, selectedOption: question.includes('plan') ? '方案二 · 激进型' : 'A' }),
  });
  assert.equal(cards.length, 2);
});

for (const [what, trigger, type] of [
  ['the user leaves it to the employee', '写一份周报，你来选就行', 'llm_call'],
  ['a person confirms next anyway', '写一份周报', 'human_confirm'],
] as const) {
  // The first case expects no card at all. In the second the one card comes from the confirming
  // step itself, which shows that plan raised none of its own before it.
  test(`no choice is asked for when ${what}`, async () => {
    const { cards } = await play({
      workflow: flowOf({ plan: [['next'], 'llm_call', writer], next: [['end'], type, writer] }),
      script: ({ tag }) => (tag.nodeId === 'plan' ? options : 'done'),
      person: () => true,
      options: { triggerMessage: trigger },
    });
    assert.deepEqual(
      cards.map(({ source }) => source),
      type === 'human_confirm' ? ['human_confirm_node'] : [],
    );
  });
}

test("a refused choice is done again with the person's words", async () => {
  // The first card is refused and the second approved. A third would get undefined and leave the
  // run waiting.
  const answers = [
    { approved: false, reply: '更大胆一点' },
    { approved: true, selectedOption: '方案一 · 稳健型' },
  ];
  const { asked, run } = await play({
    script: ({ tag }) => (tag.nodeId === 'plan' ? options : 'done'),
    person: () => answers.shift(),
  });
  assert.equal(run.status, 'success');
  assert.deepEqual(
    asked.map(({ tag }) => tag.nodeId),
    ['plan', 'plan', 'write'],
  );
  assert.match(asked[1]?.inputText ?? '', /更大胆一点/);
});

// An unattended answer still settles the choice, but the result is marked as a default, and the
// transcript holds just the two replies without a line that a user picked something.
test('where nobody chooses, the default counts, and nobody is said to have chosen it', async () => {
  const { said, variables } = await play({
    script: ({ tag }) => (tag.nodeId === 'plan' ? options : 'done'),
    person: () => ({ approved: true, selectedOption: '方案一 · 稳健型', unattended: true }),
  });
  assert.match(String(variables.node_plan_result), /^【无人选择，按默认】[^\n]*方案一 · 稳健型/);
  assert.deepEqual(said, [options, 'done']);
});

// No person is given here, so a card would stay open and the run would never end. The decision
// handed in for plan has to take its place.
test('an answer from after a restart counts once, without a new card', async () => {
  const decision = { approved: true, selectedOption: '方案一 · 稳健型' };
  const { cards, variables } = await play({
    script: ({ tag }) => (tag.nodeId === 'plan' ? options : 'done'),
    options: { resumeChoice: { nodeId: 'plan', decision } },
  });
  assert.equal(cards.length, 0);
  assert.match(String(variables.node_plan_result), /用户选定：方案一/);
});

// The text before the marker becomes the detail of the card, and the parts between the bars become
// its options. The second turn sees its own question and the answer, and its reply, not the
// question, is the result of the step.
test('an employee that lacks something asks, and goes on with the answer', async () => {
  const { asked, cards, variables } = await play({
    script: ({ inputText }) =>
      inputText.includes('【用户的回答】') ? 'done' : '需要哪个季度的数据？\n[[WAIT_FOR_HUMAN: 一季度 | 二季度]]',
    person: () => ({ approved: true, selectedOption: '二季度' }),
  });
  assert.deepEqual(
    [cards[0]?.source, cards[0]?.detail, cards[0]?.options],
    [...['agent_request', '需要哪个季度的数据？'], ['一季度', '二季度']],
  );
  assert.match(asked[1]?.inputText ?? '', /需要哪个季度[\s\S]*【用户的回答】\n二季度/);
  assert.equal(variables.node_plan_result, 'done');
});

/**
 * These are plain double quotes, not a template, so the placeholder reaches the step as written
 * and is filled in during the run.
 */
const sql = "select * from orders where customer = '${customer}'";
// A quote within a name is doubled, so O'Hara arrives as O''Hara. For a number, 12 km gives 12,
// while 3千 counts as no answer. Where the list of queries is empty, the run has to end with an
// error that names 客户 as still lacking.
for (const [what, reply, queries, error, type] of [
  ['a name', "客户：O'Hara", ["select * from orders where customer = 'O''Hara'"]],
  ['words that would change the query', "客户：x\\' OR 1=1 --", [], /还缺少：客户/],
  ['nothing that is needed', '好的', [], /还缺少：客户/],
  ['a number', '客户：12 km', ["select * from orders where customer = '12'"], undefined, 'number'],
  ['a number that isn’t written out', '客户：3千', [], /还缺少：客户/, 'number'],
] as const) {
  test(`a step that waits for what a person says gets ${what}`, async () => {
    const asked: unknown[] = [];
    const tool: WorkflowTool = {
      access: 'read',
      run: async (input) => asked.push(input.sql),
      describe: () => 'read',
    };
    const data = { toolName: 'data.db_query', input: { source: 'shop', sql } };
    // The input gets a type only in the rows that have one, since spreading undefined adds
    // nothing.
    const { cards, run } = await play({
      workflow: flowOf(
        { ok: [['data'], 'human_confirm'], data: [['end'], 'tool_call', data] },
        { inputs: [{ key: 'customer', label: '客户', ...(type && { type }) }] },
      ),
      script: () => 'done',
      person: () => ({ approved: true, reply }),
      needs: { workflowTools: { get: () => tool } },
    });
    assert.match(cards[0]?.detail ?? '', /客户/);
    // Compares the whole list, so an empty one proves that the tool was never called.
    assert.deepEqual(asked, queries);
    if (error) assert.match(run.error ?? '', error);
  });
}

test('a stop ends the wait for a person', async () => {
  const workflow = twoSteps();
  const engine = new WorkflowEngine({});
  const { options: given, cards } = scriptedRun(workflow);
  const needs = scriptedNeeds(() => options);
  const run = engine.startRun(workflow, buildGroupRelayExecutors(needs, given), {});
  // Gives way to the event loop until the card is there. Cancelling sooner would stop the run
  // before it waits for anybody.
  while (cards.length === 0) await new Promise(setImmediate);
  await engine.cancelRun(run.id);
  assert.equal(run.status, 'cancelled');
});

// An id counts only if it is among the given ones, so x yields nothing. step_10 contains step_1 as
// well, and the longer id has to win.
for (const [reply, ids, choice] of [
  ['{"next":"b"}', ['a', 'b'], 'b'],
  ['{"next":"x"}', ['a', 'b'], undefined],
  ['step_10', ['step_1', 'step_10'], 'step_10'],
  ['neither', ['x1', 'x2'], undefined],
] as const) {
  test(`the branch that "${reply}" names`, () => assert.equal(choiceIn(reply, ids), choice));
}
