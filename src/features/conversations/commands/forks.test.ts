import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { noCompany } from '../../../core/accounts/companyRules.ts';
import { Lineage } from '../lineage.ts';
import { RuntimeState } from '../settings/runtimeState.ts';
import { takeCommandContext } from '../turns/message/commandContext.ts';
import { openChat } from '../turns/testing/chat.ts';
import { forkConversation } from './forks.ts';
import { rollBackConversation } from './rollback.ts';
import { serviceSaying } from './testing/service.ts';

/** A chat of three turns; the second wrote a long output. */
async function openDesk() {
  const answer = (text: string) => (agent: { end(text: string): void }) => agent.end(text);
  const chat = await openChat(answer('One.'), answer('Two.'), answer('Three.'));
  for (const question of ['First', 'Second', 'Third']) await chat.send(question);
  const { scope } = chat;
  const runtimeState = new RuntimeState({ scope, company: noCompany, log });
  const settled: string[] = [];
  const needs = {
    ...chat,
    runtimeState,
    log,
    lineage: new Lineage({ scope, log }),
    agentMemory: {
      // Keeps the ids in the order of the calls. One held command settles a chat twice, before it
      // claims the chat and after it has released it.
      settle: async (id: string) => void settled.push(id),
      alone: <Result>(_id: string, work: () => Promise<Result>) => work(),
    },
  };
  // Timeline entries are included, which is why the tests cut off or look at the last line
  // separately.
  const said = (id: string) => chat.transcripts.getTranscript(id).map(({ content }) => content);
  return { ...needs, needs, said, settled };
}

test('a branch begins with what was said before a message, and the chat it came from stays whole', async () => {
  const { conversations, id, lineage, needs, runtimeState, said, transcripts } = await openDesk();
  runtimeState.setConversationMode(id, 'plan');
  const line = { speakerId: 'writer', speakerName: 'W', content: 'Done.', kind: 'node' } as const;
  const output = 'x'.repeat(10_000);
  const call = { toolUseId: 't', toolName: 'terminal', status: 'success', output } as const;
  // Comes behind the third question, so a branch that begins before that question lacks it, while
  // a branch of the whole chat has it.
  transcripts.appendUtterance(id, { ...line, toolCalls: [call] });
  const third = transcripts.getTranscript(id).find(({ content }) => content === 'Third');

  const part = await forkConversation(needs, { conversationId: id, utteranceId: third?.id });
  // The third question has two turns before it, so their four lines are kept. The line cut off
  // here is the note about where the branch came from.
  assert.deepEqual(said(part.id).slice(0, -1), ['First', 'One.', 'Second', 'Two.']);
  assert.match(part.title, /分支/);
  // The preview is the last line that was kept, not the note behind it. The mode was set on the
  // source and came along with its other runtime settings.
  assert.deepEqual([part.lastMessagePreview, runtimeState.getConversationModeState(part.id).mode], ['Two.', 'plan']);
  assert.equal(lineage.getLineage(part.id).forkedFrom?.conversationId, id);
  // The source gets a note as well, at its end.
  assert.match(said(id).at(-1) ?? '', /分支/);
  // Until the agent can be asked, the next message tells it.
  assert.equal(runtimeState.hasPrefillOnNextTurn(part.id), true);

  // With no message named, the whole chat is copied.
  const whole = await forkConversation(needs, { conversationId: id, ephemeral: true });
  // An ephemeral branch can be used by its id but isn't listed.
  assert.equal(
    (await conversations.list()).some((chat) => chat.id === whole.id),
    false,
  );
  // With the source's transcript gone, the long output can only come from what the branch holds
  // itself.
  transcripts.deleteTranscript(id);
  assert.equal((transcripts.getPage(whole.id, { toolUseId: 't' }) as { toolOutput?: string }).toolOutput, output);
});

test('turns that are taken back are gone, and the chat says which files they changed', async () => {
  const { conversations, id, lineage, needs, runtimeState, said, settled, transcripts } = await openDesk();
  const written = {
    toolUseId: 't',
    toolName: 'write_file',
    toolInput: { path: '/w/a.txt' },
    status: 'success',
  } as const;
  const line = { speakerId: 'writer', speakerName: 'W', content: 'Written.', kind: 'node' } as const;
  transcripts.appendUtterance(id, { ...line, toolCalls: [written] });
  // A command the user ran after the last answer. It has to go with the turns, or the next message
  // would still tell the agent of it.
  await needs.timeline.writeTimelineEntry(id, 'user-command', '!ls', { data: { command: 'ls', output: 'a.txt' } });
  // Takes back the second and third turns with all that stands behind them, and so also the line
  // that wrote the file.
  const answer = await rollBackConversation(needs, { conversationId: id, turns: 2 });
  assert.equal(takeCommandContext(transcripts.getTranscript(id)), '');
  assert.deepEqual(answer, { ok: true, turns: 2, changedFiles: ['/w/a.txt'] });
  assert.deepEqual(said(id).slice(0, -1), ['First', 'One.']);
  assert.match(said(id).at(-1) ?? '', /a\.txt/);
  assert.equal((await conversations.get(id))?.lastMessagePreview, 'One.');
  assert.equal(lineage.getLineage(id).rollbacks.length, 1);
  // The agent learns of it, if need be after a restart.
  assert.deepEqual([runtimeState.listHistoryWritebackPending(), settled], [[id], [id, id]]);
  // Only one turn is left by now, so two can't be taken back.
  await assert.rejects(rollBackConversation(needs, { conversationId: id, turns: 2 }), { code: 'INVALID_PAYLOAD' });
});

// `mark` names the method of RuntimeState that is called beforehand. Where it is undefined, the
// agent's memory matches the chat.
for (const [knew, mark] of [
  ['the chat as it stands', undefined],
  ['something that was deleted before', 'markHistoryWritebackPending'],
  ['nothing of what another engine answered', 'markPrefillOnNextTurn'],
] as const) {
  const how = mark ? 'anew' : 'only to forget';
  test(`an agent that knew ${knew} is told ${how} when the chat goes back or gets a branch`, async () => {
    const { id, needs, runtimeState, transcripts } = await openDesk();
    // This agent says yes to whatever it is asked, so only the marks decide whether its memory is
    // copied and cut.
    const runtime = await serviceSaying({ ok: true });
    const line = { speakerName: '', content: 'Fourth' } as const;
    transcripts.appendUtterance(id, { ...line, speakerId: 'user', kind: 'trigger' });
    // The turn id is what ties this answer to a place in the agent's own memory, so that the
    // memory can be cut there.
    transcripts.appendUtterance(id, { ...line, speakerId: 'writer', kind: 'node', meta: { turnId: 'turn-4' } });
    if (mark) runtimeState[mark](id);
    const branch = await forkConversation({ ...needs, runtime }, { conversationId: id });
    await rollBackConversation({ ...needs, runtime }, { conversationId: id, turns: 1 });
    const outdated = runtimeState.listHistoryWritebackPending();
    // Without a mark the branch loses the marks it was created with, because copying the memory
    // succeeded. With one, no copy is tried and both chats stay pending.
    assert.deepEqual(
      [id, branch.id].map((chat) => outdated.includes(chat)),
      [mark !== undefined, mark !== undefined],
    );
  });
}

test('what was said in another window since the user was asked is not taken back, and what is leaves nothing on disk', async () => {
  const { id, needs, said, scope, transcripts } = await openDesk();
  // The ids of the questions, which a rollback can name as the first message to go.
  const [second, third] = ['Second', 'Third'].map((words) => {
    return transcripts.getTranscript(id).find(({ content }) => content === words)?.id ?? '';
  });
  const before = said(id);
  // Taking back one turn would begin at 'Third', but this request names 'Second', as a window does
  // that hasn't seen the third turn yet.
  const stale = rollBackConversation(needs, { conversationId: id, turns: 1, from: second });
  await assert.rejects(stale, { code: 'CHAT_HAS_GONE_ON' });
  assert.deepEqual(said(id), before);
  await rollBackConversation(needs, { conversationId: id, turns: 1, from: third });
  // The list of chats is read too, because it holds a preview of the last message.
  const files = [transcripts.transcriptFilePath(id), scope.accountPath('conversations.json')];
  assert.doesNotMatch(files.map((file) => readFileSync(file, 'utf8')).join(), /Third|Three/);
});

test('a chat in which a turn runs is neither branched nor taken back', async () => {
  const { id, needs, said, turns } = await openDesk();
  // Claims the chat as a running turn would, which makes it busy for both commands.
  const release = turns.claim(id);
  const before = said(id);
  await assert.rejects(forkConversation(needs, { conversationId: id }), { code: 'RUNTIME_BUSY' });
  await assert.rejects(rollBackConversation(needs, { conversationId: id, turns: 1 }), { code: 'RUNTIME_BUSY' });
  assert.deepEqual(said(id), before);
  release?.();
});
