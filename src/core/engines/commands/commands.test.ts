import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { Window } from '../../../host/index.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { ApprovalEngine } from '../../approvals/ruleEngine.ts';
import type { ResolvedBrain } from '../../models/settings/brain.ts';
import { PanelSessions } from '../panelSessions.ts';
import { type AgentEngine, EngineRegistry } from '../registry.ts';
import { EngineSession } from '../session.ts';
import { delegationResult, registerAgentHandlers } from './collaboration.ts';
import { registerEngineHandlers } from './engines.ts';
import { type PanelNeeds, registerSessionHandlers } from './panel.ts';

const engine = (engineId: string, more: Partial<AgentEngine> = {}): AgentEngine => ({
  engineId,
  displayName: engineId,
  capabilities: {},
  initialize: async () => {},
  healthCheck: async () => ({ healthy: true, message: 'fine', lastCheckedAt: 1 }),
  createSession: () => assert.fail(),
  getSession: () => undefined,
  closeSession: () => {},
  shutdown: async () => {},
  ...more,
});

test('another engine is used from now on, even if that could not be saved; a mere model channel never is', async () => {
  const engineRegistry = new EngineRegistry();
  const healthCheck = async () => assert.fail('It hangs');
  for (const each of [
    engine('own'),
    engine('other', { healthCheck }),
    engine('locked'),
    engine('channel', { kind: 'llm-provider' }),
  ]) {
    engineRegistry.register(each);
  }
  engineRegistry.setActive('own');
  const appConfig: AppConfig = {};
  const { registry, ask } = openRegistry();
  let changes = 0;
  registerEngineHandlers(registry, {
    engineRegistry,
    appConfig,
    company: { refusedChanges: (_, { engines }) => (engines?.default === 'locked' ? ['engines'] : []) },
    writeUserConfigOverrides: () => assert.fail('The disk is full'),
    onEngineChange: () => {
      changes += 1;
    },
    log: silentLog,
  });
  const healthy = (await ask('ENGINE_LIST')).map(({ health }) => health.healthy);
  assert.deepEqual(healthy, [true, false, true, true]);
  await assert.rejects(ask('ENGINE_SET_ACTIVE', { engineId: 'channel' }), { code: 'ENGINE_NOT_AGENT' });
  await assert.rejects(ask('ENGINE_SET_ACTIVE', { engineId: 'none' }), { code: 'ENGINE_UNAVAILABLE' });
  await assert.rejects(ask('ENGINE_SET_ACTIVE', { engineId: 'locked' }), { code: 'GOVERNANCE_LOCKED' });
  const answer = await ask('ENGINE_SET_ACTIVE', { engineId: 'other' });
  assert.deepEqual(answer, { ok: true, engineId: 'other', previous: 'own' });
  assert.deepEqual(
    [(await ask('ENGINE_GET_ACTIVE'))?.engineId, appConfig.engines?.default, changes],
    ['other', 'other', 1],
  );
});

test('a team gets no more workers than there may be, and whoever works alone is paid', async () => {
  const [workers, paid]: [unknown[], unknown[]] = [[], []];
  const { registry, ask } = openRegistry();
  registerAgentHandlers(registry, {
    ownEngine: {
      runCollab: async ({ maxWorkers }) => {
        workers.push(maxWorkers);
        return { steps: [{ status: 'odd', api_calls: 2 }], success_count: 1 };
      },
      validateCollab: async () => ({ valid: true }),
      delegate: async () => ({ steps: [{ model: 'm', tokens: { input: 9, output: 2, cached: 4 } }] }),
    },
    authState: { authenticated: true } as never,
    maxWorkers: 10,
    tokenTracker: {
      record: ({ model, tokensIn, tokensOut, cachedTokens }) => paid.push([model, tokensIn, tokensOut, cachedTokens]),
    },
    log: silentLog,
  });
  await ask('QUORVANE_DELEGATE', { goal: 'Count' });
  assert.deepEqual(paid, [['m', 9, 2, 4]]);
  for (const maxWorkers of [undefined, 20, 2.9]) await ask('QUORVANE_COLLAB_RUN', { yaml: 'steps: []', maxWorkers });
  assert.deepEqual(workers, [8, 10, 2]);
  const { steps, errorCount, successCount } = await ask('QUORVANE_COLLAB_RUN', { yaml: '' });
  const step = { taskIndex: 0, stepName: '', status: 'error', summary: '', apiCalls: 2 };
  assert.deepEqual([steps, errorCount, successCount], [[step], 0, 1]);
});

for (const [what, result, expected] of [
  ['failed steps', { error_count: 2, steps: [{ summary: '没有权限' }] }, { status: 'error', errorMessage: '没有权限' }],
  ['a reply', { final_output: 'Done', steps: [{ duration_seconds: 3 }] }, { status: 'ok', durationSeconds: 3 }],
] satisfies [string, Loose, Loose][]) {
  test(`a page reads ${what} of a handed over goal`, () => {
    const { summary: _, ...shown } = delegationResult(result);
    assert.deepEqual(shown, expected);
  });
}

/** Asks once whether it may do something, then says what it was told. */
class AskingSession extends EngineSession {
  readonly engineId = 'test';
  readonly #answer = Promise.withResolvers<boolean>();
  readonly #tool: string;

  constructor(sessionId: string, tool: string) {
    super(sessionId, silentLog);
    this.#tool = tool;
  }

  async sendMessage(content: string): Promise<void> {
    const toolInput = this.#tool === 'Bash' ? { command: 'rm -rf build' } : { path: 'a' };
    const request = { requestId: 'q', toolName: this.#tool, description: '', riskLevel: 'medium', toolInput };
    this.emit('permissionRequest', request);
    this.emit('token', { text: `${content}: ${await this.#answer.promise}` });
  }

  override respondToPermission(_requestId: string, approved: boolean): boolean {
    this.#answer.resolve(approved);
    return true;
  }

  cancel(): void {}
  close(): void {
    this.setState('closed');
  }
}

function openPanel(tool: string) {
  const folder = mkdtempSync(join(tmpdir(), 'panel-'));
  const { registry, ask } = openRegistry();
  const approvals = new ApprovalEngine();
  approvals.setAutomationLevel('rule-based');
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  const sessions = new Map<string, EngineSession>();
  const counted: unknown[] = [];
  const needs: PanelNeeds = {
    panelSessions: new PanelSessions(scope),
    approvals,
    authState: { authenticated: true } as never,
    scope,
    log: silentLog,
    sessionsFor: () => ({
      engineId: 'test',
      create: ({ sessionId = '' }) => {
        const session = sessions.get(sessionId) ?? new AskingSession(sessionId, tool);
        sessions.set(sessionId, session);
        return session;
      },
      get: (id) => sessions.get(id),
      close: (id) => sessions.get(id)?.close(),
      cancel: () => {},
    }),
    roleFor: (id) => ({ id }),
    brainFor: () => ({ model: 'm' }) as ResolvedBrain,
    readyForTurn: async () => {},
    combinationFor: async () => ({ enabled: false }),
    defaultFolder: () => folder,
    countTurn: ({ session, roleId, model }) => counted.push([session.sessionId, roleId, model]),
    forget: () => {},
    writeClipboard: async () => {},
  };
  registerSessionHandlers(registry, needs);
  const told: Loose[] = [];
  const window = { send: (channel: string, payload: Loose) => told.push({ channel, ...payload }) } as unknown as Window;
  return { ask, approvals, counted, sessions, told, window };
}

test('what a session may do anyway is never put to the panel', async () => {
  const { ask, counted, told, window } = openPanel('read_file');
  const { sessionId } = await ask('SESSION_CREATE', { roleId: 'r' });
  await ask('SESSION_SEND_MESSAGE', { sessionId, content: 'Read' }, window);
  assert.deepEqual(told, [{ channel: 'stream:token', sessionId, text: 'Read: true' }]);
  assert.deepEqual(counted, [[sessionId, 'r', 'm']]);
});

test('a person answers in the panel, and a message that is sent again is not said twice', async () => {
  const { ask, approvals, sessions, told, window } = openPanel('Bash');
  const { sessionId } = await ask('SESSION_CREATE', { roleId: 'r' });
  const message = { sessionId, content: 'Clean', requestId: 'once' };
  const sent = [ask('SESSION_SEND_MESSAGE', message, window), ask('SESSION_SEND_MESSAGE', message, window)];
  await new Promise(setImmediate);
  approvals.on('approval:rejected', ({ permissionRequestId = '' }) =>
    sessions.get(sessionId)?.respondToPermission(permissionRequestId, false),
  );
  await ask('PERMISSION_RESPONSE', { sessionId, requestId: 'q', approved: 'yes' });
  await Promise.all(sent);
  assert.deepEqual(
    told.map(({ channel, riskLevel, text }) => [channel, riskLevel ?? text]),
    [
      ['stream:permission-request', 'high'],
      ['stream:token', 'Clean: false'],
    ],
  );
  assert.deepEqual(await ask('SESSION_DELETE', { sessionId }), { removed: false });
  assert.equal(sessions.get(sessionId)?.getState(), 'closed');
  await assert.rejects(ask('SESSION_SEND_MESSAGE', { sessionId, content: 'x' }), { code: 'SESSION_NOT_FOUND' });
});
