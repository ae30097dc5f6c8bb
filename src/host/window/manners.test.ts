/*
 * Drives one headless browser through the host's API and checks how its windows behave towards the
 * user: closing, title, context menu, editing, clipboard, drops and keys. The tests share one host
 * and one window and run in order, so each finds the page as the one before left it. The closing
 * test opens a window of its own, since that one ends up closed. The last test leaves the shared
 * page in an endless loop, so a test that needs its scripts can't come after it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { type ContextClick, type Host, openHost } from '../index.ts';
import type { HostWindow } from './window.ts';

/**
 * Its own size is 7 by 5, while the page shows it at 70 by 50, so the clipboard test can tell
 * which of the two was copied.
 */
const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>';
/**
 * Everything sits at fixed places because the tests click by coordinates: (10, 10) hits the field,
 * (30, 70) the linked picture, (400, 300) neither.
 */
const page = `<!doctype html><title>page</title><body style="margin:0">
  <input value="old" style="position:fixed;left:0;top:0;width:100px;height:30px">
  <a href="https://example.com/"><img src="/picture.svg" style="position:fixed;left:0;top:50px;width:70px;height:50px"></a>`;
const profile = mkdtempSync(join(tmpdir(), 'host-'));
let host: Host;
let window: HostWindow;
before(async () => {
  host = await openHost({
    browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    profile,
    headless: true,
    // Whatever doesn't end in ".svg" gets the page with status 200, even "/none.png" in the
    // picture test.
    serve: (address) =>
      address.endsWith('.svg')
        ? new Response(picture, { headers: { 'content-type': 'image/svg+xml' } })
        : new Response(page, { headers: { 'content-type': 'text/html' } }),
  });
  window = (await host.open('/page.html', { bridge: '' })) as HostWindow;
});
after(async () => {
  await host.quit();
  // The browser writes to its profile while it runs, so the directory goes only after quit.
  rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
});

async function click(x: number, y: number, button: 'left' | 'right' = 'left'): Promise<void> {
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await window.devtools('Input.dispatchMouseEvent', { type, x, y, button, clickCount: 1 });
  }
}

test('the user’s wish to close a window is up to the main process', async () => {
  // A promise settles only once, so the second round below needs a fresh one.
  let isAsked = Promise.withResolvers<void>();
  let answer = false;
  const guarded = (await host.open('/page.html')) as HostWindow;
  guarded.mayClose = async () => {
    isAsked.resolve();
    return answer;
  };
  // A new document starts without being held open, so this also checks that the guard is set again
  // after a reload.
  await guarded.reload();
  // As the browser does it for the user.
  const close = async () => void guarded.devtools('Page.close').catch(() => {});
  // The close command itself isn't awaited; being asked is the sign that it arrived.
  await Promise.all([isAsked.promise, close()]);
  // The window still runs scripts, so the refusal kept it open.
  assert.equal(await guarded.run('document.title'), 'page');
  await guarded.reload();
  isAsked = Promise.withResolvers();
  answer = true;
  const closed = new Promise<void>((resolve) => guarded.on('closed', resolve));
  await Promise.all([isAsked.promise, close(), closed]);
});

test('the title can be read and set', async () => {
  await window.setTitle('【需要确认】page');
  assert.equal(window.title, '【需要确认】page');
  await window.run(`document.title = 'other'`);
  const title = () => window.title;
  // A script that changes the title raises no event the page listens to; its look once a second
  // finds the change, so the new title may take that long.
  while (title() !== 'other') await wait(50);
});

test('a right click tells what lies there, and shows a menu of ours', async () => {
  // In Promise.all below this subscribes before the click is sent, so the event can't be missed.
  const clicked = () => new Promise<ContextClick>((resolve) => window.on('context', resolve));
  const [onPicture] = await Promise.all([clicked(), click(30, 70, 'right')]);
  assert.partialDeepStrictEqual(onPicture, {
    link: { address: 'https://example.com/' },
    media: { kind: 'image', address: 'http://quorvane.localhost/picture.svg' },
    isEditable: false,
  });
  await window.run(`document.querySelector('input').select()`);
  const [inField] = await Promise.all([clicked(), click(10, 10, 'right')]);
  assert.partialDeepStrictEqual(inField, { x: 10, y: 10, selection: 'old', isEditable: true });

  const items = [{ id: 'a', label: 'A' }, 'separator', { id: 'b', label: 'B' }] as const;
  // The answer comes wrapped in an object: returned bare, an async function would wait for it, and
  // the menu would have to be answered before the test could press a key.
  const open = async () => {
    const answer = window.menu(items, inField);
    // Until the menu has taken the focus from the field, key presses would go into the field.
    while (await window.run(`document.activeElement.matches('input')`)) await wait(10);
    return { answer };
  };
  const { answer: chosen } = await open();
  const press = (key: string, text?: string) =>
    window.devtools('Input.dispatchKeyEvent', { type: 'keyDown', key, code: key, ...(text && { text }) });
  for (const key of ['ArrowDown', 'ArrowDown']) await press(key);
  await press('Enter', '\r');
  assert.equal(await chosen, 'b');
  const { answer: none } = await open();
  // A click beside the menu ends it without a choice.
  await click(400, 300);
  assert.equal(await none, undefined);
});

test('editing commands and the clipboard work together', async () => {
  const value = () => window.run<string>(`document.querySelector('input').value`);
  await host.system.clipboard.write({ text: 'new' });
  await window.run(`document.querySelector('input').focus()`);
  // Order matters: with everything selected, the paste replaces "old" instead of adding to it, and
  // a single undo brings it back.
  for (const command of ['selectAll', 'paste'] as const) await window.edit(command);
  assert.equal(await value(), 'new');
  await window.edit('undo');
  assert.equal(await value(), 'old');
});

test('a picture of the page goes to the clipboard, whatever its format', async () => {
  // The page reads the clipboard itself below, which the browser allows only with permission.
  await window.devtools('Browser.grantPermissions', { permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'] });
  const picture = await window.resource('http://quorvane.localhost/picture.svg');
  assert.equal(await host.system.clipboard.write({ picture }), true);
  // An SVG went in, but getType rejects unless the clipboard holds a PNG, so this proves the
  // conversion as well as the size.
  const size = await window.run(`navigator.clipboard.read().then(async ([item]) => {
    const { width, height } = await createImageBitmap(await item.getType('image/png'));
    return [width, height];
  })`);
  assert.deepEqual(size, [7, 5]);
  await assert.rejects(window.resource('http://quorvane.localhost/none.png'));
  assert.equal((await window.resource('data:,a%20b')).toString(), 'a b');
});

test('what is dropped beside its place, and the browser’s own keys, change nothing', async () => {
  // dispatchEvent gives false once a cancelable event was prevented, so the negated results are
  // true where the page's manners refused. The first entry is false because the page's own
  // listener saw Ctrl+T before it was refused; the last is false because Ctrl+C stays allowed. A
  // file is refused even over the text field.
  const refused = await window.run(`(() => {
    const transfer = new DataTransfer();
    transfer.items.add(new File(['x'], 'x.txt'));
    const options = { bubbles: true, cancelable: true, dataTransfer: transfer };
    const drop = (target) => !target.dispatchEvent(new DragEvent('drop', options));
    const key = (key) => !document.body.dispatchEvent(
      new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }));
    const field = document.querySelector('input');
    // The page has its say first.
    let wasPrevented = true;
    window.addEventListener('keydown', (event) => { wasPrevented = event.defaultPrevented; }, { once: true });
    key('t');
    return [wasPrevented, drop(document.body), drop(field), key('n'), key('p'), key('c')];
  })()`);
  assert.deepEqual(refused, [false, true, true, true, true, false]);
});

test('a page that hangs holds up neither the clipboard nor notices', async () => {
  // This call can't settle while the loop runs, so it isn't awaited, and its failure at quit is
  // swallowed.
  void window.run('for (;;);').catch(() => {});
  assert.equal(await host.system.clipboard.write({ text: 'x' }), false);
});
