/*
 * Runs RuntimeState on real files in temporary folders, while company rules, project settings,
 * start times and the clock are handed in as small fakes. Two states built on the same scope share
 * one saved file, so the second one plays the application after a restart. The tests cover which
 * mode and thinking level win, what happens when the file is unreadable, damaged or can't be
 * written, who is told of a change, and how the history marks last.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { onPush } from '../../../bridge/pushes.ts';
import { noCompany } from '../../../core/accounts/companyRules.ts';
import { RuntimeState, type RuntimeStateNeeds } from './runtimeState.ts';

/**
 * The default is worked out at each call, so every call without a home gets an empty folder of its
 * own. Tests that restart must therefore keep the scope and pass it on.
 */
const accountIn = (home = mkdtempSync(join(tmpdir(), 'runtime-state-'))) => ({
  accountPath: (...segments: string[]) => join(home, ...segments),
});

/**
 * What a test hands in replaces the defaults. Without a scope the state begins with nothing saved.
 */
const stateWith = (needs: Partial<RuntimeStateNeeds> = {}) =>
  new RuntimeState({ scope: accountIn(), company: noCompany, log: silentLog, ...needs });

/**
 * Has no "medium" on purpose: a level between the two shows how a choice is fitted to the model.
 */
const thinkingModel = { reasoning: true, reasoningLevels: ['low', 'high'], source: 'catalog' } as const;

for (const [what, { chosen, project, policy }, mode, source] of [
  ['nothing chosen', {}, 'craft', 'default'],
  ['a choice', { chosen: 'plan', project: 'ask' }, 'plan', 'user'],
  ['a project', { project: 'plan', policy: { usual: 'ask' } }, 'plan', 'project'],
  ['a project that wants everything unasked', { project: 'expert' }, 'craft', 'default'],
  ['a company default', { policy: { usual: 'expert' } }, 'expert', 'enterprise'],
  ['a choice that became forbidden', { chosen: 'expert', policy: { allowed: ['craft', 'ask'] } }, 'craft', 'default'],
  ['a policy with unknown words', { policy: { allowed: ['expert', 'bogus'] } }, 'expert', 'default'],
  ['a policy that allows nothing', { chosen: 'craft', policy: { allowed: [] } }, 'ask', 'default'],
] as const satisfies readonly (readonly [string, Record<string, unknown>, string, string])[]) {
  test(`${what} gives the mode ${mode}`, () => {
    const scope = accountIn();
    // Saved by a state without the company's policy. The state under test would refuse a forbidden
    // "expert", yet one chosen earlier has to be on disk for that row.
    if (chosen) stateWith({ scope }).setConversationMode('conv-1', chosen);
    const state = stateWith({
      scope,
      company: { decisionOn: () => policy ?? {} },
      projectSettings: () => ({ permissionMode: project, sources: { permissionMode: '/p/config.json' } }),
    }).getConversationModeState('conv-1');
    // The chosen mode is reported even where it doesn't hold: with "expert" chosen and only craft
    // and ask allowed, the mode is craft from "default", and chosenMode still says expert.
    assert.deepEqual([state.mode, state.source, state.chosenMode], [mode, source, chosen]);
    assert.equal(state.projectConfigPath, source === 'project' ? '/p/config.json' : undefined);
  });
}

test('while the choices can’t be read nothing runs unasked, and no choice is lost', () => {
  const scope = accountIn();
  const file = scope.accountPath('conversation-runtime.json');
  // A folder in the file's place makes reading fail, which is different from a file that isn't
  // there.
  mkdirSync(file);
  const state = stateWith({ scope });
  assert.equal(state.getConversationModeState('conv-1').mode, 'ask');
  // A fresh choice holds at once although the file can't be read. Only conversations without one
  // fall back to "ask".
  state.setConversationMode('conv-2', 'plan');
  assert.equal(state.getConversationModeState('conv-2').mode, 'plan');

  rmdirSync(file);
  writeFileSync(file, '{"version":1,"conversations":{"conv-1":{"mode":"expert"},"conv-2":{"thinking":"low"}}}');
  // This write, for a third conversation, has to bring both sides together: conv-1 and the
  // thinking level of conv-2 come from the file, the mode of conv-2 from memory.
  state.markPrefillOnNextTurn('conv-3');
  const restarted = stateWith({ scope });
  assert.equal(restarted.getConversationModeState('conv-1').mode, 'expert');
  assert.equal(restarted.explicitConversationMode('conv-2'), 'plan');
  assert.equal(restarted.explicitThinkingLevel('conv-2'), 'low');
  assert.ok(restarted.hasPrefillOnNextTurn('conv-3'));
});

test('after the choices were damaged nothing runs unasked in the chats of that time, until the user chooses', () => {
  const scope = accountIn();
  // One closing brace is missing, so the text isn't valid JSON.
  writeFileSync(scope.accountPath('conversation-runtime.json'), '{"version":1,"conversations":{"old":{"mode":"ask"}}');
  // The damage is met at time 5. "old" began at 4 and may have lost a choice; "new" began at 6 and
  // can't have.
  const open = () => stateWith({ scope, now: () => 5, beganAt: (id) => (id === 'new' ? 6 : 4) });
  // Writes a good file over the damaged one. The restarted state must still know that choices were
  // lost before then.
  open().markPrefillOnNextTurn('other');
  const restarted = open();
  const modes = () => ['old', 'new'].map((id) => restarted.getConversationModeState(id).mode);
  assert.deepEqual(modes(), ['ask', 'craft']);
  restarted.setConversationMode('old', 'plan');
  assert.deepEqual(modes(), ['plan', 'craft']);
});

test('a choice that can’t be saved is told, and saved at the end', () => {
  const scope = accountIn();
  const file = scope.accountPath('conversation-runtime.json');
  const state = stateWith({ scope });
  // Creates the file, which the removal below needs: rmSync throws when the path doesn't exist.
  state.setConversationMode('conv-1', 'plan');
  rmSync(file);
  // A folder with something in it now blocks the path, so the next save fails.
  mkdirSync(join(file, 'in the way'), { recursive: true });
  const warnings: unknown[] = [];
  const end = onPush('CONVERSATION_WARNING', ({ code }) => warnings.push(code));
  state.setConversationMode('conv-1', 'ask');
  end();
  assert.deepEqual(warnings, ['CHOICE_UNSAVED']);
  rmSync(file, { recursive: true });
  // With the path free again, save alone must write "ask", as no further choice is made.
  state.save();
  assert.equal(stateWith({ scope }).getConversationModeState('conv-1').mode, 'ask');
});

test('refuses modes that are unknown, forbidden or for no conversation', () => {
  const state = stateWith({ company: { decisionOn: () => ({ allowed: ['ask', 'craft'], policy: 'policy.json' }) } });
  assert.throws(() => state.setConversationMode('conv-1', undefined), { code: 'INVALID_MODE' });
  // The company's policy names its file, and the refusal has to pass that name on to the user.
  assert.throws(() => state.setConversationMode('conv-1', 'expert'), {
    code: 'MODE_NOT_ALLOWED',
    message: /policy\.json/,
  });
  // The mode is allowed here, so it is the id with its leading space that gets refused.
  assert.throws(() => state.setConversationMode(' conv-1', 'ask'), { code: 'INVALID_CONVERSATION' });
  assert.equal(state.explicitConversationMode('conv-1'), undefined);
});

test('tells of a mode only when it changes what holds', () => {
  const state = stateWith();
  const told: string[] = [];
  // Registered first, so that its exception comes before the second listener's turn and would show
  // if it ended the round.
  state.onConversationModeChange(() => {
    throw new Error('a broken listener');
  });
  const stop = state.onConversationModeChange((id, mode) => told.push(`${id} ${mode}`));
  // Craft held already by default. The source turns to "user", but the mode stays the same, so
  // nobody is told.
  assert.equal(state.setConversationMode('conv-1', 'craft').source, 'user');
  state.setConversationMode('conv-1', 'ask');
  stop();
  // Comes after the listener was ended and must leave the list at one entry.
  state.setConversationMode('conv-1', 'plan');
  assert.deepEqual(told, ['conv-1 ask']);
});

test('keeps the thinking level that was chosen and fits it to the model', () => {
  const state = stateWith();
  const { requested, effective, supported } = state.setThinking('conv-1', 'medium', thinkingModel);
  // The request stays "medium" while "low" is what the model gets, so the choice isn't lost when
  // the model changes.
  assert.deepEqual([requested, effective, supported], ['medium', 'low', ['low', 'high']]);
  const plainModel = { reasoning: false, reasoningLevels: [], source: 'catalog' } as const;
  assert.deepEqual(state.getThinkingState('conv-1', plainModel).supported, ['off']);
  assert.equal(state.getThinkingState('conv-1', plainModel).effective, 'off');
  assert.throws(() => state.setThinking('conv-1', 'max', thinkingModel), { code: 'INVALID_THINKING_LEVEL' });
});

for (const [what, project, source, requested, capabilities] of [
  ['the project', 'low', 'project', 'low', thinkingModel],
  ['the task', undefined, 'task-default', 'high', thinkingModel],
  ['a model that nobody knows', undefined, 'model-default', 'medium', { ...thinkingModel, source: 'default' }],
] as const) {
  test(`without a choice ${what} says how hard to think`, () => {
    const state = stateWith({ projectSettings: () => ({ thinking: project }) });
    const answer = state.getThinkingState('conv-1', capabilities);
    assert.deepEqual([answer.source, answer.requested], [source, requested]);
  });
}

test('remembers across a restart whose history the agent lacks, until it has it', () => {
  const scope = accountIn();
  const state = stateWith({ scope });
  state.markHistoryWritebackPending('conv-1');
  state.markHistoryWritebackPending('conv-2');
  state.markPrefillOnNextTurn('conv-1');
  // Only the mark of conv-2 goes; that of conv-1 has to outlast the restart.
  state.clearHistoryWritebackPending('conv-2');
  const restarted = stateWith({ scope });
  assert.deepEqual(restarted.listHistoryWritebackPending(), ['conv-1']);
  restarted.clearPrefillOnNextTurn('conv-1');
  assert.equal(restarted.hasPrefillOnNextTurn('conv-1'), false);
});

test('a copy takes the choices along, and a forgotten conversation leaves none', () => {
  const state = stateWith();
  state.setConversationMode('conv-1', 'plan');
  state.markPrefillOnNextTurn('conv-2');
  // conv-1 has no prefill mark, so copying may add its mode to conv-2 but not remove the mark
  // there.
  state.copyConversationRuntime('conv-1', 'conv-2');
  state.forgetConversationRuntime('conv-1');
  assert.equal(state.explicitConversationMode('conv-1'), undefined);
  assert.equal(state.explicitConversationMode('conv-2'), 'plan');
  assert.ok(state.hasPrefillOnNextTurn('conv-2'));
});
