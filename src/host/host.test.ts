/*
 * Drives a real headless browser through one host and a main window that many of the tests share,
 * with pages and a picture served from a table in memory. Scripts run inside the page, handlers
 * and listeners on the host's side record what arrives, and the tests compare the two. Handlers,
 * the main page's document and its list of pushes carry over from test to test, so their order
 * matters. The last test kills the page processes, which is why it stands at the end.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { after, before, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { type Host, type HostOptions, type Off, openHost, type Question, type Window } from './index.ts';
import { messageBox } from './window/messageBox.ts';
import { openPageServer } from './window/pageServer.ts';
import type { HostWindow } from './window/window.ts';

/** Gives the page the whole link, so that tests can speak for a page. */
const bridge = 'globalThis.link = link;';
/**
 * Listens for pushes from its first script on. The inline frame tells its parent what it sees of
 * the link and of toMainProcess; with neither in reach that is 'undefinedundefined'.
 */
const page = `<!doctype html><title>page</title><body>
  <script>globalThis.heard = []; link.on('push', (...values) => heard.push(values));</script>
  <iframe srcdoc="<script>parent.postMessage(typeof link + typeof toMainProcess, '*')</script>"></iframe>`;
/**
 * The unusual size serves as proof: the media test expects a natural width of 7 and a height of 5.
 */
const picture = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>');

/**
 * Pages are found by their path, because serve strips the origin first, while media is found by
 * its whole address. What isn't listed gets a 404.
 */
const files: Record<string, (range?: string) => Response> = {
  '/page.html': () => new Response(page, { headers: { 'content-type': 'text/html' } }),
  '/frame.html': () => new Response('<!doctype html>', { headers: { 'content-type': 'text/html' } }),
  'quorvane-media://local/a%20b.svg': (range) =>
    new Response(picture, { status: range ? 206 : 200, headers: { 'content-type': 'image/svg+xml' } }),
};
const served: string[] = [];

/**
 * The folder is unique to this run, so its path also tells this browser's processes from those of
 * other browsers when the last test looks for them.
 */
const profile = mkdtempSync(join(tmpdir(), 'host-'));
const options = (more: Partial<HostOptions> = {}): HostOptions => ({
  browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
  profile,
  headless: true,
  serve: (address, range) => {
    served.push(address);
    return files[address.replace('http://quorvane.localhost', '')]?.(range) ?? new Response(null, { status: 404 });
  },
  log: (message, detail) => console.error(message, detail),
  ...more,
});

/** The next event, as its arguments. */
const next = <A extends unknown[]>(subscribe: (listener: (...args: A) => void) => Off) =>
  new Promise<A>((resolve) => {
    // The listener takes itself off at its first event. A subscribe that called it before
    // returning would fail, since off has no value until then.
    const off = subscribe((...args) => {
      off();
      resolve(args);
    });
  });

let host: Host;
let main: Window;
const questions: Question[] = [];
before(async () => {
  // push returns the new length, so the first question is answered with 0 and the second with 1.
  // The question test counts on being the first to ask.
  const answer = (question: Question) => questions.push(question) - 1;
  host = await openHost(options({ answer }));
  main = await host.open('/page.html', { bridge, args: ['--one', '--two'] });
});
after(async () => {
  await host.quit();
  // Goes after the quit, because the browser writes into this folder while it runs. The retries
  // allow for files that still change during the removal.
  rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
});

test('a page gets answers, also to nothing, and errors with code and detail', async () => {
  host.handle('echo', (from, ...args) => [from === main, args.length, ...args]);
  host.handle('nothing', () => undefined);
  host.handle('fail', () => {
    throw Object.assign(new Error('没有'), { code: 'NONE', detail: { left: 2 } });
  });
  // typeof is taken in the page, so the test learns what the page itself received and not what the
  // way back through run made of it.
  const answers = await main.run(`Promise.all([
    link.invoke('echo', null, { __proto__: null, text: '\\u2028"' }, undefined),
    link.invoke('nothing').then((value) => typeof value),
    link.invoke('fail').catch(({ message, code, detail }) => [message, code, detail]),
    link.invoke('nobody').catch(({ code }) => code),
    link.args,
  ])`);
  // Three values were sent after the channel, but the trailing undefined doesn't arrive, so the
  // handler counts 2. The object made without a prototype comes back as an ordinary one, which the
  // strict comparison would otherwise reject.
  assert.deepEqual(answers, [
    [true, 2, null, { text: '\u2028"' }],
    'undefined',
    ['没有', 'NONE', { left: 2 }],
    'CHANNEL_NOT_HANDLED',
    ['--one', '--two'],
  ]);
});

test('messages and pushes need no answer; who unsubscribed hears nothing more', async () => {
  const told = next<unknown[]>((listener) => host.handle('tell', (_from, ...args) => listener(...args)));
  // Unsubscribing twice must do no harm, and it happens before anything is pushed, so 'gone' may
  // never turn up in the list.
  await main.run(`link.send('tell', 1, 2); const off = link.on('push', () => heard.push('gone')); off(); off();`);
  assert.deepEqual(await told, [1, 2]);
  main.send('push', { a: 1 }, 'b');
  // One push with two values makes one entry of two. The comparison covers the whole list, so no
  // earlier test may push to this window.
  assert.deepEqual(await main.run('heard'), [[{ a: 1 }, 'b']]);
});

test('a push waits for a page that is loading', async () => {
  const window = await host.open({ html: '<!doctype html>' }, { bridge });
  const started = next((listener) => host.handle('started', listener));
  // The page reports 'started' while it is still being parsed, but listens for 'early' only in the
  // deferred script, which runs after parsing. A push sent in between has to be held back, or
  // nobody would hear it.
  const html = `<script>link.send('started')</script><img src="/slow"><script defer src="data:,
    link.on('early', (value) => link.send('heard', value))"></script>`;
  const heard = next<unknown[]>((listener) => host.handle('heard', (_from, value) => listener(value)));
  const loaded = window.load({ html });
  await started;
  window.send('early', 'bird');
  assert.deepEqual(await heard, ['bird']);
  await loaded;
  await window.close();
});

test('that a page is left is told before the next one speaks', async () => {
  const window = await host.open({ html: '<!doctype html>' }, { bridge });
  const order: string[] = [];
  window.on('navigated', () => order.push('navigated'));
  host.handle('speak', (_from, word) => order.push(word));
  // Each page speaks in its very first script, so a 'navigated' that came late would stand behind
  // the word in the shared list.
  for (const word of ['one', 'two']) await window.load({ html: `<script>link.send('speak', '${word}')</script>` });
  assert.deepEqual(order, ['navigated', 'one', 'navigated', 'two']);
  await window.close();
});

test('a notice is shown, whatever its text, and tells of its click and its end', async () => {
  const events: string[] = [];
  const note = (event: string) => () => void events.push(event);
  // Characters that can end a string or a script element early when they get into page code
  // unescaped.
  const notice = { title: `"'</script>`, body: '\u2028\n`', clicked: note('clicked'), closed: note('closed') };
  // The notice comes from the first living window, which is this one. Its class is replaced by one
  // that keeps the object, because the click below has to be dispatched on the notice itself.
  await main.run(`globalThis.Notification = class extends Notification {
    constructor(...words) { super(...words); globalThis.notice = this; }
  }`);
  const shown = await host.notify(notice);
  await main.run(`notice.dispatchEvent(new Event('click'))`);
  shown?.close();
  // close returns before the end has been told, hence the polling.
  while (!events.includes('closed')) await wait(10);
  assert.deepEqual(events, ['clicked', 'closed']);
});

test('frames of a page have no way to the main process', async () => {
  // The page's own frame spoke long before anyone listened, so a second one with the same content
  // is added once the listener stands. The other frame shares the page's origin, which lets the
  // page look into its window directly.
  const [inline, sameOrigin] = await main.run<string[]>(`(async () => {
    const frame = document.createElement('iframe');
    const said = new Promise((resolve) => addEventListener('message', ({ data }) => resolve(data), { once: true }));
    frame.srcdoc = document.querySelector('iframe').srcdoc;
    document.body.append(frame);
    const other = document.createElement('iframe');
    other.src = '/frame.html';
    const loaded = new Promise((resolve) => { other.onload = resolve; });
    document.body.append(other);
    await loaded;
    return [await said, typeof other.contentWindow.link + typeof other.contentWindow.toMainProcess];
  })()`);
  assert.deepEqual([inline, sameOrigin], ['undefinedundefined', 'undefinedundefined']);
});

test('a page can neither leave nor open windows, and no request leaves', async (t) => {
  const asked: string[] = [];
  // Takes note of whatever reaches it, so the empty list at the end shows that the addresses were
  // not merely reported as blocked but never requested.
  const outside = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.end();
  }).listen(0, '127.0.0.1');
  t.after(() => outside.close());
  await once(outside, 'listening');
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}/`;
  const inFrame = (attributes: string) =>
    `const frame = document.createElement('iframe'); frame.srcdoc = \`${attributes}\`; document.body.append(frame);`;
  const ways = {
    location: `location.href = '${address}location'`,
    form: `document.body.innerHTML += '<form action="${address}form">'; document.querySelector('form').submit()`,
    frameTop: inFrame(`<script>top.location = '${address}frameTop'</script>`),
  };
  for (const [way, script] of Object.entries(ways)) {
    const blocked = next<[string]>((listener) => main.on('blocked', listener));
    await main.run(`void (() => { ${script} })()`);
    // Submitting a form without fields puts a question mark behind the address: 'form?' has to
    // become 'form' to match.
    assert.equal((await blocked)[0].replace('?', ''), `${address}${way}`);
  }
  // The braces give each script a block of its own, so that frame can be declared again in the
  // same page. No event is awaited for these two attempts; the window count and the request list
  // below cover them.
  await main.run(
    `{ ${inFrame(`<a target=_blank href='${address}frameLink'></a><script>document.links[0].click()</script>`)} }`,
  );
  await main.run(`{ ${inFrame(`<script>open('${address}frameOpen')</script>`)} }`);
  const followed: string[] = [];
  main.on('followed', (where) => followed.push(where));
  // One click, one address.
  await main.run(`document.body.innerHTML += '<a id=link href="${address}link">';
    for (let i = 0; i < 3; i++) document.querySelector('#link').click(); open('${address}open')`);
  while (followed.length === 0) await wait(10);
  // Three clicks and one open make four attempts in one go, and only the first address comes
  // through.
  assert.deepEqual(followed, [`${address}link`]);
  assert.equal(main.address, 'http://quorvane.localhost/page.html');
  // Holds only as long as the tests before this one close the windows they open.
  assert.equal(host.windows.size, 1);
  assert.deepEqual(asked, []);
});

test('only the main process takes a window to another page', async () => {
  const window = await host.open('/page.html', { bridge });
  // A model's reply links to files as if they lay beside the page.
  const link = `document.body.innerHTML = '<a href="report.md">'; document.querySelector('a').click()`;
  // Both attempts resolve against /page.html and so name the same address. What differs is the
  // event: a clicked link is told as followed, a change of location by script as blocked.
  for (const [event, script] of [
    ['followed', link],
    ['blocked', `location.href = 'report.md'`],
  ] as const) {
    const left = next<[string]>((listener) => window.on(event, listener));
    await window.run(`void (() => { ${script} })()`);
    assert.deepEqual(await left, ['http://quorvane.localhost/report.md']);
  }
  assert.equal(await window.run('typeof link.invoke'), 'function');
  const loaded = next((listener) => window.on('loaded', listener));
  // A page made from a blob needs no server. Yet after the next 'loaded' the title is 'page'
  // again, which the blob's bare text doesn't have, so the window shows the served page with its
  // link.
  await window.run(`void (location.href = URL.createObjectURL(new Blob(['text'], { type: 'text/html' })))`);
  await loaded;
  assert.equal(await window.run('document.title + typeof link.invoke'), 'pagefunction');
  await window.close();
});

test('local media loads in pages', async () => {
  const source = 'quorvane-media://local/a%20b.svg';
  const size = await main.run(`new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => resolve([image.naturalWidth, image.naturalHeight]);
    image.onerror = () => reject(new Error('no picture'));
    image.src = '${source}';
  })`);
  assert.deepEqual(size, [7, 5]);
  // The size alone shows that a picture came; this shows that serve was asked for it under its own
  // address, with the space still encoded.
  assert.ok(served.includes(source));
});

test('the page server answers only its own browser', async (t) => {
  const server = await openPageServer((address, range) => new Response(`${address} ${range}`), console.error);
  t.after(() => server.close());
  const port = server.hosts[0]?.split(':').at(-1);
  const { host: mediaHost, pathname } = new URL(server.mediaAddress('quorvane-media://local/a.png?b'));
  // The connection goes to this machine whatever the host header says, so the header alone decides
  // whom a request claims to address.
  const ask = async (host: string, path: string, method = 'GET') => {
    const headers = { host, range: 'bytes=1-' };
    const [response] = await once(request({ port, path, method, headers }).end(), 'response');
    return response.statusCode === 200 ? text(response) : response.statusCode;
  };
  assert.equal(await ask('quorvane.localhost', '/a?b'), 'http://quorvane.localhost/a?b bytes=1-');
  // An open range for media is given an end: from byte 1 through byte 4194304 makes a piece of
  // 4194304 bytes. The range for the page above passes unchanged.
  assert.equal(await ask(mediaHost, `${pathname}?b`), 'quorvane-media://local/a.png?b bytes=1-4194304');
  // Each row spoils one thing: the bare address as host, a foreign host, a media path without what
  // mediaAddress adds, and a method other than GET.
  for (const [host, path, method] of [
    [`127.0.0.1:${port}`, '/a'],
    ['evil.example', pathname],
    [mediaHost, '/local/a.png'],
    ['quorvane.localhost', '/a', 'POST'],
  ] as const) {
    assert.equal(await ask(host, path, method), 403);
  }
});

test('a window keeps its place through hiding and maximising', async () => {
  const bounds = { x: 40, y: 30, width: 640, height: 480 };
  const window = await host.open('/frame.html', { bounds, hidden: true, maximized: true });
  assert.equal(window.state.visible, false);
  await window.show();
  // While the window is maximised, normal still holds the place it was opened with.
  assert.partialDeepStrictEqual(window.state, { visible: true, maximized: true, normal: bounds });
  await window.setBounds({ width: 700 });
  // Setting the width alone ends the maximised state and takes the rest from the normal place: x
  // 40, y 30 and height 480 stay, the width becomes 700.
  assert.partialDeepStrictEqual(window.state, { maximized: false, bounds: { ...bounds, width: 700 } });
  // Other changes of state may be told first, so only one that says fullscreen counts.
  const grown = new Promise<void>((resolve) => window.on('state', ({ fullscreen }) => fullscreen && resolve()));
  await window.run('document.documentElement.requestFullscreen()');
  await grown;
  await window.hide();
  await window.show();
  assert.partialDeepStrictEqual(window.state, { fullscreen: false, visible: true, bounds: { ...bounds, width: 700 } });
  await window.close();
});

test('a question waits for a button, Escape or the end of its window', async () => {
  const question: Question = { kind: 'choose', message: '<继续>?', buttons: ['A', 'B', 'C'], usual: 1, cancel: 0 };
  // The expected answers follow from the question: the focused button is the usual one, 1, Escape
  // gives cancel, 0, and a closed window gives no number at all.
  const ends = [
    [2, (box: Window) => box.run(`document.querySelectorAll('button')[2].click()`)],
    [1, (box: Window) => box.run('document.activeElement.click()')],
    [0, (box: Window) => box.run(`dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))`)],
    [undefined, (box: Window) => box.close()],
  ] as const;
  for (const [expected, act] of ends) {
    const answer = messageBox(async (content, look) => {
      const box = await host.open(content, look);
      assert.equal(await box.run('document.querySelector("h1").textContent'), question.message);
      const { run } = box;
      // The user answers as soon as the box listens.
      box.run = (script) => {
        const running = run.call(box, script);
        // Acts only after the waiting script has been sent. The actions call run as well, but
        // their scripts begin differently, so they don't set off another action.
        if (script.startsWith('answered')) void act(box);
        return running as never;
      };
      return box;
    }, question);
    assert.equal(await answer, expected);
  }
  // A headless host shows no box but passes the question to the answer option, which records it.
  assert.equal(await host.ask(question), 0);
  assert.deepEqual(questions, [question]);
});

test('screen readers say the whole question, in its language', async () => {
  const question: Question = { kind: 'choose', message: 'حذف؟', detail: 'كل الرسائل', buttons: ['نعم'] };
  const answer = messageBox(
    async (content, look) => {
      const box = (await host.open(content, look)) as HostWindow;
      const { nodes } = await box.devtools('Accessibility.getFullAXTree');
      const dialog = nodes.find(({ role }) => role?.value === 'alertdialog');
      assert.deepEqual([dialog?.name?.value, dialog?.description?.value], ['حذف؟', 'كل الرسائل']);
      assert.equal(await box.run('document.documentElement.lang + document.documentElement.dir'), 'arrtl');
      // Closes the box only after messageBox has been handed it; with no button pressed, the
      // answer is undefined.
      setTimeout(() => box.close());
      return box;
    },
    question,
    'ar',
  );
  assert.equal(await answer, undefined);
});

test('the system lends displays and the clipboard', async () => {
  assert.equal(host.system.screens().filter(({ primary }) => primary).length, 1);
  assert.equal(await host.system.clipboard.write({ text: '"一"' }), true);
  assert.equal((await host.system.secrets).available(), false);
  // Without an openAddress option, a headless host answers false and opens nothing.
  assert.equal(await host.system.openAddress('https://example.com'), false);
});

test('a page whose process died comes back, and a window opens meanwhile', async () => {
  const crashed = next((listener) => main.on('crashed', listener));
  const processes = execFileSync('ps', ['-axo', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  for (const line of processes) {
    // The browser's own process names the profile too, so the renderer type is needed to spare it.
    // Each line begins with the process number, and parseInt stops reading behind it.
    if (line.includes('--type=renderer') && line.includes(profile)) process.kill(Number.parseInt(line, 10), 'SIGKILL');
  }
  await crashed;
  const other = await host.open({ html: '<title>other</title>' });
  assert.equal(await other.run('document.title'), 'other');
  await other.close();
  await assert.rejects(other.run('1'), { code: 'WINDOW_CLOSED' });
  // Sending to a page that has died must not throw.
  main.send('push', 'nobody hears this');
  await main.reload();
  host.handle('alive', () => 'yes');
  // An answer proves that the reloaded page has its link again, and that it reaches a handler
  // added after the crash.
  assert.equal(await main.run(`link.invoke('alive')`), 'yes');
});
