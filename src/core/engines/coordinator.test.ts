/*
 * Drives the coordinator with scripted sessions in place of real engines, while approvals and the
 * message store are the real ones. Each test calls open for a coordinator with its own folder. The
 * reply of a scripted session contains the line that it was told, so the output of a run shows who
 * spoke and what was handed on. The tests cover team runs, limits, handoffs, saved messages and
 * permission requests.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTick } from 'node:timers/promises';
import { silentLog } from '../../base/log/log.ts';
import { ApprovalEngine } from '../approvals/ruleEngine.ts';
import { type CoordinatorNeeds, LocalAgentCoordinator, type NewCollab } from './coordinator.ts';
import { EngineSession, type EngineSessionOptions } from './session.ts';

/** Replies with its role and the last line that it was told; the role "broken" fails. */
class ScriptedSession extends EngineSession {
  readonly engineId = 'scripted';
  /**
   * Static because the limit holds across sessions: thinking counts the turns under way in all of
   * them, and mostThinking keeps the peak. A test that reads the peak has to set it back to 0
   * first.
   */
  static thinking = 0;
  static mostThinking = 0;
  readonly #roleId: string;
  readonly answers: boolean[] = [];

  constructor({ sessionId = '' }: EngineSessionOptions, roleId: string) {
    super(sessionId, silentLog);
    this.#roleId = roleId;
  }

  async sendMessage(content: string): Promise<void> {
    // Counts itself before the wait below. Turns that start together are then all counted before
    // the first one ends, which makes the peak show how many overlap.
    ScriptedSession.mostThinking = Math.max(ScriptedSession.mostThinking, ++ScriptedSession.thinking);
    await nextTick();
    ScriptedSession.thinking -= 1;
    const stats = { tokensIn: 0, tokensOut: 0, durationMs: 0, toolsUsed: [] };
    const failure = { kind: 'other', message: 'It broke' } as const;
    const outcome = { completed: false, partial: false, failure };
    // The reply comes in two pieces, so the coordinator has to join them. Role "a" told "1" sends
    // "a" and "(1)", which makes "a(1)".
    for (const text of [this.#roleId, `(${content.split('\n').at(-1)})`]) this.emit('token', { text });
    // The final message differs from the tokens on purpose of the check: a reply taken from it
    // would not match. The broken role resolves normally and reports its failure only in the
    // outcome.
    this.emit('complete', { finalMessage: 'other', stats, ...(this.#roleId === 'broken' && { outcome }) });
  }

  cancel(): void {}
  close(): void {
    this.setState('closed');
  }
  override respondToPermission(_requestId: string, approved: boolean): boolean {
    // push returns the new length, so this notes the answer and is true each time.
    return this.answers.push(approved) > 0;
  }
}

/**
 * The given needs are spread last and replace the defaults. The sessions array fills in the order
 * in which agents are created.
 */
function open(needs: Partial<CoordinatorNeeds> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'coordinator-'));
  const sessions: ScriptedSession[] = [];
  const approvals = new ApprovalEngine();
  const all: CoordinatorNeeds = {
    sessionsFor: (roleId) => ({
      engineId: 'scripted',
      create: (options) => {
        const session = new ScriptedSession(options, roleId);
        sessions.push(session);
        return session;
      },
      get: () => undefined,
      close: () => {},
      cancel: () => {},
    }),
    approvals,
    scope: { accountPath: (...names) => join(folder, ...names) },
    log: silentLog,
    ...needs,
  };
  return { coordinator: new LocalAgentCoordinator(all), all, approvals, folder, sessions };
}

/**
 * One agent per word in roles, so "a b" makes two. Fields in more win over the defaults.
 */
const team = (mode: NewCollab['mode'], roles: string, more: Partial<NewCollab> = {}): NewCollab => ({
  name: 'Plan',
  mode,
  input: 1,
  agentConfigs: roles.split(' ').map((roleId) => ({ roleId })),
  ...more,
});

// In a sequence each agent gets the reply before it, so "b" answers "b(a(1))". A parallel run
// succeeds if at least one agent does and leaves out the broken one; a sequence fails with its
// first failure.
for (const [mode, roles, status, output, error] of [
  ['sequential', 'a b', 'success', ['a(1)', 'b(a(1))']],
  ['pipeline', 'a b', 'success', ['a(1)', 'b(a(1))']],
  ['parallel', 'a broken b', 'success', ['a(1)', 'b(1)']],
  ['parallel', 'broken broken', 'failed', undefined, 'It broke'],
  ['sequential', 'a broken b', 'failed', undefined, 'It broke'],
] as const) {
  test(`a ${mode} run of "${roles}" ends as ${status}, and its agents with it`, async () => {
    const { coordinator, sessions } = open();
    const run = await coordinator.startCollab(team(mode, roles));
    assert.deepEqual([run.status, run.output && Object.values(run.output), run.error], [status, output, error]);
    // The agents are gone after the run, but the run itself can still be looked up.
    assert.deepEqual([coordinator.getAgents(), coordinator.getCollabRun(run.id)], [[], run]);
    assert.ok(sessions.every((session) => session.getState() === 'closed'));
    // Only the pipeline leaves messages behind: one for two agents, with the reply of the first
    // and the step that it leads to.
    const handed = coordinator.getMessages(run.id).map(({ type, payload }) => ({ type, payload }));
    const expected = { type: 'task_handoff', payload: { input: 'a(1)', step: 1 } };
    assert.deepEqual(handed, mode === 'pipeline' ? [expected] : []);
  });
}

test('a run goes on without an agent that was stopped', async () => {
  const { coordinator } = open();
  // The event is emitted before the team starts, so "b" is stopped before anyone has spoken. Then
  // "c" continues from the reply of "a".
  coordinator.on('collab:started', ({ collab }) => coordinator.stopAgent(collab.agentInstanceIds[1] ?? ''));
  const { output } = await coordinator.startCollab(team('sequential', 'a b c'));
  assert.deepEqual(Object.values(output ?? {}), ['a(1)', 'c(a(1))']);
});

test('no more agents think at once than the run allows, and no more exist than the computer does', async () => {
  const { coordinator } = open({ maxConcurrentAgents: 5 });
  // A limit of 0 means that the run sets none, so all five agents think at once.
  for (const [maxConcurrency, most] of [
    [2, 2],
    [0, 5],
  ] as const) {
    ScriptedSession.mostThinking = 0;
    await coordinator.startCollab(team('parallel', 'a b c d e', { maxConcurrency }));
    assert.equal(ScriptedSession.mostThinking, most);
  }
  // The sixth agent cannot be created. The five before it are stopped again and no run is
  // recorded, so the two earlier runs are still the only ones.
  await assert.rejects(coordinator.startCollab(team('parallel', 'a b c d e f')), { code: 'TOO_MANY_AGENTS' });
  assert.deepEqual([coordinator.getAgents().length, coordinator.getCollabRuns().length], [0, 2]);
});

test('a task goes to an idle agent of the role, or waits five minutes for somebody', async (t: TestContext) => {
  // The mocked clock must be in place before the handoff sets its timer.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { coordinator } = open();
  const [asking, other] = ['a', 'b'].map((roleId) => coordinator.createAgent({ roleId }).instanceId) as [
    string,
    string,
  ];
  const heard: string[] = [];
  // The text tells the two agents apart: "true" stands for the asking one, "false" for the other.
  for (const id of [asking, other])
    coordinator.onAgentMessage(id, ({ type }) => heard.push(`${id === asking} ${type}`));
  const taken = await coordinator.requestHandoff(asking, 'b', 'Count');
  coordinator.completeHandoff(taken.id, 3);
  // Nobody has the role "c", so this handoff stays pending and its timer starts.
  const waiting = await coordinator.requestHandoff(asking, 'c', 'Count');
  let timedOut = '';
  coordinator.on('handoff:timeout', ({ handoff }) => {
    timedOut = handoff.status;
  });
  t.mock.timers.tick(5 * 60_000);
  // Completed after the timeout, yet the result still reaches the asking agent. That is the second
  // "true task_result" below.
  coordinator.completeHandoff(waiting.id, 4);
  // The returned handoffs are snapshots. They keep the status from the time of the call, although
  // both were completed since.
  assert.deepEqual([taken.status, waiting.status, timedOut], ['accepted', 'pending', 'failed']);
  assert.deepEqual(heard, ['false task_handoff', 'true task_result', 'true task_result']);
  coordinator.sendMessage({ fromAgentId: asking, type: 'to all others', payload: 1 });
  assert.equal(heard.at(-1), 'false to all others');
});

test('messages outlive a restart, also those that could not be saved at first', () => {
  const { coordinator, all, folder } = open();
  const file = join(folder, 'agent-messages.json');
  const send = (type: string) => coordinator.sendMessage({ fromAgentId: 'a', collabId: 'c', type, payload: 1 });
  const stored = () => JSON.parse(readFileSync(file, 'utf8')).length;
  // A plain file takes the place of the folder, so nothing can be stored below that path until it
  // is removed again.
  rmSync(folder, { recursive: true });
  writeFileSync(folder, 'no folder');
  let failures = 0;
  coordinator.on('persist:error', ({ count }) => {
    failures = count;
  });
  send('one');
  rmSync(folder);
  send('two');
  // One message was unsaved at the failure. The next save writes both, not just the new one.
  assert.deepEqual([failures, stored()], [1, 2]);
  // A second coordinator with the same needs stands for the restart: it knows only what the first
  // one has stored.
  const types = new LocalAgentCoordinator(all).getMessages('c').map(({ type }) => type);
  assert.deepEqual(types, ['one', 'two']);
});

test('what an agent wants to do is decided by the rules, or waits for a person', () => {
  const { coordinator, approvals, sessions } = open();
  approvals.setAutomationLevel('rule-based');
  coordinator.createAgent({ roleId: 'a' });
  const [session] = sessions;
  const ask = (requestId: string, toolName: string, toolInput: object) =>
    session?.emit('permissionRequest', {
      requestId,
      toolName,
      description: '',
      riskLevel: 'medium',
      toolInput,
    });
  ask('q1', 'Bash', { command: 'rm -rf build' });
  ask('q2', 'read_file', { path: 'a.txt' });
  const [waiting] = approvals.getPending();
  // The deleting command waits for a person, with the role of its agent attached. The single true
  // among the answers belongs to the reading request, which the rules allowed.
  assert.deepEqual([waiting?.permissionRequestId, waiting?.roleId, session?.answers], ['q1', 'a', [true]]);
});
