import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createContext, runInContext } from 'node:vm';
import { type BridgeScript, bridgeScript } from './bundle.ts';
import { IPC_CHANNELS } from './channels/index.ts';

const encoded = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64');
const plain = (value: unknown) => JSON.parse(JSON.stringify(value));

/** A page in which only the script has run; `answer` stands in for the main process. */
async function openPage(name: BridgeScript, answer: (channel: string) => unknown = () => 'answer', storedLocale = '') {
  const asked: unknown[][] = [];
  const raised: unknown[][] = [];
  const listeners = new Map<string, Set<(payload?: unknown) => void>>();
  const elements = Object.assign(new EventTarget(), { activeElement: null as unknown });
  class HTMLInputElement {
    type = 'password';
  }
  const link = {
    async invoke(...sent: [string, ...unknown[]]) {
      asked.push(sent);
      return answer(sent[0]);
    },
    send: (...sent: unknown[]) => asked.push(sent),
    on(channel: string, callback: (payload?: unknown) => void) {
      const callbacks = listeners.get(channel) ?? new Set();
      listeners.set(channel, callbacks.add(callback));
      return () => callbacks.delete(callback);
    },
    args: [`--qv-brand-identity=${encoded({ names: { productName: '青鸟' } })}`, '--qv-brand=?', '--qv-boot-locale=vi'],
    pathOf: async (file: { path?: string }) => file.path ?? Promise.reject(new Error('no path')),
  };
  const window = Object.assign(new EventTarget(), {
    dispatchEvent: ({ type, detail }: CustomEvent) => raised.push([type, plain(detail ?? null)]),
  });
  const globals = { link, window, document: elements, HTMLInputElement, CustomEvent, TextDecoder, atob, setTimeout };
  const localStorage = { getItem: () => storedLocale };
  const context = createContext({ ...globals, localStorage, navigator: { languages: ['fr'] }, crypto });
  runInContext(await bridgeScript(name), context);
  const push = (channel: string, payload?: unknown) => {
    for (const callback of listeners.get(channel) ?? []) callback(payload);
  };
  // biome-ignore lint/suspicious/noExplicitAny: a page reaches the bridge untyped
  return { page: context as any, window, elements, HTMLInputElement, asked, raised, push };
}

test('a text is bundled once and again when what was kept is damaged', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
  const script = await bridgeScript('pet', false, folder);
  const [file = ''] = readdirSync(folder).map((name) => join(folder, name));
  const kept = readFileSync(file, 'utf8');
  writeFileSync(file, kept.replace('"script":"', '"script":"/*kept*/'));
  assert.equal(await bridgeScript('pet', false, folder), `/*kept*/${script}`);
  // Unpacking an installation changes the times of its files.
  writeFileSync(file, kept.replace('"script":"', '"script":"/*shipped*/').replace(/\d+\.?\d* (\d+)/, '1 $1'));
  assert.equal(await bridgeScript('pet', true, folder), `/*shipped*/${script}`);
  assert.equal(await bridgeScript('pet', false, folder), script);
  writeFileSync(file, kept.slice(0, 200));
  assert.equal(await bridgeScript('pet', false, folder), script);
});

test('a text that can’t be kept is there all the same', async () => {
  assert.notEqual(await bridgeScript('pet', false, '/dev/null/closed'), '');
});

test('the main window gets one frozen object whose every member exists', async () => {
  const { page } = await openPage('mainWindow');
  assert.deepEqual(plain(page.quorvane.brandIdentity), { names: { productName: '青鸟' } });
  assert.equal(page.quorvane.brand, null);
  assert.equal(page.quorvane.bootLocale, 'vi');
  const missing = (group: object): string[] =>
    Object.entries(group).flatMap(([name, value]) => {
      if (value === undefined || !Object.isFrozen(value)) return [name];
      return typeof value === 'object' && value !== null ? missing(value) : [];
    });
  assert.deepEqual(missing(page.quorvane), []);
  runInContext('quorvane.sendMessage = 1; quorvane.intake.list = 1; quorvane = 1', page);
  assert.equal(typeof page.quorvane.sendMessage, 'function');
  assert.equal(typeof page.quorvane.intake.list, 'function');
});

test('a request that starts paid work goes out only when the user continues', async () => {
  const { page, asked } = await openPage('mainWindow', () => ({ warn: true }));
  page.quorvane.billingSetSpendConfirm(() => 'cancel');
  const refused = { code: 'BILLING_SPEND_CANCELLED', message: /số dư/ };
  await assert.rejects(page.quorvane.sendMessage({ content: '你好' }), refused);
  assert.deepEqual(asked, [[IPC_CHANNELS.BILLING_SPEND_CHECK]]);
  page.quorvane.billingSetSpendConfirm(null);
  await page.quorvane.sendMessage({ content: '你好', requestId: 'r1' });
  assert.deepEqual(plain(asked[1]), [IPC_CHANNELS.SESSION_SEND_MESSAGE, { content: '你好', requestId: 'r1' }]);
});

test('a used-up quota is raised in the page before the request fails', async () => {
  const { page, raised } = await openPage('mainWindow', () => {
    throw Object.assign(new Error('Daily quota'), { code: 'QUOTA_EXCEEDED', detail: { left: 0 } });
  });
  await assert.rejects(page.quorvane.listSessions(), { name: 'LocalizedIpcError', channel: IPC_CHANNELS.SESSION_LIST });
  const detail = { channel: IPC_CHANNELS.SESSION_LIST, message: 'Daily quota', detail: { left: 0 } };
  assert.deepEqual(raised, [['quorvane-quota-exceeded', detail]]);
});

test('pushes about the account become page events', async () => {
  const { push, raised } = await openPage('mainWindow');
  push(IPC_CHANNELS.AUTH_IDENTITY_REFRESHED, { name: 'A' });
  push(IPC_CHANNELS.AUTH_SESSION_EVICTED);
  assert.deepEqual(raised, [
    ['quorvane-identity-refreshed', null],
    ['quorvane-auth-changed', null],
    ['quorvane-session-evicted', null],
    ['quorvane-auth-changed', null],
  ]);
});

test('each subscription ends by itself', async () => {
  const { page, push } = await openPage('mainWindow');
  const heard: unknown[] = [];
  const hear = (payload: unknown) => heard.push(payload);
  const off = page.quorvane.onStreamToken(hear);
  page.quorvane.onStreamToken(hear);
  push(IPC_CHANNELS.STREAM_TOKEN, 1);
  off();
  off();
  push(IPC_CHANNELS.STREAM_TOKEN, 2);
  assert.deepEqual(heard, [1, 1, 2]);
});

test('only whether a password field has the focus is told, and only when it changes', async () => {
  const { elements, window, HTMLInputElement, asked } = await openPage('mainWindow');
  const focus = (element: unknown) => {
    elements.activeElement = element;
    elements.dispatchEvent(new Event('focusin'));
  };
  focus(new HTMLInputElement());
  focus(new HTMLInputElement());
  EventTarget.prototype.dispatchEvent.call(window, new Event('blur'));
  focus(new HTMLInputElement());
  focus(null);
  const channel = IPC_CHANNELS.DESKTOP_PET_SET_PRIVACY;
  assert.deepEqual(
    asked,
    [true, false, true, false].map((value) => [channel, value]),
  );
});

test('a file without a path has the empty one', async () => {
  const { page } = await openPage('mainWindow');
  assert.equal(await page.quorvane.getPathForFile({ path: '/a.pdf' }), '/a.pdf');
  assert.equal(await page.quorvane.getPathForFile({}), '');
});

test("the pet's page sends plain values", async () => {
  const { page, asked } = await openPage('pet');
  page.desktopPet.openSession();
  page.desktopPet.setIgnoreMouse('yes');
  assert.equal(await page.desktopPet.getState(), 'answer');
  assert.deepEqual(asked, [
    ['desktop-pet:win-open-session', ''],
    ['desktop-pet:win-set-ignore-mouse', true],
    ['desktop-pet:win-get-state'],
  ]);
});

for (const [storedLocale, sentence] of [
  ['fr', /^Không thực hiện được/],
  ['ms', /^Tindakan tidak berjaya/],
] as const) {
  test(`the office overlay with the stored locale "${storedLocale}" fails with nothing but a sentence`, async () => {
    const fails = () => assert.fail('坏了');
    const { page, push } = await openPage('officeOverlay', fails, storedLocale);
    const error = await page.officeOverlay.copy('a').catch((reason: object) => reason);
    assert.match(error.message, sentence);
    assert.deepEqual(Object.keys(error), []);
    let heard = 0;
    for (const step of [1, 10]) page.officeOverlay.onFileChanged(() => (heard += step));
    push('office-overlay:file-changed', {});
    assert.equal(heard, 11);
  });
}

test('the sign-in page of Google gets what it misses, other pages nothing', async () => {
  const script = await bridgeScript('signIn');
  const visit = (hostname: string, chrome: object) => {
    const context = createContext({ location: { hostname }, chrome, performance });
    runInContext(script, context);
    runInContext(script, context);
    return Object.keys(chrome);
  };
  assert.deepEqual(visit('accounts.google.com', {}), ['loadTimes', 'csi', 'app']);
  assert.deepEqual(visit('accounts.google.com', { loadTimes: 1 }), ['loadTimes']);
  assert.deepEqual(visit('accounts.google.com.evil.example', {}), []);
});
