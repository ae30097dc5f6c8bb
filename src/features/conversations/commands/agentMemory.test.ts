import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { noCompany } from '../../../core/accounts/companyRules.ts';
import type { Conversation } from '../conversation.ts';
import { RuntimeState } from '../settings/runtimeState.ts';
import { AgentMemory } from './agentMemory.ts';

test('what was deleted while the service was away is forgotten once it is back, also after a restart', async () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'memory-')));
  const erased: string[] = [];
  let isAway = true;
  const start = () => {
    const runtimeState = new RuntimeState({ scope, company: noCompany, log });
    const eraseSession = async (id: string) => {
      if (isAway) throw new Error('away');
      erased.push(id);
    };
    const conversations = { get: async (id?: string) => (id === 'kept' ? ({ id } as Conversation) : undefined) };
    return {
      runtimeState,
      memory: new AgentMemory({ conversations, runtimeState, eraseSession, isAtWork: () => false, log }),
    };
  };
  const before = start();
  await before.memory.forget('kept');
  await before.memory.forget('gone');

  isAway = false;
  const { memory, runtimeState } = start();
  await memory.catchUp();
  await memory.catchUp();
  assert.deepEqual(erased, ['kept', 'gone']);
  // The agent hears of what is left with the next message.
  assert.deepEqual(
    ['kept', 'gone'].map((id) => runtimeState.hasPrefillOnNextTurn(id)),
    [true, false],
  );
});

test('an agent at work forgets once it has ended its work', async () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'memory-')));
  const runtimeState = new RuntimeState({ scope, company: noCompany, log });
  const erased = Promise.withResolvers<string>();
  let looks = 0;
  const memory = new AgentMemory({
    conversations: { get: async () => ({ id: 'chat' }) as Conversation },
    runtimeState,
    eraseSession: async (id) => erased.resolve(id),
    isAtWork: () => looks++ < 3,
    log,
  });
  await memory.forget('chat');
  assert.equal(runtimeState.hasPrefillOnNextTurn('chat'), false);
  const goOn = setInterval(() => {}, 1000);
  assert.equal(await erased.promise, 'chat');
  clearInterval(goOn);
  assert.equal(looks, 5);
});
