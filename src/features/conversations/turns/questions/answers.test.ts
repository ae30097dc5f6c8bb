/*
 * Drives Answers against a desk that supplies its needs, begins turns and shows what was steered
 * or written to the conversation. A reply goes to the session that holds the request open, to a
 * question recorded as timed out, or to a helper of the running turn. State carries over between
 * the steps of a test, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDesk } from '../testing/desk.ts';
import { Answers } from './answers.ts';

test('an open question is answered in its turn, or says why not', async () => {
  const desk = await openDesk();
  const { id } = desk;
  const answers = new Answers(desk);
  const { state } = desk.beginTurn();
  state.recorder.openRequests.set('q1', 'clarify');
  // A failed delivery returns before markRequestAnswered, so q1 stays open and 'blue' can still go
  // through.
  assert.equal((await answers.respondClarify(id, 'q1', 'lost')).ok, false);
  assert.deepEqual(await answers.respondClarify(id, 'q1', 'blue'), { ok: true });
  assert.equal(state.recorder.openRequests.size, 0);
  const again = await answers.respondClarify(id, 'q1', 'red');
  assert.equal(again.message, '这个提问已失效（回合已结束），可以直接发消息回答');
});

test('a question that timed out is answered once, as an addition to the running turn', async () => {
  const desk = await openDesk();
  const { id, questions } = desk;
  const answers = new Answers(desk);
  const { state, session } = desk.beginTurn();
  state.pendingQuestions.set('q1', { question: 'Which colour?' });
  await questions.recordTimedOutQuestion(id, 'q1', state);
  assert.equal((await answers.respondClarify(id, 'q1', ' ')).message, '回答不能为空');
  // Whichever call claims the question first, here 'blue', keeps it while steering, and the other
  // is turned away.
  const both = await Promise.all([answers.respondClarify(id, 'q1', 'blue'), answers.respondClarify(id, 'q1', 'red')]);
  assert.deepEqual(both, [{ ok: true }, { ok: false, message: '这道提问已经回答过了' }]);
  // The claim is gone by now. It is the written clarify-answered entry that refuses 'green'.
  assert.equal((await answers.respondClarify(id, 'q1', 'green')).message, '这道提问已经回答过了');
  const sent = '补答你之前提的问题（当时没等到我的回答）。\n问题：Which colour?\n我的回答：blue';
  assert.deepEqual(session.steered, [sent]);
  assert.deepEqual(desk.lines(), [
    'clarify-timeout: AI 的提问没等到回答，它在没有你回答的情况下继续了：Which colour?',
    `user: ${sent}`,
    'clarify-answered: 已补答：blue',
  ]);
});

test('who wants to stop a helper learns why that fails', async () => {
  const desk = await openDesk();
  const answers = new Answers(desk);
  const stop = async () => (await answers.controlSubagent(desk.id, 'helper', 'stop')).message;
  assert.equal(await stop(), '当前没有进行中的回合，或运行时不支持控制子任务');
  const { session } = desk.beginTurn();
  assert.equal(await stop(), '运行时不支持控制子任务，请升级运行时');
  // Exactly 'not_found' is turned into a sentence for people. Another non-empty message would come
  // back unchanged.
  session.controlSubagent = async () => ({ ok: false, message: 'not_found' });
  assert.equal(await stop(), '这个子任务不存在或已结束');
});
