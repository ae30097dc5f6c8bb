import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Window } from '../host/index.ts';
import { type Handler, installIpcHandlerRegistry, type RegistryOptions } from './handlers.ts';
import { requireFields, validatePayload } from './payloadChecks.ts';
import { rateLimit } from './rateLimit.ts';

const page = { id: 'main' } as Window;

function openRegistry(options?: RegistryOptions) {
  const installed = new Map<string, Handler>();
  const registry = installIpcHandlerRegistry(
    {
      handle(channel, handler) {
        installed.set(channel, handler);
        return () => installed.delete(channel);
      },
    },
    options,
  );
  return { registry, ask: (channel: string, payload?: unknown) => installed.get(channel)?.(page, payload) };
}

test('a handler that keeps the process busy is reported once a minute, and its answer passes unchanged', async () => {
  let clock = 0;
  const reports: unknown[] = [];
  const { registry, ask } = openRegistry({
    now: () => clock,
    onSlow: (...report) => {
      reports.push(report);
      throw new Error('the log is full');
    },
  });
  const work = (busy: number, waits: number) => async () => {
    clock += busy;
    await null;
    clock += waits;
    return 'done';
  };
  registry.handle('slow', work(200.5, 50));
  registry.handle('patient', work(200, 5000));
  registry.handle('broken', () => {
    clock += 300;
    throw new Error('坏了');
  });
  assert.equal(await ask('slow'), 'done');
  assert.equal(await ask('slow'), 'done');
  await ask('patient');
  await assert.rejects(async () => ask('broken'), /坏了/);
  clock += 60_000;
  await ask('slow');
  assert.deepEqual(reports, [
    ['slow', { ms: 251, syncMs: 201 }],
    ['broken', { ms: 300, syncMs: 300 }],
    ['slow', { ms: 251, syncMs: 201 }],
  ]);
});

test('the registry knows the handlers as they were registered, until they are removed', () => {
  const { registry, ask } = openRegistry({ onSlow: () => {} });
  const [first, second] = [() => 1, () => 2];
  const removeFirst = registry.handle('a:b', first);
  const removeSecond = registry.handle('a:b', second);
  removeFirst();
  assert.equal(registry.handlers.get('a:b'), second);
  removeSecond();
  assert.equal(registry.handlers.size, 0);
  assert.equal(ask('a:b'), undefined);
});

test('a module that is switched off refuses each call', async () => {
  const { registry, ask } = openRegistry({ isModuleEnabled: (name) => name !== 'workspaces' });
  registry.handleGated('workspaces:list', 'workspaces', () => []);
  registry.handleGated('palette:list', 'palette', () => ['a']);
  assert.throws(() => ask('workspaces:list'), { code: 'MODULE_DISABLED', detail: { module: 'workspaces' } });
  assert.deepEqual(ask('palette:list'), ['a']);
});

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
  for (const at of [3000, 60_999]) assert.throws(() => call(at), { code: 'RATE_LIMITED', message: /TWICE: 2\/min/ });
  call(61_000);
  rateLimit('ANOTHER', 1, 3000);
});
