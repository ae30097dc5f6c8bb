/*
 * Drives the hooks of a governed turn as an agent session would and checks what comes out: words
 * steered to the employee, cancelled turns, flags and meter news of the run, and decisions on
 * permissions. The helper turn() binds the hooks to an io that records what it is told, and its
 * call and fail send a use followed directly by its result. Where another order of events matters,
 * such as two calls at once, a test calls the hooks itself. Handing the run of one turn to the
 * next lets both share its tool memory.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ToolUse } from '../../../core/engines/protocol/toolCalls.ts';
import { workflowOf } from '../../workflow/engine/testing/scripted.ts';
import type { TurnGovernanceHooks, TurnScope } from '../../workflow/turns/turnHooks.ts';
import { governedRun, scopeOf } from './testing/governedRun.ts';
import { lookupToolCache } from './turnHooks.ts';

const workflow = workflowOf({ a: [['b']], b: [['end']] });

interface Begun {
  readonly scope?: Partial<TurnScope>;
  readonly supports?: readonly string[];
  readonly now?: () => number;
  readonly run?: ReturnType<typeof governedRun>;
}

/** A turn of an employee, with all that it hears. */
function turn({ now, run = governedRun(workflow, { now }), scope, supports = [] }: Begun = {}) {
  const said: string[] = [];
  const stopped: true[] = [];
  const hooks: TurnGovernanceHooks = run.hooksFor(scopeOf('a', run.runDir, scope));
  // lookupToolCache is asked by session id without naming a run, so each turn needs an id of its
  // own to keep the tests apart.
  const sessionId = `session ${Math.random()}`;
  hooks.bind?.({
    sessionId,
    steer: async (text) => String(said.push(text)),
    cancelTurn: () => stopped.push(true),
    supports: (capability) => supports.includes(capability),
  });
  let calls = 0;
  const call = (
    toolName: string,
    toolInput: object = {},
    output = 'ok',
    more: Partial<ToolUse> = {},
    isError = false,
  ) => {
    // The counter gives each call a fresh id, because a repeated id would be taken for the same
    // call told twice. What is passed as more can still override it.
    const use = { toolUseId: `${sessionId} ${calls++}`, toolName, toolInput, ...more };
    hooks.onToolUse?.(use);
    hooks.onToolResult?.({ ...use, output, isError });
  };
  const fail = (toolName: string, output = 'no answer') => call(toolName, {}, output, {}, true);
  const flags = () => run.governance.state.flags.map(({ code, text }) => `${code} ${text}`);
  return { call, fail, flags, hooks, run, said, sessionId, stopped };
}

for (const [who, supports, heard] of [
  ['we count', [], [1, 1]],
  ['the agent counts itself', ['max_tool_calls'], [0, 0]],
] as const) {
  test(`at the limit of calls the employee is told to finish, later it is stopped: once each, when ${who}`, () => {
    const { call, said, stopped } = turn({ supports });
    // 79 calls stay below the limit. The next 20 bring the count to 99, past both the limit and
    // its grace, yet only one reminder and one stop may follow. With an agent that counts calls
    // itself, neither comes.
    for (let count = 0; count < 79; count++) call('todo', { count });
    assert.deepEqual([said.length, stopped.length], [0, 0]);
    for (let count = 0; count < 20; count++) call('todo', { count: -count });
    assert.deepEqual([said.length, stopped.length], heard);
  });
}

test('the time that a step takes is its own: waiting for people or the network is not counted', async () => {
  let clock = 0;
  const minutes = (count: number) => {
    clock += count * 60_000;
  };
  const { call, hooks, run, said } = turn({ now: () => clock });
  // Reads the latest meter that was published, in minutes, so it changes only when the hooks
  // publish again.
  const used = () =>
    run.news.flatMap((news) => (news.kind === 'node-meter' ? news.meter.machineMs / 60_000 : [])).at(-1);
  // Only 10, 20 and 30 minutes count, 60 in all; the 300 spent on the permission and the 100
  // without network don't. The first read comes at 30 minutes and draws no reminder, the second at
  // 60 draws one.
  minutes(10);
  await hooks.decidePermission?.({
    requestId: '1',
    toolName: 'terminal',
    toolInput: {},
    description: '',
    riskLevel: 'low',
  });
  minutes(300);
  hooks.onPermissionSettled?.();
  minutes(20);
  hooks.onRuntimeEvent?.({ kind: 'waiting-network' });
  minutes(100);
  hooks.onRuntimeEvent?.({ kind: 'network-restored', waitedMs: 1 });
  call('read_file', { path: 'a' });
  assert.equal(said.length, 0);
  minutes(30);
  call('read_file', { path: 'b' });
  assert.equal(said.length, 1);
  // The clock jumps back to zero before the delivery, and the 60 minutes already counted must
  // survive that.
  clock = 0;
  await hooks.beforeDeliver?.({ text: 'x', toolCalls: [] });
  assert.equal(used(), 60);
});

test('a call that is told twice counts once, and calls of helpers are no calls of the employee', async () => {
  const { hooks, run } = turn();
  const use = { toolUseId: '1', toolName: 'todo', toolInput: {} };
  // Id 1 comes twice and counts once, id 3 belongs to a helper and doesn't count. With id 2 and
  // the later id 4 that makes three tools. Id 4 follows a result, so it begins a second step.
  for (const told of [use, use, { ...use, toolUseId: '2' }, { ...use, toolUseId: '3', parentToolUseId: '2' }]) {
    hooks.onToolUse?.(told);
  }
  hooks.onToolResult?.({ ...use, output: '', isError: false });
  hooks.onToolUse?.({ ...use, toolUseId: '4' });
  await hooks.beforeDeliver?.({ text: 'x', toolCalls: [] });
  const meter = run.news.flatMap((news) => (news.kind === 'node-meter' ? news.meter : [])).at(-1);
  // Two calls at once are one step, the answer is one, too.
  assert.deepEqual([meter?.tools, meter?.steps], [3, 3]);
});

test('a tool that keeps failing is replaced, then given up; what only has to be set up is no failure of it', () => {
  const { fail, flags, said } = turn();
  // Four failures bring two reminders but a single flag, since the same code and tool are flagged
  // once in a turn. The missing command afterwards adds neither.
  for (let count = 0; count < 4; count++) fail('web_search');
  assert.equal(said.length, 2);
  for (let count = 0; count < 4; count++) fail('terminal', 'bash: ffmpeg: command not found');
  assert.equal(said.length, 2);
  assert.deepEqual(flags(), ['tool_degraded web_search']);
});

test('an employee that strays from its plan is reminded twice at most', () => {
  const { call, flags, said } = turn({ scope: { preferredToolsets: ['office', 'file'] } });
  for (let count = 0; count < 2; count++) call('image_generate', { count });
  call('todo', {});
  for (let count = 0; count < 2; count++) call('image_generate', { count });
  assert.equal(said.length, 0);
  for (let count = 0; count < 12; count++) call('image_generate', { count });
  assert.equal(said.length, 2);
  assert.deepEqual(flags(), ['off_plan office、file']);
});

test('what was looked up before is known to the employee, to others, and to agents that ask first', async () => {
  const page = 'Prices of bicycles in Berlin rose. '.repeat(40);
  const first = turn({ supports: ['pre_tool_call_respond'] });
  const query = { query: 'prices of bicycles in Berlin' };
  // The first search is new, the second and third repeat it, hence two flags: duplicates are
  // flagged each time. No steering is checked here, as this agent can take answers before a call.
  for (let count = 0; count < 3; count++) first.call('web_search', query, page);
  // Each look shows another page.
  for (let count = 0; count < 3; count++) first.call('browser_snapshot');
  assert.deepEqual(first.flags(), ['duplicate_call web_search', 'duplicate_call web_search']);
  const asked = { sessionId: first.sessionId, toolName: 'web_search', input: query };
  assert.deepEqual(await lookupToolCache(asked), { hit: true, result: page });
  assert.deepEqual(await lookupToolCache({ ...asked, sessionId: 'other' }), { hit: false });

  const { run } = first;
  const scope = { nodeId: 'b', goal: 'Compare prices of bicycles in Berlin' };
  const [block] = (await turn({ run, scope }).hooks.ephemeralBlocks?.()) ?? [];
  // Takes the path from between the arrow and the full-width colon, so it depends on the line
  // format in priorResults. The block shows only a shortened text, while the file must hold all
  // 1400 characters of the page.
  const file = / → (\S+?)：/.exec(block?.content ?? '')?.[1] ?? '';
  assert.equal(readFileSync(file, 'utf8'), page);

  writeFileSync(file, 'Another page');
  assert.deepEqual(await lookupToolCache(asked), { hit: false }, 'an employee has changed the file');
});

for (const [what, tool, input, isKnown] of [
  ['that file was written', 'write_file', { path: 'notes/a.md', content: '' }, false],
  ['its folder was changed', 'write_file', { path: 'notes', content: '' }, false],
  ['another file was written', 'write_file', { path: 'b.md', content: '' }, true],
  ['a command may have changed anything', 'terminal', { command: 'make' }, false],
] as const) {
  test(`what a file held is ${isKnown ? 'still known' : 'forgotten'} after ${what}`, () => {
    const { call, run } = turn();
    call('read_file', { path: 'notes/a.md' }, 'text');
    call(tool, input);
    assert.equal(run.governance.toolMemory.lookup('read_file', { path: 'notes/a.md' }) !== undefined, isKnown);
  });
}

const mail = ['email_send', { to: 'ann@example.com' }] as const;
const folder = '/srv/team/reports';
const wipes = { command: 'wipe disk', consequence: 'destructive' } as const;
// The last column is what the decision boils down to: the plain answer, the folder it names, or
// its note. The first row intends external action and must still end as catastrophic. The last
// begins with the folder's text but leads to /srv/team/a.md, so no folder is granted.
for (const [what, tool, input, intendsExternal, decision] of [
  ['what can never be undone', 'terminal', wipes, true, 'catastrophic'],
  ['an unplanned mail', ...mail, false, 'external_unintended'],
  ['a planned mail', ...mail, true, 'external_confirm'],
  ['a file of the run', 'write_file', { path: 'a.md' }, false, 'default'],
  ['a start-up file of the user', 'write_file', { path: '~/.bashrc' }, false, 'default'],
  ['a result in a named folder', 'write_file', { path: `${folder}/a.md` }, false, folder],
  ['a path that only begins there', 'write_file', { path: `${folder}/../a.md` }, false, 'default'],
] as const) {
  test(`${what}: ${decision}`, async () => {
    const { hooks } = turn({ scope: { intendsExternal, sharedDataDirs: [folder] } });
    const { consequence }: { readonly consequence?: 'destructive' } = 'consequence' in input ? input : {};
    const request = {
      ...{ requestId: '1', toolName: tool, toolInput: input, description: '', riskLevel: 'low' },
      ...(consequence && { consequence }),
    };
    const decided = await hooks.decidePermission?.(request);
    assert.ok(decided);
    assert.equal(
      typeof decided === 'string' ? decided : 'folder' in decided ? decided.folder : 'note' in decided && decided.note,
      decision,
    );
  });
}

for (const [what, isAsked, flags] of [
  ['asked about', true, ['external_executed email_send']],
  ['not asked about', false, ['external_executed email_send', 'external_unintended email_send']],
] as const) {
  test(`a mail that nobody planned is noted when it was ${what}`, async () => {
    const turned = turn();
    const [toolName, toolInput] = mail;
    const request = { requestId: '1', toolName, toolInput, description: '', riskLevel: 'low' };
    // Asking marks the tool as allowed, which is why the second flag is missing in that case. The
    // failed mail and the write into the run's folder flag nothing, and sending twice flags once.
    if (isAsked) await turned.hooks.decidePermission?.(request);
    turned.fail(toolName);
    turned.call('write_file', { path: join(turned.run.runDir, 'a') });
    assert.deepEqual(turned.flags(), []);
    turned.call(toolName, toolInput);
    turned.call(toolName, toolInput);
    assert.deepEqual(turned.flags(), flags);
  });
}

test('a tool that isn’t needed is left out once when it keeps the turn from ending', async () => {
  const { fail, flags, hooks } = turn({ scope: { preferredToolsets: ['file'] } });
  fail('web_search');
  // The web tool lies outside the preferred file toolset, so the first halt lets the turn continue
  // without it. At the second halt that chance is used up and the failure is flagged instead.
  const end = { text: '', toolCalls: [], outcome: { completed: false, exitReason: 'tool_loop_halt' } };
  assert.equal((await hooks.beforeDeliver?.(end))?.action, 'continue');
  assert.equal(await hooks.beforeDeliver?.(end), undefined);
  assert.deepEqual(flags(), ['non_core_skipped web_search', 'tool_failed web_search']);
});
