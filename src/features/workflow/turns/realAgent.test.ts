/*
 * Runs workflow steps through a real agent process, while a local model server plays the scripted
 * answers in order. The provider keeps sessions by id, so a later step can get an open one back or
 * resume a closed one. What the agent remembers is read from the requests that the model received:
 * `requests[n]` belongs to the answer at the same place in the script.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Answer, startModelServer } from '../../../../agent/testing/modelServer.ts';
import { until } from '../../../../tests/until.ts';
import { QuorvaneAgentSession } from '../../../core/engines/child/childSession.ts';
import { programOf } from '../../../core/engines/child/testing/fakeAgent.ts';
import type { SessionProvider } from '../../../core/engines/provider.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import { isStopped } from '../stopped.ts';
import { interjectWorkflowRun } from './runningTurns.ts';
import { openStepWith } from './testing/openStep.ts';

const skip = process.platform === 'win32';

/** Steps of a run with the real agent, whose model says these things. */
async function openRun(...answers: readonly Answer[]) {
  const model = await startModelServer(answers);
  const program = programOf({
    exe: process.execPath,
    argsPrefix: [join(import.meta.dirname, '../../../../agent/start.mjs')],
  });
  const sessions = new Map<string, EngineSession>();
  const provider: SessionProvider = {
    engineId: 'quorvane-agent',
    create(options) {
      const known = sessions.get(options.sessionId ?? '');
      // An open session is handed back as it is. A closed one is replaced by a new session, made
      // from options that still carry the id to resume.
      if (known && known.getState() !== 'closed') return known;
      const turnOptions = () => ({ approvalPolicy: { mode: 'full_auto' } }) as const;
      // Stands after the spread so that these values win and the model calls go to the local
      // server.
      const brain = { ...options.brain, provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' };
      const session = new QuorvaneAgentSession({ ...options, brain, turnOptions }, program);
      sessions.set(session.sessionId, session);
      return session;
    },
    get: (sessionId) => sessions.get(sessionId),
    close: (sessionId) => sessions.get(sessionId)?.close(),
    cancel: (sessionId) => sessions.get(sessionId)?.cancel(),
  };
  return {
    ...openStepWith(provider),
    model,
    sessions,
    async [Symbol.asyncDispose]() {
      // Sessions end before the server does, since their processes may still be calling it.
      await Promise.all([...sessions.values()].map((session) => session.closeAndWait()));
      await model[Symbol.asyncDispose]();
    },
  };
}

test('an employee asks for leave, hears what a person adds, and goes on in the next step', { skip }, async () => {
  await using run = await openRun(
    { say: 'First I tidy up.', call: 'terminal', input: { command: 'rm -rf old-reports' } },
    'The report, in blue.',
    'The summary of the report.',
  );
  // Not awaited yet: the turn can't end before the approval below is answered.
  const turn = run.run({ keepsSession: true });
  const card = await until(() => run.gate.listPendingApprovals()[0]);
  const engine = {
    getRun: () => ({ status: 'running' }) as never,
    interjectScaleOut: async () => ({ steered: 0, rerun: 0 }),
    noteInterjection: () => true,
  };
  // Comes before the approval, while the tool call still holds the turn. The words are thus in
  // place when the agent next asks the model, which is `requests[1]`.
  assert.deepEqual(await interjectWorkflowRun(engine, 'run', 'In blue, please'), { ok: true, mode: 'steer' });
  await run.gate.respondApproval({ id: card.id, decision: 'allow_once' });
  const { carried, text, toolCalls } = await turn;
  assert.equal(text, 'The report, in blue.');
  assert.deepEqual(
    toolCalls.map(({ status, toolName }) => [toolName, status]),
    [['terminal', 'completed']],
  );
  assert.match(JSON.stringify(run.model.requests[1]), /In blue, please/);

  const next = await run.run({ carried, inputText: 'Sum it up', tag: { nodeId: 'summary' } });
  assert.equal(next.text, 'The summary of the report.');
  assert.match(JSON.stringify(run.model.requests[2]), /rm -rf old-reports.*Sum it up/s);
  assert.equal(run.sessions.size, 1);
});

test('a step that was stopped goes on where it was', { skip }, async () => {
  await using run = await openRun(
    { say: 'Chapter one is written.', call: 'list_directory', input: { path: '.' } },
    { hangAfter: 'Chapter two' },
    'All chapters.',
  );
  // The model hangs after 'Chapter two', so the stop falls in the middle of an answer.
  const turn = run.run({ onProgress: ({ text }) => text?.includes('two') && run.stop.abort() });
  await assert.rejects(turn, isStopped);
  const [session] = run.sessions.values();
  // Until the old session is closed, `create` would hand it back instead of starting a new one.
  await until(() => session?.getState() === 'closed');
  // Needs a fresh signal, because that of the run is already aborted.
  const { text } = await run.run({
    resume: { sessionId: session?.sessionId ?? '' },
    tag: { signal: new AbortController().signal },
  });
  assert.equal(text, 'All chapters.');
  assert.match(JSON.stringify(run.model.requests[2]), /Chapter one is written/);
});
