/*
 * Asks the conversation commands as a page would, through a registry, and looks at what comes
 * back, what is stored and what windows are told. Each test opens its own desk: real stores in a
 * fresh temporary folder, with a played orchestrator in place of the agents' turns. The desk notes
 * what reaches that orchestrator and lets a test make it fail. Sending answers before the turn is
 * over, so tests that look at its outcome first wait, either for the next round of the event loop
 * or for an event to windows.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { onRendererEvent } from '../../../base/broadcast.ts';
import { CodedError } from '../../../base/codedError.ts';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { SessionRegistry } from '../../../core/engines/sessionRegistry.ts';
import { brainsOfRoles } from '../../../core/models/settings/roleBrain.ts';
import { usualSettings } from '../../../core/settings/testing/usualSettings.ts';
import { Instructions } from '../context/instructions.ts';
import { ConversationStore } from '../conversationStore.ts';
import { conversationFilesPurger } from '../deletion/conversationFiles.ts';
import { RuntimeState } from '../settings/runtimeState.ts';
import type { TasksAtWork } from '../tasksAtWork.ts';
import { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import type { ConversationOrchestrator, SendOptions } from '../turns/orchestrator.ts';
import { RunningTurns } from '../turns/runningTurns.ts';
import { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import { StreamPushes } from '../turns/windows/streamPushes.ts';
import { Timeline } from '../turns/windows/timeline.ts';
import { ToolCallStream } from '../turns/windows/toolCallStream.ts';
import { UnreadBadge } from '../unreadBadge.ts';
import { type ConversationHandlersNeeds, registerConversationHandlers } from './register.ts';

type Answers = Readonly<Record<string, unknown>>;

/** The commands over real stores; `respond` stands for the turns. */
function newDesk({
  scope = new AccountScope(mkdtempSync(join(tmpdir(), 'commands-'))),
  signedIn = true,
  ...more
}: { scope?: AccountScope; signedIn?: boolean } & Partial<ConversationHandlersNeeds> = {}) {
  // The stores share one scope, and the played turns write into the same transcripts that the
  // commands read. Two desks with the same scope therefore behave like the application before and
  // after a restart.
  const log = silentLog;
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const turns = new RunningTurns();
  const toolCalls = new ToolCallStream();
  // What the commands caused, in the order in which it happened, and two switches, `fail` and
  // `records`, that a test may set after the desk is open.
  const desk = {
    scope,
    transcripts,
    sent: [] as string[],
    stopped: [] as string[],
    decisions: [] as unknown[],
    forgotten: [] as string[],
    fail: undefined as Error | undefined,
    /** Whether the text reaches the transcript before a failure. */
    records: true,
  };
  const orchestrator: ConversationOrchestrator = {
    async sendUserMessage(id: string, content: string, { requestId = '' }: SendOptions = {}) {
      // Noted before a possible failure, so this counts attempts, not successes.
      desk.sent.push(content);
      // The request's id is stored with the text; after a restart it is the only trace by which a
      // repeated message can be known.
      const line = { speakerId: 'user', speakerName: '我', content, kind: 'trigger', meta: { requestId } } as const;
      // Recording comes before failing, because a turn can break down with its message already in
      // the transcript. Both switches are read at each call, so a later change to the desk takes
      // effect.
      if (desk.records) transcripts.appendUtterance(id, line);
      if (desk.fail) throw desk.fail;
    },
    steer: async () => ({ accepted: true }),
    async stop(id) {
      desk.stopped.push(id);
      return { stoppedTurn: true, stoppedWorkflowRun: null };
    },
    isBusy: async () => false,
    isReady: () => true,
    ensureRolesInstalled: async () => {},
    // The request "gone" plays one that nobody waits for any more; any other is accepted.
    async respondPermission(_id, requestId, approved, detail) {
      desk.decisions.push([requestId, approved, detail?.decision]);
      return requestId !== 'gone';
    },
    sessionForRequests: () => undefined,
  };
  const { registry, ask } = openRegistry();
  // The needs that a test passes in come last and replace the usual ones, one by one. That is how
  // connectors, usage answers and tasks get into play.
  registerConversationHandlers(registry, {
    conversations,
    transcripts,
    orchestrator,
    turns,
    toolCalls,
    steering: { waitingLines: () => [], takeBack: async () => undefined },
    events: new ConversationEvents(),
    answers: {
      // These accept whatever they get; the tests here don't look at them.
      respondElicitation: async () => ({ ok: true }),
      respondClarify: async () => ({ ok: true }),
      controlSubagent: async () => ({ ok: true }),
    },
    sessionRegistry: new SessionRegistry(log),
    // No tasks unless a test brings some, so transcripts are then shown as they are stored.
    tasksAtWork: () => undefined,
    timeline: new Timeline({ conversations, transcripts, events: new ConversationEvents(), log }),
    instructions: new Instructions({ scope, homeDir: scope.deviceRoot(), settings: usualSettings, log }),
    pushes: new StreamPushes({ turns, toolCalls }),
    gate: new ApprovalGate(),
    runtimeState: new RuntimeState({
      scope,
      log,
      company: { decisionOn: () => ({ allowed: ['ask', 'plan', 'craft'] }) },
    }),
    // A folder that belongs to the scope, so nothing touches the working directory of the test
    // run.
    resolveConversationWorkingDirectory: async () => scope.privateRoot(),
    forgetInputFiles: async () => {},
    purgeConversationFiles: conversationFilesPurger({ scope, transcripts, log }),
    resolveBrainForRole: brainsOfRoles({
      appConfig: { brain: { profiles: { default: { provider: 'deepseek', model: 'deepseek-v4-pro' } } } },
      // Roles have no home of their own here; the model comes from the default profile above, and
      // the thinking levels on offer depend on it.
      agentHome: () => scope.privateRoot(),
    }),
    authState: { authenticated: signedIn, deviceId: 'user-1' },
    forget: [(id) => desk.forgotten.push(id)],
    log,
    ...more,
  });
  // Extends the desk itself instead of copying it. With a copy, setting `fail` or `records` later
  // wouldn't reach the orchestrator.
  return Object.assign(desk, { ask });
}

/** The warnings that windows get until a failed message has been reported. */
async function warningsAfter(work: () => Promise<unknown>): Promise<readonly Answers[]> {
  // The listener is in place before the work starts, or a quick failure could go by unheard.
  const warnings: Answers[] = [];
  const { promise, resolve } = Promise.withResolvers<void>();
  const end = onRendererEvent((channel, payload) => {
    if (channel === 'conversation:warning') warnings.push(payload as Answers);
    // The typing event serves as the sign that the report is complete; without one this would wait
    // for ever.
    if (channel === 'conversation:typing') resolve();
  });
  // If the request itself is rejected, the helper fails here: a failed turn has to arrive as a
  // warning, not as the answer to the request.
  await work();
  await promise;
  end();
  return warnings;
}

test('a chat is begun, named, read page by page, and deleted with all that it left', async () => {
  const { ask, transcripts, stopped, forgotten } = newDesk();
  const { id: conversationId, members } = await ask('CONVERSATION_CREATE', { members: ['writer'] });
  assert.deepEqual(members, ['writer']);
  // Sixty turns, u0 to u59. The first page holds the latest fifty, so ten user turns lie before
  // it.
  for (let number = 0; number < 60; number++) {
    transcripts.appendUtterance(conversationId, {
      id: `u${number}`,
      speakerId: 'user',
      speakerName: '我',
      content: 'x',
      kind: 'trigger',
    });
  }
  const opened = await ask('CONVERSATION_OPEN', { conversationId });
  assert.deepEqual([opened.hasMore, opened.userTurnsBefore, opened.busy], [true, 10, false]);
  // Before u10 there are only u0 to u9: ten lines, and nothing earlier.
  const earlier = await ask('CONVERSATION_OPEN', { conversationId, page: { beforeId: 'u10' } });
  assert.deepEqual([earlier.utterances.length, earlier.hasMore], [10, false]);

  // The ends are trimmed and the line break inside becomes a space, so a title stays on one line.
  // A title of nothing but a line break has no text left and is refused.
  const renamed = await ask('CONVERSATION_RENAME', { conversationId, title: ' 周报\n初稿 ' });
  assert.equal(renamed.title, '周报 初稿');
  await assert.rejects(ask('CONVERSATION_RENAME', { conversationId, title: '\n' }), { code: 'INVALID_TITLE' });

  await ask('CONVERSATION_DELETE', { conversationId });
  // The running turn is stopped and the listeners in `forget` are told, each once and with the
  // same id.
  assert.deepEqual([stopped, forgotten], [[conversationId], [conversationId]]);
  assert.equal(existsSync(transcripts.transcriptFilePath(conversationId)), false);
  await assert.rejects(ask('CONVERSATION_OPEN', { conversationId }), { code: 'CONVERSATION_NOT_FOUND' });
});

test('in a task’s chat people read the real data that a run’s models did not get', async () => {
  // Plays the lookup that puts a real number in place of its placeholder.
  const withRealData = async (lines: readonly Utterance[]) =>
    lines.map((line) => ({ ...line, content: line.content.replace('[PHONE-1a]', '13800000001') }));
  const runs: Partial<TasksAtWork> = { withRealData };
  const { ask, transcripts } = newDesk({ tasksAtWork: () => runs as TasksAtWork });
  const { id: conversationId } = await ask('CONVERSATION_CREATE', {});
  const line = { speakerId: 'writer', speakerName: 'Writer', kind: 'node', runId: 'run' } as const;
  // The transcript keeps the placeholder; the number is only put in when a page opens the chat.
  transcripts.appendUtterance(conversationId, { ...line, content: 'Call [PHONE-1a]' });
  const { utterances } = await ask('CONVERSATION_OPEN', { conversationId });
  assert.equal(utterances[0]?.content, 'Call 13800000001');
});

test('the same message is sent once, also after a restart', async () => {
  const desk = newDesk();
  const { id } = await desk.ask('CONVERSATION_CREATE', {});
  // The text is the same throughout; only the request's id tells a repetition from a second
  // message with equal words.
  const message = { id, content: '你好', requestId: 'r1' };
  // Sent at once, so the second r1 arrives before the first has been dealt with. With r2 that
  // makes two messages, and the later r1 adds none.
  await Promise.all([
    desk.ask('CONVERSATION_SEND_MESSAGE', message),
    desk.ask('CONVERSATION_SEND_MESSAGE', message),
    desk.ask('CONVERSATION_SEND_MESSAGE', { ...message, requestId: 'r2' }),
  ]);
  await desk.ask('CONVERSATION_SEND_MESSAGE', message);
  // Turns run on after the answer; this gives them a chance to start before they are counted.
  await new Promise(setImmediate);
  assert.equal(desk.sent.length, 2);

  // A new desk remembers nothing by itself. That r1 was sent before can only come from what the
  // first one stored in the shared scope.
  const { ask, sent } = newDesk({ scope: desk.scope });
  await ask('CONVERSATION_SEND_MESSAGE', message);
  await new Promise(setImmediate);
  assert.deepEqual(sent, []);
});

for (const records of [true, false]) {
  test(`a message that fails ${records ? 'after' : 'before'} it was recorded is reported, its text kept once`, async () => {
    const desk = newDesk();
    const { id } = await desk.ask('CONVERSATION_CREATE', {});
    Object.assign(desk, { records, fail: new Error('没有可用的模型') });
    const warnings = await warningsAfter(() => desk.ask('CONVERSATION_SEND_MESSAGE', { id, content: '你好' }));
    const message = '没有可用的模型';
    const warning = { conversationId: id, speakerName: '系统', code: 'SEND_FAILED', message };
    // A text that is already in the transcript must not come back as unsent too, or the user would
    // have it twice. The comparison is strict, so in that case the field has to be missing, not
    // just empty.
    assert.deepEqual(warnings, [records ? warning : { ...warning, unsentText: '你好' }]);
    const lines = desk.transcripts.getTranscript(id).map(({ content }) => content);
    // The failure becomes a line of the chat either way, after the message if that was recorded.
    assert.deepEqual(lines, records ? ['你好', message] : [message]);
  });
}

test('a message to a conversation that is gone comes back to its writer', async () => {
  const desk = newDesk();
  Object.assign(desk, { records: false, fail: new Error('对话不存在') });
  // No such chat was created, yet the request is answered normally and the text comes back with
  // the warning.
  const [warning] = await warningsAfter(() => desk.ask('CONVERSATION_SEND_MESSAGE', { id: 'gone', content: '你好' }));
  assert.equal(warning?.unsentText, '你好');
});

// The codes differ although nothing is sent in any of these cases: a page can ask for a sign-in at
// the first, while the others are mistakes in the message.
for (const [what, signedIn, payload, code] of [
  ['when signed out', false, { id: 'a', content: 'x' }, 'AUTH_REQUIRED'],
  ['without words', true, { id: 'a', content: ' \n' }, 'INVALID_PAYLOAD'],
  ['with a review of nothing', true, { id: 'a', content: 'x', review: { target: {} } }, 'INVALID_PAYLOAD'],
] as const) {
  test(`nothing is sent ${what}`, async () => {
    const { ask, sent } = newDesk({ signedIn });
    await assert.rejects(ask('CONVERSATION_SEND_MESSAGE', payload), { code });
    assert.deepEqual(sent, []);
  });
}

test('connectors are chosen for the whole chat, before the message goes out', async () => {
  const desk = newDesk({
    validateConversationConnectorIds: async (ids) => {
      if (!Array.isArray(ids)) throw new CodedError('INVALID_CONNECTORS', 'no list');
      return ids;
    },
  });
  const { id } = await desk.ask('CONVERSATION_CREATE');
  const message = { id, content: '你好' };
  // A bare string is no list, so the validation refuses it and the message stays unsent.
  await assert.rejects(desk.ask('CONVERSATION_SEND_MESSAGE', { ...message, connectorIds: 'crm' }));
  assert.deepEqual(desk.sent, []);
  await desk.ask('CONVERSATION_SEND_MESSAGE', { ...message, connectorIds: ['crm'] });
  // This one names no connectors and so leaves the chat's choice as it was: crm is still there
  // afterwards.
  await desk.ask('CONVERSATION_SEND_MESSAGE', message);
  assert.deepEqual((await desk.ask('CONVERSATION_LIST'))[0]?.connectorIds, ['crm']);
});

test('only a plain question about the application is answered without an employee', async () => {
  const desk = newDesk({ answerUsageQuestion: async () => ({ entryId: 'switch-mode' }) });
  const { id } = await desk.ask('CONVERSATION_CREATE');
  const question = { id, content: '怎么切换模式？', usageAnswer: true };
  // Answered with the id of the help entry, and no turn is started for it.
  assert.equal((await desk.ask('CONVERSATION_SEND_MESSAGE', question)).usageAnswer, 'switch-mode');
  // The flag must be exactly true, so 1 doesn't count. Added model context or a review, even an
  // empty one, also makes it a matter for the employee.
  for (const more of [{ usageAnswer: 1 }, { modelContext: 'x' }, { review: {} }]) {
    assert.deepEqual(await desk.ask('CONVERSATION_SEND_MESSAGE', { ...question, ...more }), { ok: true });
  }
  await new Promise(setImmediate);
  // Three, not four: the first question never reached the orchestrator. None has a request id, so
  // their equal words don't make them repetitions.
  assert.equal(desk.sent.length, 3);
});

// Each row has the page's verdict, what the orchestrator gets, and the answer. Outside the gate a
// lasting permission shrinks to a single one and is marked as degraded. Silence counts as a
// refusal, and a verdict that contradicts itself goes nowhere.
for (const [verdict, passedOn, answer] of [
  [{ decision: 'allow_always' }, [true, 'allow_once'], { ok: true, decision: 'allow_once', degraded: true }],
  [{ approved: true }, [true, 'allow_once'], { ok: true, decision: 'allow_once' }],
  [{}, [false, 'deny_continue'], { ok: true, decision: 'deny_continue' }],
  [{ approved: true, decision: 'deny_continue' }, undefined, { ok: false }],
  [{ requestId: 'gone', approved: true }, [true, 'allow_once'], { ok: false }],
  [{ requestId: '' }, undefined, { ok: false }],
] as const) {
  test(`without the gate, the verdict ${JSON.stringify(verdict)} is passed on as ${passedOn?.[1]}`, async () => {
    const { ask, decisions } = newDesk();
    const payload = { id: 'chat', requestId: 'request', ...verdict };
    // The message is wording for people and is left out of the comparison.
    const { message, ...answered } = await ask('CONVERSATION_PERMISSION_RESPOND', payload);
    assert.deepEqual(answered, answer);
    // A request that is gone is still passed on and only then answered with a failure; one without
    // an id isn't passed on at all.
    assert.deepEqual(decisions, passedOn ? [[payload.requestId, ...passedOn]] : []);
  });
}

test('a conversation is stopped by its id', async () => {
  const { ask, stopped } = newDesk();
  assert.deepEqual(await ask('CONTROL_CANCEL', { kind: 'conversation', conversationId: 'a' }), { ok: true });
  // A missing id or a missing payload gives an answer with a code, not a rejection, and stops
  // nothing.
  assert.equal((await ask('CONTROL_CANCEL', { kind: 'conversation' })).code, 'INVALID_REQUEST');
  assert.equal((await ask('CONTROL_CANCEL')).code, 'INVALID_REQUEST');
  assert.deepEqual(stopped, ['a']);
});

test('the user chooses how much an employee may do, within what the company allows', async () => {
  const { ask } = newDesk();
  const { id: conversationId } = await ask('CONVERSATION_CREATE');
  // Without a choice the chat already has a mode, craft, which is among the three that the company
  // allows on this desk.
  assert.equal((await ask('CONVERSATION_MODE_GET', { conversationId })).mode, 'craft');
  await ask('CONVERSATION_MODE_SET', { conversationId, mode: 'plan' });
  const { mode, source } = await ask('CONVERSATION_MODE_GET', { conversationId });
  assert.deepEqual([mode, source], ['plan', 'user']);
  const choice = (id: string, wanted: string) => ask('CONVERSATION_MODE_SET', { conversationId: id, mode: wanted });
  // Expert isn't among ask, plan and craft. The next line uses an allowed mode, so there only the
  // missing chat can be the reason.
  await assert.rejects(choice(conversationId, 'expert'), { code: 'MODE_NOT_ALLOWED' });
  await assert.rejects(choice('conv-gone', 'ask'), { code: 'CONVERSATION_NOT_FOUND' });
});

test('the user chooses how hard an employee thinks, as far as its model can', async () => {
  const { ask } = newDesk();
  const { id: conversationId } = await ask('CONVERSATION_CREATE');
  const before = await ask('CONVERSATION_THINKING_GET', { conversationId });
  // More than one level has to be on offer, or there would be nothing to choose from.
  assert.deepEqual([before.source, before.supported.length > 1], ['task-default', true]);
  const { effective, source } = await ask('CONVERSATION_THINKING_SET', { conversationId, level: 'off' });
  assert.deepEqual([effective, source], ['off', 'user']);
  // A level that can't be had is refused, not quietly replaced by a near one.
  const wrong = ask('CONVERSATION_THINKING_SET', { conversationId, level: 'max' });
  await assert.rejects(wrong, { code: 'INVALID_THINKING_LEVEL' });
});
