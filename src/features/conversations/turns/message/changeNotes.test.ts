/*
 * Runs whole conversations against a scripted agent to check what happens when the employee behind
 * them is edited or deleted. Each test changes the role map between messages, then compares the
 * texts the agent received with the timeline entries people see. The agent's note must come with
 * every later message, the entry just once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LoadedRole } from '../../roles/catalogue.ts';
import { generalAssistant } from '../../roles/generalAssistant.ts';
import { openChatWith } from '../testing/chat.ts';

async function openWriter() {
  const writer: LoadedRole = {
    ...generalAssistant,
    id: 'writer',
    name: 'Writer',
    source: 'custom',
    systemPrompt: 'Brief.',
  };
  const known = new Map([[writer.id, writer]]);
  // An id that is missing from the map falls to the general assistant, so emptying the map acts as
  // a deletion.
  const resolveRoleById = (id: string) => known.get(id) ?? generalAssistant;
  const answers = Array.from({ length: 4 }, () => (agent: { end(text: string): void }) => agent.end('Done.'));
  const chat = await openChatWith({ resolveRoleById }, ...answers);
  await chat.conversations.update(chat.id, { members: ['writer'] });
  const notices = () => chat.transcripts.getTranscript(chat.id).flatMap(({ meta }) => meta?.timeline?.kind ?? []);
  return { ...chat, writer, known, notices };
}

test('after a change of the employee people read of it once, and the agent with every message', async () => {
  const { agent, known, notices, send, writer } = await openWriter();
  await send('One');
  // The icon isn't part of the signature, so "Two" arrives without a note.
  known.set('writer', { ...writer, icon: 'pen' });
  await send('Two');
  assert.deepEqual([agent.sent, notices()], [['One', 'Two'], []]);
  known.set('writer', { ...writer, systemPrompt: 'In verse.' });
  await send('Three');
  await send('Four');
  assert.match(agent.sent[2] ?? '', /"Writer" were changed[\s\S]*\n\nThree$/);
  assert.match(agent.sent[3] ?? '', /"Writer" were changed[\s\S]*\n\nFour$/);
  assert.deepEqual(notices(), ['expert-updated']);
});

test('for a deleted employee the general assistant goes on, and knows that it was somebody else before', async () => {
  const { agent, conversations, id, known, lastLine, notices, send } = await openWriter();
  await send('One');
  known.clear();
  // Both are needed: the emptied map makes somebody else answer, and deletedRole supplies the
  // former name.
  await conversations.update(id, { deletedRole: { id: 'writer', name: 'Writer', at: 1 } });
  await send('Two');
  await send('Three');
  assert.match(agent.sent[2] ?? '', /deleted "Writer"[\s\S]*\n\nThree$/);
  assert.deepEqual(notices(), ['expert-deleted']);
  assert.equal(lastLine()?.meta?.roleSig, undefined);
});
