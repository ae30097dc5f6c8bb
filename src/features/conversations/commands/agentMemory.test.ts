import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { list, record, text } from '../../../base/loose.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { noCompany } from '../../../core/accounts/companyRules.ts';
import type { Conversation } from '../conversation.ts';
import { RuntimeState } from '../settings/runtimeState.ts';
import { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { AgentMemory, type AgentMemoryNeeds } from './agentMemory.ts';

/** By session, what its agent was told to know. */
const told = new Map<string, readonly string[]>();
const service = createServer(async (request, response) => {
  const body = record(await json(request));
  const id = request.url?.split('/').at(-2) ?? '';
  told.set(
    id,
    list(body.messages).map((message) => text(record(message).content)),
  );
  response.end(JSON.stringify(id === 'odd' ? { ok: false, reason: 'error' } : { ok: true }));
});
await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve));
after(() => service.close());
const { port } = service.address() as AddressInfo;

/** The service comes back when `status.now` is "ready". */
function newMemory(given: Partial<AgentMemoryNeeds> = {}, scope = new AccountScope(mkdtempSync(join(tmpdir(), 'm-')))) {
  const status = { now: 'ready' };
  const erased: string[] = [];
  const transcripts = new TranscriptStore({ scope, log });
  const runtimeState = new RuntimeState({ scope, company: noCompany, log });
  const memory = new AgentMemory({
    conversations: { get: async (id = '') => (id === 'gone' ? undefined : ({ id, kind: 'single' } as Conversation)) },
    transcripts,
    runtimeState,
    runtime: {
      yelvoApiProc: {
        getStatus: () => status.now,
        getBaseUrl: () => `http://127.0.0.1:${port}`,
        getBearerToken: () => 'token',
      },
    },
    eraseSession: async (id) => {
      if (status.now !== 'ready') throw new Error('away');
      erased.push(id);
    },
    endSession() {},
    isAtWork: () => false,
    isBusy: () => false,
    log,
    ...given,
  });
  const say = (id: string, content: string) =>
    transcripts.appendUtterance(id, { speakerId: 'user', speakerName: 'Ann', content, kind: 'trigger' });
  return { erased, memory, runtimeState, say, scope, status };
}

test('what was taken back while the service was away is forgotten once it is back, also after a restart', async () => {
  const before = newMemory();
  before.status.now = 'stopped';
  before.say('kept', 'What is left');
  await before.memory.forget('kept');
  await before.memory.forget('gone');
  assert.equal(told.has('kept'), false);

  const { erased, memory, runtimeState } = newMemory({}, before.scope);
  await memory.flushPendingHistoryWriteback();
  await memory.flushPendingHistoryWriteback();
  assert.deepEqual([told.get('kept'), erased], [['What is left'], ['gone']]);
  assert.deepEqual(
    [runtimeState.hasPrefillOnNextTurn('kept'), runtimeState.listHistoryWritebackPending()],
    [false, []],
  );
});

test('of several chats each is forgotten, also when the application ends at the first', async () => {
  const { memory, runtimeState } = newMemory({ eraseSession: () => new Promise(() => {}) });
  void memory.forget('gone', 'chat');
  assert.deepEqual(runtimeState.listHistoryWritebackPending(), ['gone', 'chat']);
});

test("an agent that can't be told the chat forgets it, and hears of it with the next message", async () => {
  const { erased, memory, runtimeState, say } = newMemory();
  say('odd', 'Hello');
  await memory.forget('odd');
  assert.deepEqual([erased, runtimeState.hasPrefillOnNextTurn('odd')], [['odd'], true]);
});

test('a chat whose session has another name is found by its own', async () => {
  const get = async () => ({ id: 'old', kind: 'single', sessionRef: 'odd' }) as Conversation;
  const { erased, memory, runtimeState } = newMemory({ conversations: { get } });
  await memory.forget('old');
  assert.deepEqual([erased, runtimeState.hasPrefillOnNextTurn('old')], [['odd'], true]);
});

test('a message that is about to be sent is not told twice', async () => {
  const { memory, say } = newMemory({ isBusy: () => true });
  say('busy', 'First');
  say('busy', 'On its way');
  await memory.forget('busy');
  assert.deepEqual(told.get('busy'), ['First']);
});

test('an agent at work forgets once it has ended its work', async () => {
  let looks = 0;
  const { memory, say } = newMemory({ isAtWork: () => looks++ < 3 });
  say('chat', 'Hello');
  await memory.forget('chat');
  assert.equal(told.has('chat'), false);
  const goOn = setInterval(() => {}, 1000);
  while (!told.has('chat')) await new Promise((resolve) => setTimeout(resolve, 20));
  clearInterval(goOn);
  assert.equal(looks, 5);
});
