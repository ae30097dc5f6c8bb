/*
 * Checks what a turn may do and how hard it thinks, by setting state in a real RuntimeState and
 * asking a resolver built on it. Each test makes its own pair with resolverWith, so a mode or
 * level set in one isn't seen in another. State has to be set before the resolver is called, since
 * it is read during that call.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { type CompanyDecision, noCompany } from '../../../core/accounts/companyRules.ts';
import { usualSettings as settings } from '../../../core/settings/testing/usualSettings.ts';
import { RuntimeState } from './runtimeState.ts';
import { type TurnOptionsNeeds, turnOptionsResolver } from './turnOptions.ts';

/**
 * The company's say comes in by two ways: `modes` is the decision that RuntimeState gets, while
 * `needs.company` replaces noCompany for closed tools. `needs` is spread last so that a test's own
 * parts win over the usual ones.
 */
function resolverWith(needs: Partial<TurnOptionsNeeds> = {}, modes: CompanyDecision = {}) {
  const home = mkdtempSync(join(tmpdir(), 'turn-options-'));
  const scope = { accountPath: (...segments: string[]) => join(home, ...segments) };
  const log = silentLog;
  const runtimeState = new RuntimeState({ scope, log, company: { decisionOn: () => modes } });
  return { runtimeState, resolve: turnOptionsResolver({ runtimeState, settings, company: noCompany, log, ...needs }) };
}

for (const [mode, policy, blocked, sandboxMode] of [
  ['ask', 'read_only', ['write', 'exec'], undefined],
  ['plan', 'read_only', ['write', 'exec'], undefined],
  ['craft', 'rule_based', undefined, 'off'],
  ['expert', 'full_auto', undefined, 'off'],
] as const) {
  test(`the agent learns what it may do in mode ${mode}`, () => {
    const { runtimeState, resolve } = resolverWith();
    runtimeState.setConversationMode('conv-1', mode);
    const options = resolve({ conversationId: 'conv-1' });
    assert.deepEqual(options.approvalPolicy, { mode: policy });
    assert.deepEqual(options.blockedCapabilities, blocked);
    assert.equal(options.sandboxMode, sandboxMode);
    // The tool must be closed exactly in the modes that block capabilities: true for ask and plan,
    // false for craft and expert.
    assert.equal(options.disabledTools?.includes('write_file'), blocked !== undefined);
    assert.notEqual(options.modeDirective, '');
    // The same mode has to give the same policy when the caller names it and there is no
    // conversation.
    assert.deepEqual(resolve({ permissionMode: mode }).approvalPolicy, options.approvalPolicy);
  });
}

test('hides closed tools from every turn, also while nobody can say what else is hidden', () => {
  const hiddenTools = (): never => {
    throw new Error('not readable');
  };
  const { resolve } = resolverWith({ company: { decisionOn: () => ({ value: ['erp_query'] }) }, hiddenTools });
  // Without a conversation hiddenTools isn't asked at all. The next call does ask, and the error
  // it throws may cost only the hidden tools, not the company's closed ones.
  assert.deepEqual(resolve({}).disabledTools, ['erp_query']);
  assert.deepEqual(resolve({ conversationId: 'conv-1' }).disabledTools, ['erp_query']);
});

test('a caller’s mode gets stricter where the company doesn’t allow it, never laxer', () => {
  const { resolve } = resolverWith({}, { allowed: ['plan', 'craft'] });
  // ask stays although it isn't on the allowed list, expert comes down to craft, and a caller
  // without a wish gets no mode.
  const modes = ['ask', 'plan', 'expert', undefined].map((permissionMode) => resolve({ permissionMode }).mode);
  assert.deepEqual(modes, ['ask', 'plan', 'craft', undefined]);
});

test('thinks as hard as the user chose, else as the task needs', () => {
  const { runtimeState, resolve } = resolverWith();
  const turn = { conversationId: 'conv-1', model: 'deepseek-v4-pro', provider: 'deepseek' };
  const usual = resolve({ ...turn, thinkingTask: 'json_output' });
  assert.equal(usual.reasoningSource, 'task-default');
  runtimeState.setThinking('conv-1', 'high', { reasoning: true, reasoningLevels: ['high'], source: 'catalog' });
  assert.equal(resolve(turn).reasoningSource, 'user');
  // 'high' is still stored for the conversation, but a bare question carries no policy, tools or
  // sandbox, just the directive and the effort.
  assert.deepEqual(Object.keys(resolve({ ...turn, plainCompletion: true })).sort(), [
    'modeDirective',
    'reasoningEffort',
    'reasoningSource',
  ]);
});
