/*
 * Exercises the handler registry by asking as a page would, and the payload checks and the rate
 * limit by calling them directly. Time comes from a clock moved by hand or a number passed in, so
 * no test waits for real minutes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { oneOf, requireFields, validatePayload } from './payloadChecks.ts';
import { rateLimit } from './rateLimit.ts';
import { openRegistry } from './testing/askAsPage.ts';

test('a handler that keeps the process busy is reported once a minute, and its answer passes unchanged', async () => {
  let clock = 0;
  const reports: unknown[] = [];
  const { registry, ask } = openRegistry({
    now: () => clock,
    // Throws after recording, to show that a failing report changes neither answers nor errors.
    onSlow: (...report) => {
      reports.push(report);
      throw new Error('the log is full');
    },
  });
  const done = { ok: true } as const;
  // `busy` passes before the first await and counts towards `syncMs`; `waits` counts only towards
  // `ms`.
  const work = (busy: number, waits: number) => async () => {
    clock += busy;
    await null;
    clock += waits;
    return done;
  };
  registry.handle('ACCOUNT_SWITCH', work(200.5, 50));
  // Exactly 200 ms is not yet slow, however long the wait afterwards.
  registry.handle('MODELS_ALIGN_RUNTIME', work(200, 5000));
  registry.handle('BILLING_LIST_MODELS', () => {
    clock += 300;
    throw new Error('坏了');
  });
  assert.equal(await ask('ACCOUNT_SWITCH'), done);
  assert.equal(await ask('ACCOUNT_SWITCH'), done);
  await ask('MODELS_ALIGN_RUNTIME');
  await assert.rejects(ask('BILLING_LIST_MODELS'), /坏了/);
  clock += 60_000;
  await ask('ACCOUNT_SWITCH');
  // 200.5 + 50 gives 250.5, rounded to 251. The second switch ends 250.5 ms after the first report
  // and stays silent; the last ends over a minute later. The handler that throws never returns, so
  // its busy time runs until the failure.
  assert.deepEqual(reports, [
    ['account:switch', { ms: 251, syncMs: 201 }],
    ['billing:list-models', { ms: 300, syncMs: 300 }],
    ['account:switch', { ms: 251, syncMs: 201 }],
  ]);
});

test('a later answer replaces an earlier one, and what was sent can always be read', async () => {
  const { registry, ask } = openRegistry();
  const removeFirst = registry.handle('APPROVAL_REJECT', () => ({ ok: false }));
  const removeSecond = registry.handle('APPROVAL_REJECT', ({ id }) => ({ ok: id === undefined }));
  // The map already holds the second handler, so this late removal must leave it in place.
  removeFirst();
  for (const payload of [undefined, null, 5, []]) assert.deepEqual(await ask('APPROVAL_REJECT', payload), { ok: true });
  removeSecond();
  assert.equal(registry.handlers.size, 0);
  assert.equal(await ask('APPROVAL_REJECT'), undefined);
});

test('a choice outside its list is refused by name', () => {
  assert.equal(oneOf(['a', 'b'], 'b'), 'b');
  // "toString" exists on every plain object, so a lookup by property would wrongly accept it.
  for (const choice of ['c', undefined, 'toString'])
    assert.throws(() => oneOf(['a', 'b'], choice), { code: 'UNKNOWN_CHOICE' });
});

test('a module that is switched off refuses each call', async () => {
  const { registry, ask } = openRegistry({ isModuleEnabled: (name) => name !== 'workspaces' });
  registry.handleGated('CONVERSATION_LIST', 'workspaces', () => []);
  registry.handleGated('APPROVAL_UNATTENDED_GET', 'palette', () => ['a']);
  await assert.rejects(ask('CONVERSATION_LIST'), { code: 'MODULE_DISABLED', detail: { module: 'workspaces' } });
  assert.deepEqual(await ask('APPROVAL_UNATTENDED_GET'), ['a']);
});

// Null counts as missing, while an empty string, zero and undeclared fields pass.
for (const [payload, complaint] of [
  [undefined, 'SAVE: payload 必须为对象'],
  ['name', 'SAVE: payload 必须为对象'],
  [{ size: 1 }, 'SAVE: 缺少必填字段 "name"'],
  [{ name: null }, 'SAVE: 缺少必填字段 "name"'],
  [{ name: 'a', size: '1' }, 'SAVE: 字段 "size" 应为 number，实际为 string'],
  [{ name: '', size: 0, more: true }, undefined],
] as const) {
  test(`the payload ${JSON.stringify(payload)} ${complaint ? 'is refused' : 'passes'}`, () => {
    const check = () => validatePayload(payload, 'SAVE', { name: 'string', size: 'number' });
    if (complaint) assert.throws(check, { message: complaint });
    else check();
  });
}

test('the first missing field is named', () => {
  assert.throws(() => requireFields({ a: false }, 'SAVE', 'a', 'b', 'c'), { message: 'SAVE: 缺少必填字段 "b"' });
});

test('calls beyond the limit are refused until a minute after the first', () => {
  const call = (at: number) => rateLimit('TWICE', 2, at);
  call(1000);
  call(2000);
  // 60,999 is 59,999 ms after the first call and still refused; 61,000 completes the minute.
  for (const at of [3000, 60_999]) assert.throws(() => call(at), { code: 'RATE_LIMITED', message: /TWICE: 2\/min/ });
  call(61_000);
  rateLimit('ANOTHER', 1, 3000);
});
