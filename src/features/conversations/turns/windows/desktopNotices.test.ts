/*
 * Runs whole turns through a chat with scripted agents and checks which notices reach the
 * notification center, and in which order. The center is a fake that writes each call as one line
 * into a shared list, which is emptied before each message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChatWith } from '../testing/chat.ts';
import type { NotificationCenter } from './desktopNotices.ts';

test('people hear of replies that ask something, of finished turns, and of no question that is settled', async () => {
  const heard: string[] = [];
  const notificationCenter: NotificationCenter = {
    questionAsked: ({ question }) => heard.push(`asks ${question}`),
    questionClosed: (requestId) => heard.push(`closes ${requestId}`),
    closeQuestionsFor: (_conversation, prefix = 'all') => heard.push(`closes ${prefix}`),
    // Closing approvals fails at each finished turn, yet the expected notices after it still come:
    // one failed call doesn't hold up the next.
    closeApprovalsWhere: () => Promise.reject(new Error('no notices here')),
    turnCompleted: ({ title, preview, failed }) => heard.push(`${title}: ${preview} ${failed}`),
  };
  const chat = await openChatWith(
    { notificationCenter },
    (agent) => agent.end('Red or blue?\n[[WAIT_FOR_HUMAN]]'),
    (agent) => {
      const question = { requestId: 'q1', question: 'How red?', choices: [], allowFreeText: true };
      agent.emit('runtimeEvent', { kind: 'clarify-request', ...question });
      agent.end('Painted.');
    },
    (agent) => agent.fail('PROCESS_EXIT', '运行时退出'),
  );
  await chat.conversations.update(chat.id, { title: 'Door' });
  const hearAfter = async (message: string) => {
    heard.length = 0;
    await chat.send(message);
    return heard;
  };
  // A reply that waits for an answer is told as a question, not as a finished turn.
  assert.deepEqual(await hearAfter('Paint it'), ['closes reply:', 'asks Red or blue?']);
  const painted = ['asks How red?', 'closes reply:', 'Door: Painted. false', 'closes q1'];
  assert.deepEqual(await hearAfter('Red'), painted);
  assert.deepEqual(await hearAfter('And now?'), ['closes reply:', 'Door: 运行时退出 true']);

  const settle = chat.turns.markImConversation(chat.id);
  await chat.notices.notifyTurnComplete(chat.id, 'Hello', 1, false);
  settle();
  // The list still holds the two lines of the last message, so the chat program's conversation
  // added none.
  assert.equal(heard.length, 2);
});
