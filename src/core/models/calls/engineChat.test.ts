/*
 * Runs single questions through `runOneshotChat` with a session that is played by the test instead
 * of a real agent. `ask` builds everything the call needs, catches the outcome as a value and
 * checks after each call that none is in flight and that the conversation was deleted. A test
 * hands it a `play` function, which emits events and ends the turn, and then looks at the reply,
 * the options the session was created with, the recorded usage and the answers to permission
 * requests. The in-flight count is shared by the whole module, so the tests rely on running one
 * after another.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { EngineSession, type EngineSessionOptions } from '../../engines/session.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { resolveEffectiveBrain } from '../settings/brain.ts';
import { type EngineChatNeeds, getOneshotInFlight, type OneshotOptions, runOneshotChat } from './engineChat.ts';

/** A session whose agent does what the test says. */
class PlayedSession extends EngineSession {
  readonly engineId = 'played';
  /**
   * Runs as the body of `sendMessage`, so the turn lasts as long as the promise it returns.
   */
  readonly #play: (session: PlayedSession, prompt: string) => unknown;
  readonly answers: boolean[] = [];
  /**
   * No tokens by default, which makes the usage record fall back on an estimate.
   */
  stats = { tokensIn: 0, tokensOut: 0, durationMs: 5, toolsUsed: [] };

  constructor(id: string, play: (session: PlayedSession, prompt: string) => unknown) {
    super(id, silentLog);
    this.#play = play;
  }

  async sendMessage(content: string): Promise<void> {
    await this.#play(this, content);
  }

  /**
   * Has to be called before `play` settles, because the reply is taken from the last `complete`
   * event as soon as `sendMessage` returns.
   */
  end(finalMessage: string, failure?: { kind: 'network' | 'incomplete'; message: string }): void {
    const { stats } = this;
    // `partial` is always false here, so a failure never becomes a `CutOffReply`.
    this.emit('complete', { finalMessage, stats, outcome: { completed: !failure, partial: false, failure } });
  }

  override getCompletionStats() {
    return this.stats;
  }

  override respondToPermission(_requestId: string, approved: boolean): boolean {
    // Notes the answer and returns true: `push` gives the new length, which is at least 1.
    return this.answers.push(approved) > 0;
  }

  cancel(): void {}

  close(): void {
    this.setState('closed');
  }
}

const appConfig: AppConfig = {
  brain: {
    profiles: { default: { provider: 'openai', model: 'gpt', apiKey: 'main-key', baseUrl: 'https://a.example' } },
  },
};

/**
 * Returns a failure in `reply` instead of throwing it, so that each test can check what was left
 * behind after a failure too.
 */
async function ask(play: (session: PlayedSession, prompt: string) => unknown, options: OneshotOptions = {}) {
  // Resolved by the deletion of the conversation. That happens after the reply was given, so `ask`
  // has to wait for it separately.
  const forgotten = Promise.withResolvers<string>();
  const recorded: object[] = [];
  let session: PlayedSession | undefined;
  let created: EngineSessionOptions = {};
  const needs: EngineChatNeeds = {
    appConfig,
    log: silentLog,
    modelRegistry: new ModelRegistry(appConfig),
    resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
    // Keeps the whole "provider/model" as the model, which lets the tests see what name was asked
    // for.
    applyModelOverride: (brain, model) => ({ ...brain, model }),
    resolveRoleById: (id) => ({ systemPrompt: `You are ${id}` }),
    tokenTracker: { record: (entry) => recorded.push(entry) },
    yelvoApiBridge: { deleteConversation: async (id) => forgotten.resolve(id) },
    resolveSessionProvider: () => ({
      create: (given) => {
        // Keeps the options of the session, so that tests can check the role and the brain that
        // reached it.
        created = given;
        session = new PlayedSession(given.sessionId, play);
        return session;
      },
      close: () => session?.close(),
    }),
  };
  const reply = await runOneshotChat(needs, 'Hi', options).catch((error: unknown) => error);
  // The count must be back at 0 whether the call answered, failed or never began.
  assert.equal(getOneshotInFlight(), 0);
  // A call that is refused early has no session, and then there is nothing to delete.
  if (session) assert.equal(await forgotten.promise, session.sessionId);
  return { reply, created, recorded, session };
}

test('one turn answers, as the employee who was asked, and leaves nothing behind', async () => {
  const play = (session: PlayedSession, prompt: string) => {
    // A failed assertion here rejects the turn. It turns up as `reply` and fails the comparison
    // below.
    assert.equal(getOneshotInFlight(), 1);
    session.end(`${prompt} there!`);
  };
  const { reply, created, recorded, session } = await ask(play, { roleId: 'analyst', model: 'gpt-mini' });
  assert.equal(reply, 'Hi there!');
  assert.deepEqual(created.role, { id: 'analyst', systemPrompt: 'You are analyst' });
  assert.equal(created.brain?.model, 'openai/gpt-mini');
  // Takes out what differs from run to run. The session's id is still checked, as the
  // `conversationId` it must equal.
  const { timestamp, durationMs, sessionId, ...entry } = recorded[0] as Record<string, unknown>;
  // The session reports no tokens, so these are estimates from the texts: 1 for "Hi" and 5 for "Hi
  // there!".
  const counts = { tokensIn: 1, tokensOut: 5, cachedTokens: undefined };
  const names = { roleId: 'analyst', conversationId: sessionId, workspaceId: undefined, model: 'openai/gpt-mini' };
  assert.deepEqual(entry, { ...names, ...counts });
  assert.equal(session?.getState(), 'closed');
});

test('nobody is there to approve a tool call, and the text before it can be had too', async () => {
  const play = (session: PlayedSession) => {
    // The events carry only what `runOneshotChat` looks at, hence the casts.
    const retry = (reasonKind: string) => session.emit('runtimeEvent', { kind: 'retry-status', reasonKind } as never);
    session.emit('token', { text: 'Never said. ' });
    // This kind of retry throws the attempt away, so "Never said. " must not turn up in the reply.
    retry('invalid_tool_args');
    session.emit('token', { text: 'I look into ' });
    // After a network retry the text goes on where it was: both halves of the sentence are kept.
    retry('network');
    session.emit('token', { text: 'the folder first.' });
    session.emit('toolUse', { toolUseId: '1', toolName: 'terminal', toolInput: {} } as never);
    session.emit('permissionRequest', { requestId: 'p1' } as never);
    session.end('It is empty.');
  };
  // Without `fullTurnText` the reply would be "It is empty." alone.
  const { reply, session } = await ask(play, { fullTurnText: true });
  assert.equal(reply, 'I look into the folder first.\n\nIt is empty.');
  assert.deepEqual(session?.answers, [false]);
});

/**
 * Such a turn can only be ended from outside, by the time limit or the signal.
 */
const never = () => new Promise(() => {});
const cancelled = new DOMException('Cancelled', 'AbortError');

// Each row has a way to fail and the error expected for it. The limit of 10 ms reads as 0 seconds
// after rounding. A signal's own reason comes through unchanged, so `AbortSignal.timeout` shows up
// as a `TimeoutError`, and a signal that fired beforehand stops the call before there is a
// session.
for (const [what, play, options, error] of [
  ['takes too long', never, { timeoutMs: 10 }, { code: 'ONESHOT_TIMEOUT', message: '模型 gpt 超过 0 秒没有返回' }],
  ['is cancelled', never, { signal: AbortSignal.any([AbortSignal.timeout(10)]) }, { name: 'TimeoutError' }],
  ['is cancelled before it began', never, { signal: AbortSignal.abort(cancelled) }, cancelled],
  [
    'fails in the end',
    (session: PlayedSession) => session.end('', { kind: 'network', message: '网络连接失败' }),
    {},
    { code: 'MODEL_CALL_FAILED', message: '网络连接失败' },
  ],
  ['breaks off', () => Promise.reject(new Error('killed')), {}, { message: 'killed' }],
] as const) {
  test(`a turn that ${what} ends its session and says why`, async () => {
    const { reply } = await ask(play, options);
    // Thrown again because `assert.throws` can compare an error with just some of its properties.
    assert.throws(() => {
      throw reply;
    }, error);
  });
}

test('a turn that fails is paid for what it took, and for nothing if it took nothing', async () => {
  // Sets the tokens before the turn fails: 0 leaves no record at all, 7 leaves one with 7.
  const paidFor = async (tokensIn: number) => {
    const { recorded } = await ask((session) => {
      session.stats = { ...session.stats, tokensIn };
      session.end('', { kind: 'network', message: '网络连接失败' });
    });
    return recorded.map((entry) => (entry as TokenUse).tokensIn);
  };
  assert.deepEqual([await paidFor(0), await paidFor(7)], [[], [7]]);
});

test('when the agent only knows that nothing came, the provider is asked why', async () => {
  // Answers whatever it is asked with a status and a message that could come from nowhere else.
  const provider = createServer((_, response) => response.writeHead(418).end('{"message":"Out to lunch"}'));
  // Port 0 lets the system choose a free one, which is read back for the address.
  await once(provider.listen(0, '127.0.0.1'), 'listening');
  const baseUrl = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  // `incomplete` with an empty final message is the one case in which the provider is asked.
  const play = (session: PlayedSession) => session.end('', { kind: 'incomplete', message: '没有内容' });
  const { reply } = await ask(play, { credential: { provider: 'lan', apiKey: 'key', baseUrl } });
  provider.close();
  assert.match(String(reply), /上游 418：Out to lunch$/);
});

// The brain belongs to `openai`. "OpenAI" counts as the same provider despite its capitals,
// `deepseek` must not inherit that address, and an address of its own is enough even with an empty
// key.
for (const [what, credential, address] of [
  ["the brain's own provider keeps its address", { provider: 'OpenAI', apiKey: 'k2' }, 'https://a.example'],
  ['another one gets its public address', { provider: 'deepseek', apiKey: 'k2' }, 'https://api.deepseek.com/v1'],
  ['an address that comes with the key counts', { provider: 'lan', apiKey: '', baseUrl: 'http://lan' }, 'http://lan'],
] as const) {
  test(`with a key for one call, ${what}`, async () => {
    const { created } = await ask((session) => session.end('ok'), { credential });
    assert.deepEqual([created.brain?.baseUrl, created.brain?.apiKey], [address, credential.apiKey]);
  });
}

test('a key without any address is refused', async () => {
  // Refused while the brain is worked out, before there is a session, so `never` isn't played and
  // can't hang the test.
  const { reply } = await ask(never, { credential: { provider: 'custom', apiKey: 'k2' } });
  assert.match(String(reply), /没有接口地址/);
});
