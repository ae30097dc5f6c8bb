/*
 * Runs whole turns through the orchestrator against a scripted agent, and compares the transcript,
 * the conversation's status and what the agent was sent. The functions given to openChat are the
 * scripts, one for each message that reaches the agent, in that order; a script that never ends
 * its reply leaves the turn open until something stops it. Tests that act in the middle of a turn
 * poll with setImmediate until the turn has come far enough. Hooks are put in with
 * chat.hooks.install, which returns the function that takes them out again.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { onRendererEvent } from '../../../base/broadcast.ts';
import { CodedError } from '../../../base/codedError.ts';
import { record } from '../../../base/loose.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import { brainsOfRoles } from '../../../core/models/settings/roleBrain.ts';
import { shutUntilKeysArrive } from '../../../core/models/settings/startupKey.ts';
import { greeting } from '../defaultChat.ts';
import { noReplyLine } from './reply/cutOffLine.ts';
import { reportSendFailure } from './sendFailure.ts';
import { openChat, openChatWith } from './testing/chat.ts';

test('a message is answered, with all that the agent did for it', async () => {
  const chat = await openChat((agent) => {
    agent.say('Let me look. ');
    agent.use('a', 'read_file', { path: 'a.txt' });
    agent.emit('toolResult', { toolUseId: 'a', output: 'x', isError: false });
    agent.emit('runtimeEvent', { kind: 'reasoning', text: 'Hmm' });
    agent.say('It says x.');
    agent.end('It says x.');
  });
  const heard: string[] = [];
  const end = onRendererEvent((channel, payload) => {
    heard.push(String(record(payload).kind ?? channel));
  });
  await chat.send('What does it say?');
  end();
  // The words before the tool call aren't in the content of the line, which holds what came after
  // it. The call and the reasoning are kept beside it, in toolCalls and meta.
  assert.deepEqual(chat.lines(), ['user: What does it say?', 'general_assistant: It says x.']);
  const { toolCalls, meta } = chat.lastLine() ?? {};
  assert.deepEqual([toolCalls?.length, meta?.reasoning?.text, Array.isArray(meta?.segments)], [1, 'Hmm', true]);
  assert.equal(await chat.status(), 'cooling');
  assert.deepEqual([heard.includes('turn-started'), heard.at(-1)], [true, 'turn-finished']);
});

test('of two quick messages the second joins the turn or follows it, and neither is lost', async () => {
  const chat = await openChat(
    (agent) => setTimeout(() => agent.end('One.'), 20),
    (agent) => agent.end('Two.'),
  );
  await Promise.all([chat.send('first'), chat.send('second')]);
  // A message that finds the conversation busy is handed to steer, and its send settles once it is
  // accepted, possibly before its own turn has run. Hence the wait for two sent messages and an
  // idle conversation.
  while (chat.agent.sent.length < 2 || chat.turns.isBusy(chat.id)) await new Promise(setImmediate);
  assert.deepEqual(chat.lines(), ['user: first', 'general_assistant: One.', 'user: second', 'general_assistant: Two.']);
  assert.deepEqual(chat.agent.sent, ['first', 'second']);
});

test('what was written during a turn goes out before what is written after it', async () => {
  const chat = await openChat(
    (agent) => setTimeout(() => agent.end('One.'), 20),
    (agent) => agent.end('Two.'),
    (agent) => agent.end('Three.'),
  );
  const first = chat.send('first');
  await chat.send('second');
  await first;
  // After the first turn the conversation is free for a moment while "second" may still be queued.
  // sendUserMessage therefore looks at hasQueuedSteers as well as isBusy; with isBusy alone
  // "third" could claim the conversation first.
  await new Promise(setImmediate);
  await chat.send('third');
  assert.deepEqual(chat.agent.sent, ['first', 'second', 'third']);
});

test('a turn that breaks keeps what had arrived, and says why it broke', async () => {
  const chat = await openChat((agent) => {
    agent.say('Half a sen');
    agent.fail('PROCESS_EXIT', '运行时退出');
  });
  // A turn that breaks doesn't make send reject: the failure is kept in the meta of the reply,
  // next to the words that had arrived.
  await chat.send('Hello');
  const { content, meta } = chat.lastLine() ?? {};
  assert.deepEqual([content, record(meta?.failure).message], ['Half a sen', '运行时退出']);
  assert.equal(await chat.status(), 'wait_user');
});

test('each request that an agent answers is paid once, also one that the channel refused in the end', async () => {
  const paid: number[] = [];
  const tokenTracker = { record: ({ tokensIn }: TokenUse) => paid.push(tokensIn) };
  const took = (tokensIn: number) => ({ stats: { tokensIn, tokensOut: 1, durationMs: 1, toolsUsed: [] } });
  const refused = '大模型服务返回了无法自动恢复的错误：thinking.budget_tokens must be less than max_tokens';
  // The refusal comes as an ordinary end whose text is the service's error. It brings stats all
  // the same, so its 100 tokens are recorded beside the 7 of the good answer.
  const chat = await openChatWith(
    { tokenTracker },
    (agent) => agent.end(refused, took(100)),
    (agent) => agent.end('Hi', took(7)),
    (agent) => agent.fail('PROCESS_EXIT'),
  );
  await chat.send('Hello');
  await chat.send('And now?');
  assert.deepEqual(paid, [100, 7]);
});

test("a message that can't go out is kept, and reaches the agent with the next one", async () => {
  const chat = await openChat((agent) => agent.end('Hello!'));
  const open = chat.hooks.install({
    start: async () => ({ blocked: true, reason: 'closed on Sundays' }),
    promptSubmit: async () => undefined,
    turnEnd: async () => undefined,
    notify: async () => {},
  });
  // A block by the start hook makes send reject, unlike one by promptSubmit, which ends as a line
  // in the transcript. The user's line is written before the hook is asked, so it stays.
  await assert.rejects(chat.send('Hello'), { code: 'SESSION_HOOK_BLOCKED' });
  assert.deepEqual(chat.lines(), ['user: Hello']);
  assert.deepEqual([await chat.status(), chat.turns.isBusy(chat.id)], ['wait_user', false]);
  const unsent = { conversationId: chat.id, content: 'Hello', sentAt: 0 };
  // Does what sendByItself does with a rejected message. The report adds to the conversation after
  // the unsent line, and that line must still count as one the agent hasn't got.
  await reportSendFailure(chat, unsent, new Error('closed on Sundays'));
  open();
  await chat.send('Now?');
  assert.match(chat.agent.sent[0] ?? '', /Hello[\s\S]*Now\?$/);
});

test('a reply without a word or deed counts as failed', async () => {
  const chat = await openChat((agent) => agent.end());
  await chat.send('Hello');
  const { content, meta } = chat.lastLine() ?? {};
  // Without any words to keep, the message of the failure itself becomes the content of the line.
  assert.equal(content, record(meta?.failure).message);
  assert.equal(await chat.status(), 'wait_user');
});

test('a stopped turn stands once, as far as it had come', async () => {
  const chat = await openChat((agent) => agent.say('Half'));
  const sent = chat.send('Hello');
  // Stopping before any text has come would leave no half reply to keep, so the test waits for the
  // first words.
  while (!chat.turns.of(chat.id)?.state.text) await new Promise(setImmediate);
  assert.deepEqual(await chat.orchestrator.stop(chat.id), { stoppedTurn: true, stoppedWorkflowRun: null });
  await sent;
  assert.deepEqual(chat.lines(), ['user: Hello', 'general_assistant: Half']);
  assert.equal(chat.lastLine()?.meta?.stopped, true);
  assert.deepEqual([await chat.status(), chat.turns.isBusy(chat.id)], ['cooling', false]);
});

test('what a stop kept from the agent reaches it with the next message, once', async () => {
  const chat = await openChat(
    (agent) => agent.say('Half'),
    (agent) => agent.end('Two.'),
    (agent) => agent.end('Three.'),
  );
  const sent = chat.send('Write it');
  while (!chat.turns.of(chat.id)?.state.text) await new Promise(setImmediate);
  // This goes to the running turn as an addition, and the stop comes before the agent has taken
  // it.
  await chat.send('The budget is 5000');
  await chat.orchestrator.stop(chat.id);
  await sent;
  await chat.send('Go on');
  await chat.send('Shorter');
  // unreadAdditions looks at the last user turn alone. For "Go on" that is the stopped turn, whose
  // last line names the budget message; for "Shorter" it is the answered one, which names nothing,
  // so 5000 isn't repeated.
  const [, second = '', third = ''] = chat.agent.sent;
  assert.match(second, /The budget is 5000[\s\S]*Go on$/);
  assert.doesNotMatch(third, /5000/);
});

test('a reply that is too long for its segments keeps all of its words', async () => {
  // A chapter has 9 + 5500 × 5 = 27,509 characters, so the nine make 247,581. The tool call after
  // each one splits the reply into segments, and the differing numbers keep the ids of the calls
  // apart.
  const chapters = Array.from({ length: 9 }, (_, chapter) => `Chapter ${chapter}${' word'.repeat(5500)}`);
  const chat = await openChat((agent) => {
    for (const chapter of chapters) {
      agent.say(chapter);
      agent.use(chapter, 'search');
    }
    agent.say('That was all.');
    agent.end('That was all.');
  });
  await chat.send('Tell me a story');
  // Here the content has to hold the words before the tool calls too, joined by blank lines,
  // whereas a short reply keeps only those after the last call there.
  assert.equal(chat.lastLine()?.content, [...chapters, 'That was all.'].join('\n\n'));
});

test('as long as the agent goes on by itself, windows know that somebody is at work', async () => {
  const chat = await openChat((agent) => {
    agent.end('One.');
    agent.emit('turnStarted', { turnId: 'own', kind: 'goal_continue' });
  });
  const heard: unknown[] = [];
  const end = onRendererEvent((channel, payload) => {
    const { kind, typing } = record(payload);
    // Typing states and the end of the turn go into one list, so that their order can be checked:
    // true after "turn-finished" means the windows were told that work goes on.
    if (channel === 'conversation:typing' || kind === 'turn-finished') heard.push(typing ?? kind);
  });
  await chat.send('Do it');
  assert.deepEqual([chat.turns.isBusy(chat.id), heard.slice(-2)], [true, ['turn-finished', true]]);
  await chat.orchestrator.stop(chat.id);
  end();
  assert.equal(heard.at(-1), false);
});

test('right after the start only a model without a key makes people wait for the account’s keys', async () => {
  const keys = Promise.withResolvers<void>();
  shutUntilKeysArrive(keys.promise);
  const profile = { provider: 'deepseek', model: 'deepseek-chat', baseUrl: 'https://api.deepseek.com', apiKey: 'sk-a' };
  const appConfig = { brain: { profiles: { default: profile } } };
  const resolveBrainForRole = brainsOfRoles({ appConfig, agentHome: tmpdir });
  // This model has a key of its own, so its message has to get through while the promise of the
  // keys is still pending.
  const own = await openChatWith({ resolveBrainForRole }, (agent) => agent.end('One.'));
  await own.send('Hello');
  assert.deepEqual(own.agent.sent, ['Hello']);

  const account = await openChat((agent) => agent.end('One.'));
  const sent = account.send('Hello');
  while (!account.turns.of(account.id)) await new Promise(setImmediate);
  // One more round of the event loop gives a message that doesn't wait the chance to go out;
  // without it the empty list would prove little.
  await new Promise(setImmediate);
  assert.deepEqual(account.agent.sent, []);
  keys.resolve();
  await sent;
  assert.deepEqual(account.agent.sent, ['Hello']);
});

for (const [what, need] of [
  ['the agent has forgotten what the user took back', 'settleMemory'],
  ['the key of a gateway is renewed', 'readyForTurn'],
] as const) {
  test(`no message goes out before ${what}`, async () => {
    // Stays undefined if the need is never called. A 0 thus shows both that it was called and that
    // nothing had gone out after its 20 ms.
    let sentBefore: number | undefined;
    const settle = async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      sentBefore = chat.agent.sent.length;
    };
    const chat = await openChatWith({ [need]: settle }, (agent) => agent.end('Done.'));
    await chat.send('Hello');
    assert.deepEqual([sentBefore, chat.agent.sent], [0, ['Hello']]);
  });
}

test("a reply that is under way when the account changes stays in that account's home", async () => {
  const chat = await openChat((agent) => agent.say('Secret'));
  // The reply has to be written while the old account is still active. setActiveAccountKey isn't
  // awaited, so this relies on saveRunningReplies having kept the replies by the time it returns.
  chat.scope.beforeAccountKeyChange(chat.saveRunningReplies);
  const sent = chat.send('Hello');
  while (!chat.turns.of(chat.id)?.state.text) await new Promise(setImmediate);
  chat.scope.setActiveAccountKey('other');
  await sent;
  assert.deepEqual(chat.lines(), []);
  chat.scope.setActiveAccountKey(undefined);
  assert.deepEqual(chat.lines(), ['user: Hello', 'general_assistant: Secret']);
});

test('once the user has signed out nothing that waited goes out, and the conversation rests', async () => {
  const chat = await openChat((agent) => agent.say('Half'));
  const sent = chat.send('Hello');
  while (!chat.turns.of(chat.id)?.state.text) await new Promise(setImmediate);
  await chat.send('And this');
  // Makes sure that something really waits. When the turn ends, runClaimed schedules a flush of
  // the queue, so a message left in it would start a new turn after the sign-out.
  assert.equal(chat.steering.hasQueuedSteers(chat.id), true);
  await chat.saveRunningReplies();
  await sent;
  assert.equal(chat.steering.hasQueuedSteers(chat.id), false);
  assert.deepEqual(chat.lines(), ['user: Hello', 'user: And this', 'general_assistant: Half']);
  assert.equal(await chat.status(), 'cooling');
});

test('an agent that has lost the conversation gets it again, once', async () => {
  // Five messages for three questions: the first is answered, the second refused and sent again
  // with the history, the third refused both plain and with the history. A second refusal isn't
  // followed by another try.
  const chat = await openChat(
    (agent) => agent.end('I am Ann.'),
    (agent) => agent.refuse('history_restore_required'),
    (agent) => agent.end('Ann.'),
    (agent) => agent.refuse('history_restore_required'),
    (agent) => agent.refuse('history_restore_required'),
  );
  await chat.send('Who are you?');
  await chat.send('Your name?');
  const [, plain, complete = ''] = chat.agent.sent;
  assert.equal(plain, 'Your name?');
  assert.match(complete, /Who are you\?[\s\S]*I am Ann\.[\s\S]*\nYour name\?$/);
  // The question already stands in the transcript when the history is put together, so it could
  // come twice: as part of the history and as the message itself.
  assert.equal(complete.match(/Your name/g)?.length, 1);
  await chat.send('Again?');
  assert.equal(chat.agent.sent.length, 5);
  assert.equal(await chat.status(), 'wait_user');
});

test('an agent without a history has lost nothing when there was only a greeting', async () => {
  const chat = await openChat(
    (agent) => {
      agent.emit('runtimeEvent', { kind: 'history-restore-empty' });
      agent.end('One.');
    },
    (agent) => agent.end('Two.'),
  );
  // Such an agent doesn't keep the conversation by itself, so the second message has to bring the
  // earlier lines along. The greeting alone is no history: "Hello" goes out bare and nobody is
  // warned.
  chat.agent.capabilities = [];
  chat.transcripts.appendUtterance(chat.id, greeting());
  const warnings: unknown[] = [];
  const end = onRendererEvent((channel, payload) => channel === 'conversation:warning' && warnings.push(payload));
  await chat.send('Hello');
  end();
  assert.deepEqual([chat.agent.sent, warnings], [['Hello'], []]);
  await chat.send('And now?');
  assert.match(chat.agent.sent[1] ?? '', /One\.[\s\S]*And now\?$/);
});

test('text of an attempt that the engine starts over disappears everywhere', async () => {
  const chat = await openChat((agent) => {
    agent.use('a', 'read_file');
    agent.emit('toolResult', { toolUseId: 'a', output: 'x', isError: false });
    agent.say('Void');
    const retry = { attempt: 1, maxAttempts: 3, waitSeconds: 0, reasonKind: 'invalid_tool_args' };
    agent.emit('runtimeEvent', { kind: 'retry-status', ...retry });
    agent.say('Good');
    // Ends without a text of its own, so the content comes from the words collected on the way,
    // from which the retry must have removed "Void".
    agent.end();
  });
  await chat.send('Hello');
  const { content, meta } = chat.lastLine() ?? {};
  assert.equal(content, 'Good');
  assert.equal(JSON.stringify(meta).includes('Void'), false);
});

test('a hook that blocks a message keeps it from the agent, also when the agent needs the history', async () => {
  const chat = await openChat(
    (agent) => agent.end('One.'),
    (agent) => agent.end('Two.'),
  );
  // Makes the orchestrator send the history along, which is the way a blocked message could still
  // reach the agent with a later one.
  chat.agent.capabilities = [];
  await chat.send('Hello');
  const open = chat.hooks.install({
    start: async () => undefined,
    promptSubmit: async () => ({ blocked: true, reason: 'no secrets' }),
    turnEnd: async () => undefined,
    notify: async () => {},
  });
  await chat.send('The password is …');
  assert.deepEqual(chat.agent.sent, ['Hello']);
  assert.match(chat.lastLine()?.content ?? '', /no secrets/);
  open();
  await chat.send('And now?');
  assert.match(chat.agent.sent[1] ?? '', /One\.[\s\S]*And now\?$/);
  assert.doesNotMatch(chat.agent.sent[1] ?? '', /password/);
});

test('a hook that blocks messages also judges one that a stop kept back until the next', async () => {
  const chat = await openChat((agent) => agent.end('One.'));
  chat.transcripts.appendUtterance(chat.id, {
    ...{ speakerId: 'user', speakerName: 'Ann', content: 'The password is …', kind: 'trigger' },
  });
  // Marks the turn before it as stopped with its message undelivered, so that message would go out
  // together with the next.
  chat.transcripts.appendUtterance(chat.id, noReplyLine('writer', 'stop', { undelivered: true }));
  chat.hooks.install({
    start: async () => undefined,
    promptSubmit: async ({ prompt }) => ({ blocked: prompt.includes('password'), reason: 'no secrets' }),
    turnEnd: async () => undefined,
    notify: async () => {},
  });
  // The question itself is harmless, so it is blocked only if the hook also gets the held-back
  // message. The second round matters because a blocked turn now lies in between: heldBackMessages
  // leaves such turns out before it looks back, or the search would end there.
  for (const question of ['And now?', 'And now?']) await chat.send(question);
  assert.deepEqual(chat.agent.sent, []);
});

test('a hook hears the end of every turn and may ask for one more, but not after that or a failure', async () => {
  const chat = await openChat(
    (agent) => agent.end('Done.'),
    (agent) => agent.end('Checked.'),
    (agent) => agent.fail('PROCESS_EXIT'),
  );
  const heard: boolean[] = [];
  // The turn that a hook asks for isn't part of the send before it, so the test counts the ends
  // that were heard and waits until the conversation is idle.
  const hasHeard = async (turns: number) => {
    while (heard.length < turns || chat.turns.isBusy(chat.id)) await new Promise(setImmediate);
  };
  chat.hooks.install({
    start: async () => undefined,
    promptSubmit: async () => undefined,
    turnEnd: async ({ completed }) => {
      heard.push(completed);
      return { continueWith: 'Check it' };
    },
    notify: async () => {},
  });
  await chat.send('Do it');
  await hasHeard(2);
  await chat.send('Do more');
  await hasHeard(3);
  assert.deepEqual(heard, [true, true, false]);
  // The hook asks for more at every end, yet "Check it" goes out once: not after the turn it had
  // asked for itself, and not after the failed "Do more".
  assert.deepEqual(chat.agent.sent, ['Do it', 'Check it', 'Do more']);
});

test('the output of commands goes to the agent once, with the first message that reaches it, and a lot is cut', async () => {
  // The refused first message doesn't use up the output; it comes with the second, and the third
  // goes out bare.
  const chat = await openChat(
    (agent) => agent.refuse('NO_ENGINE'),
    (agent) => agent.end('One.'),
    (agent) => agent.end('Two.'),
  );
  for (const output of ['the start', ...Array(3).fill('x'.repeat(8000)), 'the end']) {
    await chat.timeline.writeTimelineEntry(chat.id, 'user-command', '!ls', {
      data: { command: 'ls', exitCode: 0, output },
      dedupe: false,
    });
  }
  for (const question of ['What now?', 'Now?', 'And now?']) await chat.send(question);
  const [, first = '', second] = chat.agent.sent;
  // With some 24,000 characters of x the output is cut at the front: "the start" is gone, while
  // the newest lines are kept.
  assert.match(first, /^x+\n[\s\S]*\nthe end\n```\n<\/user_command>\n[\s\S]*Now\?$/);
  assert.equal(second, 'And now?');
});

test('a message whose sender gave up before its turn began stays away from the agent', async () => {
  const chat = await openChat((agent) => agent.end('One.'));
  const sender = new AbortController();
  const sent = chat.orchestrator.sendUserMessage(chat.id, 'Hello', { signal: sender.signal });
  // The send is past its first check by now but hasn't added its abort listener yet, so the event
  // itself goes unheard. The look at signal.aborted right after the turn was started is what stops
  // it.
  sender.abort();
  await sent;
  assert.deepEqual(chat.agent.sent, []);
  assert.deepEqual([await chat.status(), chat.turns.isBusy(chat.id)], ['cooling', false]);
});

test('after a stop no command of the user hears the message any more', async () => {
  const chat = await openChat();
  const start = Promise.withResolvers<undefined>();
  const heard: string[] = [];
  chat.hooks.install({
    start: () => {
      heard.push('start');
      return start.promise;
    },
    promptSubmit: async () => void heard.push('prompt'),
    turnEnd: async () => undefined,
    notify: async () => {},
  });
  const sent = chat.send('Hello');
  while (heard.length === 0) await new Promise(setImmediate);
  // The start hook is still pending here. When it resolves afterwards, the turn must notice the
  // stop before it asks promptSubmit.
  await chat.orchestrator.stop(chat.id);
  start.resolve(undefined);
  await sent;
  assert.deepEqual(heard, ['start']);
});

test("people read why a turn that a hook asked for can't run", async () => {
  // Enough for one turn: the first takes the folder, and the turn that the hook asks for finds
  // none and fails.
  const folders = [tmpdir()];
  const resolveConversationWorkingDirectory = async () => {
    const folder = folders.pop();
    if (!folder) throw new CodedError('FOLDER_GONE', 'The folder is gone');
    return folder;
  };
  const chat = await openChatWith({ resolveConversationWorkingDirectory }, (agent) => agent.end('Done.'));
  chat.hooks.install({
    start: async () => undefined,
    promptSubmit: async () => undefined,
    turnEnd: async () => ({ continueWith: 'Check it' }),
    notify: async () => {},
  });
  const isTold = Promise.withResolvers<void>();
  // Nobody awaits the turn that the hook asked for, so its failure shows only as an event.
  // Listening starts before the send, as the event might otherwise be missed.
  const end = onRendererEvent((_channel, payload) => {
    if (record(payload).code === 'SEND_FAILED') isTold.resolve();
  });
  await chat.send('Do it');
  await isTold.promise;
  end();
  assert.deepEqual(chat.lines().slice(2), ['user: Check it', 'system: The folder is gone']);
});
