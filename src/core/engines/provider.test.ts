/*
 * Runs session providers against a real agent process and a scripted model server, to pin down
 * when a conversation keeps its agent and when it gets a new one. `startWorld` wires up the
 * engine, the registry and the provider, and each test that needs them builds its own world and
 * releases it through `await using`. Within a world, `chat` asks the provider for a session and
 * `sendMessage` runs a turn on it; the tests then compare session identity and state.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { layOutAgent } from '../../../agent/layout.ts';
import { type Answer, startModelServer } from '../../../agent/testing/modelServer.ts';
import { silentLog } from '../../base/log/log.ts';
import { resolveQuorvaneLauncherPath } from './launch/installed.ts';
import { QuorvaneAgentEngine } from './own/ownEngine.ts';
import { resolveSessionProvider } from './provider.ts';
import { EngineRegistry } from './registry.ts';
import type { TurnAssembly } from './turnAssembly.ts';

/** The real agent, talking with a model that answers from a script. */
async function startWorld(answers: readonly Answer[]) {
  const resourcesDir = mkdtempSync(join(tmpdir(), 'engines-'));
  layOutAgent(join(resourcesDir, 'vendor', 'quorvane-agent'));
  const model = await startModelServer(answers);
  const engine = new QuorvaneAgentEngine({ log: silentLog });
  const installation = { isPackagedApp: false, resourcesDir, userDataDir: resourcesDir, shellVersion: '1' };
  await engine.initialize({
    executablePath: resolveQuorvaneLauncherPath(installation),
    quorvaneHome: join(resourcesDir, 'home'),
  });
  const engineRegistry = new EngineRegistry();
  engineRegistry.register(engine);
  engineRegistry.setActive(engine.engineId);

  const turns: TurnAssembly[] = [];
  // The provider's callbacks close over this object, and `Object.assign` below returns the same
  // one. A test that sets `day` therefore changes the text that the next call of `buildLayer2Tail`
  // gives.
  const world = { engine, model, turns, day: 'Monday' };
  const provider = resolveSessionProvider({
    engineRegistry,
    turnContext: {
      buildTurnFields: (assembly) => {
        turns.push(assembly);
        return { approvalPolicy: { mode: 'full_auto' } };
      },
      buildLayer2Tail: () => `Today is ${world.day}.`,
      isWorktreeEnabled: () => false,
    },
    agentVariables: { agentEnvDefaults: () => ({}), sessionDynamicEnv: () => ({}) },
    powerGuard: { acquirePowerGuard: () => () => {} },
    log: silentLog,
  });
  assert.ok(provider);
  const brain = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: 'k' };
  return Object.assign(world, {
    provider,
    chat: (more = {}) => provider.create({ sessionId: 's', conversationId: 'c', brain, ...more }),
    async [Symbol.asyncDispose]() {
      // The agent is shut down before the model server that it talks to.
      await engine.shutdown();
      await model[Symbol.asyncDispose]();
    },
  });
}

test('a conversation keeps its agent until something changes that was settled at its start', async () => {
  await using world = await startWorld(['one', 'two', 'three']);
  const first = world.chat();
  await first.sendMessage('1');

  // Extra writable roots travel with each turn, so the same session is handed back and the new
  // folder shows up in the next turn's assembly.
  const second = world.chat({ extraWritableRoots: ['/data'] });
  assert.equal(second, first);
  await second.sendMessage('2');
  assert.deepEqual(world.turns.at(-1)?.extraWritableRoots, ['/data']);

  // The tail text is settled when the agent starts, so another day means another session, and the
  // old one is closed.
  world.day = 'Tuesday';
  const third = world.chat();
  assert.notEqual(third, first);
  assert.equal(first.getState(), 'closed');
  await third.sendMessage('3');
  assert.equal(world.model.requests.length, 3);
});

test('a second session of a conversation leaves the running turn alone', async () => {
  await using world = await startWorld(['a long reply']);
  const first = world.chat();
  // Not awaited, so that the turn is still running when the second session is asked for. Awaiting
  // it afterwards shows that the refusal did it no harm.
  const turn = first.sendMessage('1');
  assert.throws(() => world.chat(), { code: 'TURN_RUNNING' });
  await turn;
});

test('changed settings end idle agents at once and busy ones after their turn', async () => {
  await using world = await startWorld(['idle', 'before', 'a long reply', 'after']);
  const { engine, provider } = world;
  const idle = world.chat({ sessionId: 'idle' });
  await idle.sendMessage('1');
  await world.chat({ sessionId: 'waiting' }).sendMessage('1');
  // Asking for the session again without sending marks it as about to be used. That spares it when
  // the settings change, whereas "idle" has finished its turn and is closed at once.
  const waiting = world.chat({ sessionId: 'waiting' });
  const unsent = world.chat({ sessionId: 'new' });

  await engine.onConfigUpdate({ workerApiKeys: { openai: 'new' } });
  assert.equal(idle.getState(), 'closed');
  assert.equal(provider.get('idle'), undefined);

  let reply = '';
  // The listener has to be in place before the message is sent, or the reply could be missed.
  waiting.on('complete', ({ finalMessage }) => {
    reply = finalMessage;
  });
  await waiting.sendMessage('2');
  assert.equal(reply, 'a long reply');
  assert.notEqual(world.chat({ sessionId: 'waiting' }), waiting);
  assert.equal(waiting.getState(), 'closed');

  await unsent.sendMessage('3');
  // Nobody asks for this session again, so it must close by itself after its turn. One pass of the
  // event loop gives that the time to happen.
  await new Promise(setImmediate);
  assert.equal(unsent.getState(), 'closed');
});

test('a key that was taken away reaches no agent any more', async () => {
  const engine = new QuorvaneAgentEngine({ log: silentLog });
  await engine.onConfigUpdate({ brain: { provider: 'deepseek', apiKey: 'b' }, workerApiKeys: { openai: 'a' } });
  // The second update leaves out only the brain's key. The new settings must replace the old ones
  // rather than be merged into them, or the DeepSeek key would live on in the helper's
  // environment.
  await engine.onConfigUpdate({ brain: { provider: 'deepseek' }, workerApiKeys: { openai: 'a' } });
  const { env } = engine.helperStart({ provider: 'openai', model: 'm' });
  assert.deepEqual([env.OPENAI_API_KEY, env.DEEPSEEK_API_KEY], ['a', undefined]);
});

test('of many conversations only the latest keep an agent that waits', async () => {
  await using world = await startWorld([]);
  const chats = Array.from({ length: 12 }, (_, index) =>
    world.chat({ sessionId: `s${index}`, workingDirectory: '/gone' }),
  );
  // The missing folder makes each turn fail before a model is needed, hence the empty script.
  // Going one by one fixes the order of use: of twelve sessions the two oldest are closed and ten
  // stay.
  for (const chat of chats) await assert.rejects(chat.sendMessage('1'), { code: 'WORK_FOLDER_MISSING' });
  assert.deepEqual(
    chats.filter((chat) => chat.getState() === 'closed'),
    chats.slice(0, 2),
  );
});
