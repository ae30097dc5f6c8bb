/*
 * Checks three pieces of bookkeeping around an employee's turn: sending a growing reply in steps,
 * counting the tokens spent, and remembering writes to the outside. The first runs on mocked
 * timers and the second on fakes that write into one shared list, so that timing and order can be
 * checked exactly. The third uses a real SQLite file in a new temporary directory, because what
 * matters is that records outlast the object that wrote them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { applyTextDelta } from '../../../base/textDelta.ts';
import { SqliteMemoryRepository } from '../../../core/accounts/sharedMemory/sqliteMemory.ts';
import type { SideEffectRecord } from '../engine/executors.ts';
import { createDeltaThrottle } from './deltaThrottle.ts';
import { createSideEffectLedger, resolveSideEffect } from './sideEffectStore.ts';
import { type NodeUsageNeeds, recordNodeTurnUsage } from './usage.ts';

test('a growing text is sent at once, then as often as windows can show it, and always ends whole', () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const shown = [''];
  // Each delta is applied to the text shown last, as a receiver would do it, so a delta computed
  // against the wrong base shows up as a wrong text.
  const { emit, cancel } = createDeltaThrottle((delta) => shown.push(applyTextDelta(shown.at(-1) ?? '', delta)));
  for (const text of ['H', 'He', 'Hel']) emit(text);
  assert.deepEqual(shown, ['', 'H']);
  mock.timers.tick(100);
  // Only the newest held text goes out; He is never shown.
  assert.deepEqual(shown, ['', 'H', 'Hel']);
  emit('Hell');
  // The flag marks the final text, which replaces the waiting Hell. Sending the same text again
  // further down adds no entry.
  emit('Hello', true);
  mock.timers.tick(100);
  emit('Hello');
  assert.deepEqual(shown, ['', 'H', 'Hel', 'Hello']);
  emit('Hello!');
  // Hello! is still held back at this point, and cancelling drops it, so even a long tick sends
  // nothing more.
  cancel();
  mock.timers.tick(1000);
  assert.equal(shown.at(-1), 'Hello');
  mock.timers.reset();
});

test('a turn counts once for the account and once for its step, estimated where the session counted nothing', () => {
  const noted: unknown[] = [];
  const needs: NodeUsageNeeds = {
    tokenTracker: {
      record: ({ conversationId, model, tokensIn, tokensOut }) =>
        noted.push([conversationId, model, tokensIn, tokensOut]),
    },
    runTraces: {
      // Notes the prompt's length instead of its text to keep the expected rows short.
      noteLlmCall: (runId, nodeId, { prompt, ...spent }) => {
        noted.push([runId, nodeId, prompt?.length, spent.tokensIn, spent.tokensOut]);
        return { tokensIn: 0, tokensOut: 0, costCny: 0 };
      },
    },
    log: silentLog,
  };
  const turn = { roleId: 'writer', sessionId: 's', turnStartedAt: 0, runId: 'run', nodeId: 'step' };
  // Without usage the estimate is 0.6 tokens per character here: 1000 give 600 and 500 give 300.
  const texts = { inputText: 'i'.repeat(1000), replyText: 'r'.repeat(500) };
  recordNodeTurnUsage(needs, { ...turn, ...texts });
  // A reported 0 is a count, not a gap: it must stay 0 and not be replaced by the estimate of 300.
  const usage = { tokensIn: 7, tokensOut: 0 };
  recordNodeTurnUsage(needs, { ...turn, ...texts, usage, groupSessionId: 'group', model: 'm' });
  // The account's row comes before the step's. Without a group session the run's id stands in as
  // the conversation, and a missing model is noted as unknown.
  assert.deepEqual(noted, [
    ['run', 'unknown', 600, 300],
    ['run', 'step', 1000, 600, 300],
    ['group', 'm', 7, 0],
    ['run', 'step', 1000, 7, 0],
  ]);
});

test('what was written outside is known after a restart, and a person can settle what broke off', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'ledger-')), 'memory.db');
  const begun: SideEffectRecord = {
    ...{
      effectKey: 'key',
      workflowId: 'wf',
      nodeId: 'order',
      businessKey: '17',
      runId: 'run' as SideEffectRecord['runId'],
    },
    ...{ status: 'started', updatedAt: 1 },
  };
  await createSideEffectLedger(new SqliteMemoryRepository(path)).put(begun);
  // A second repository on the same path plays the restart: it shares no memory with the first, so
  // the record must come from the file.
  const ledger = createSideEffectLedger(new SqliteMemoryRepository(path));
  assert.deepEqual(await ledger.get('key'), begun);

  const failed = await resolveSideEffect(ledger, 'key', 'failed');
  assert.deepEqual([failed.status, failed.error], ['failed', 'confirmed not written']);
  // A settled record can be settled again the other way. The time comes from the clock, so it is
  // split off and only checked to be later than the 1 it began with.
  const { updatedAt, ...written } = await resolveSideEffect(ledger, 'key', 'succeeded');
  assert.ok(updatedAt > 1);
  assert.deepEqual(written.receipt, { confirmedByHuman: true, note: '' });
  assert.deepEqual(await ledger.get('key'), { ...written, updatedAt });
  // An unknown key is refused; settling creates no record.
  await assert.rejects(resolveSideEffect(ledger, 'other', 'failed'), /side effect not found/);
});
