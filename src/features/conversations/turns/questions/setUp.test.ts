/*
 * Runs whole chats against a scripted agent and a stubbed connector or skill setup. The checks
 * look at what the agent was sent, which lines the conversation holds and what status it ends in.
 * Each function given to openChatWith after the options plays the agent for one message, in order.
 * As the employee goes on by itself after a turn, tests wait for a number of messages and for
 * idleness before they compare.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChatWith } from '../testing/chat.ts';
import type { ConnectorSetup, SkillSetup } from './setUp.ts';

type Chat = Awaited<ReturnType<typeof openChatWith>>;

/**
 * Both conditions are needed: between a turn and its continuation nothing is busy, so idleness
 * alone could end the wait too early. There is no time limit, so a count that isn't reached keeps
 * it looping.
 */
const isIdleAfter = async ({ agent, turns, id }: Chat, messages: number) => {
  while (agent.sent.length < messages || turns.isBusy(id)) await new Promise(setImmediate);
};

test('with a connector that was switched on for it an employee goes on by itself, but not for ever', async () => {
  const connectorSetup: ConnectorSetup = {
    processChatConnectorRequests: async () => ({ kind: 'auto-enabled', connectorName: 'Calendar' }),
    resolveReplyConnectorCards: () => ({ text: '[[mcp-card: calendar]]' }),
    handlePendingMcpElicitation: async () => null,
    clearConversationMcpState: () => {},
  };
  // Six scripts for four expected messages, so a surplus turn would find an agent ready to answer
  // and show up in the count.
  const asks = Array.from({ length: 6 }, () => (agent: { end(text: string): void }) => {
    agent.end('[[connector-request: calendar]]');
  });
  const chat = await openChatWith({ connectorSetup }, ...asks);
  await chat.send('When am I free?');
  await isIdleAfter(chat, 4);
  // One more round of the event loop lets a fifth message start, if there were one.
  await new Promise(setImmediate);
  // One message from the user and three continuations: 1 + 3 = 4.
  assert.equal(chat.agent.sent.length, 4);
  assert.match(chat.agent.sent[1] ?? '', /^继续\n\n.*Calendar/);
  assert.deepEqual(chat.lines().slice(0, 3), [
    'user: When am I free?',
    'general_assistant: [[mcp-card: calendar]]',
    'user: 继续',
  ]);
});

test('what the user wrote meanwhile goes out together with the order to go on', async () => {
  const connectorSetup: ConnectorSetup = {
    // Only the first reply leads to a continuation; "At nine." needs nothing and ends the chain.
    processChatConnectorRequests: async ({ reply }) =>
      reply === 'Free?' ? { kind: 'auto-enabled', connectorName: 'Calendar' } : { kind: 'none' },
    resolveReplyConnectorCards: (text) => ({ text }),
    handlePendingMcpElicitation: async () => null,
    clearConversationMcpState: () => {},
  };
  const chat = await openChatWith(
    { connectorSetup },
    (agent) => setTimeout(() => agent.end('Free?'), 20),
    (agent) => agent.end('At nine.'),
  );
  // Not awaited, so that the next message falls into the 20 ms in which the first turn still runs.
  const sent = chat.send('When am I free?');
  await chat.send('Only mornings');
  await sent;
  await isIdleAfter(chat, 2);
  assert.match(chat.agent.sent[1] ?? '', /^Only mornings\n\n继续\n\n.*Calendar/);
  // The line in the conversation leaves out the sentence about the connector, which only the agent
  // gets.
  assert.deepEqual(chat.lines().slice(2), ['user: Only mornings\n\n继续', 'general_assistant: At nine.']);
});

test('for a skill that is missing people get a card, and the employee goes on once it is installed', async () => {
  // The stub puts its onCompleted here, so the test decides when the installation is done.
  let install = () => {};
  const skillSetup: SkillSetup = {
    processChatSkillSetup: async ({ emitElicitation, onCompleted }) => {
      emitElicitation({ requestId: 'skill-setup:1', server: 'PDF', message: '', schema: {} });
      install = () => onCompleted({ kind: 'installed', skillId: 'docs/pdf', skillName: 'PDF' });
      return { kind: 'elicitation-sent', mode: 'install', label: 'PDF' };
    },
    handlePendingSkillElicitation: async (_id, requestId) => (requestId === 'skill-setup:1' ? { ok: true } : null),
  };
  const chat = await openChatWith(
    { skillSetup },
    (agent) => agent.end('[[skill-request: docs/pdf]]'),
    (agent) => agent.end('Here it is.'),
  );
  await chat.send('Make a PDF');
  assert.equal(chat.lastLine()?.content, '需要安装技能「PDF」后继续，请在下方卡片确认安装。');
  assert.equal(await chat.status(), 'wait_user');
  install();
  await isIdleAfter(chat, 2);
  assert.equal(chat.lastLine()?.content, 'Here it is.');

  // The second turn has ended, so the waiting status is put back by hand: declining changes the
  // status only from there.
  await chat.conversations.setStatus(chat.id, 'wait_user');
  assert.deepEqual(await chat.answers.respondElicitation(chat.id, 'skill-setup:1', 'decline'), { ok: true });
  assert.equal(await chat.status(), 'cooling');
  assert.equal((await chat.answers.respondElicitation(chat.id, 'other', 'decline')).ok, false);
});
