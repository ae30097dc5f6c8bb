/*
 * Checks the bridge from outside, over real HTTP on the loopback address, and two helpers by
 * calling them directly. The bridge tests start a server through `open`, which also stops it when
 * the test ends. Most cases stand in tables of input and expected answer that a loop sends one
 * after the other. Preview requests go through `get`, which sends the path unchanged and carries
 * no token. Time is handed in as a function or a number, so nothing has to wait.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { record } from '../../base/loose.ts';
import { WorkflowBridgeServer } from './bridge.ts';
import { checkExternalBrowserPolicy } from './externalBrowser.ts';
import { aggregateRealtimeTasks } from './liveTasks.ts';

/**
 * Gives each test a server of its own, so routes and previews of one test can't show up in
 * another. `now` becomes the clock that ages previews.
 */
async function open(context: TestContext, now?: () => number) {
  const bridge = new WorkflowBridgeServer(silentLog, now);
  const { port, token } = await bridge.start();
  context.after(() => bridge.stop());
  // Sends the right token unless other headers are given. Those replace the default completely,
  // which is how the refusal of a wrong token is tried.
  const send = async (path: string, body: string, headers = { authorization: `Bearer ${token}` }) => {
    const answer = await fetch(`${bridge.getBaseUrl()}${path}`, { method: 'POST', body, headers });
    return [answer.status, record(await answer.json())] as const;
  };
  return { bridge, port, send };
}

test('hands objects to the feature that answers the road, and nothing else', async (context) => {
  const { bridge, send } = await open(context);
  bridge.route('/echo', ({ body }) => ({ status: 200, body: { ok: true, body } }));
  // The thrown text must not reach the caller: the table expects only `internal_error` for this
  // road.
  bridge.route('/broken', () => {
    throw new Error('secret');
  });
  // A blank body counts as an empty object, while broken JSON and an array are refused with
  // different errors. The long body is 32 MiB and one byte, just past the limit.
  for (const [path, body, status, answer] of [
    ['/echo', ' ', 200, { ok: true, body: {} }],
    ['/echo', '{"a":1}', 200, { ok: true, body: { a: 1 } }],
    ['/echo', '{', 400, { ok: false, error: 'invalid_json' }],
    ['/echo', '[]', 400, { ok: false, error: 'body_must_be_object' }],
    ['/echo', 'x'.repeat(32 * 2 ** 20 + 1), 413, { ok: false, error: 'payload_too_large' }],
    ['/broken', '', 500, { ok: false, error: 'internal_error' }],
    ['/nowhere', '', 404, { ok: false, error: 'not_found' }],
  ] as const) {
    assert.deepEqual(await send(path, body), [status, answer]);
  }
  // Uses a road that exists, so the 401 can only come from the token.
  assert.equal((await send('/echo', '', { authorization: 'Bearer x' }))[0], 401);
});

/** `fetch` takes ".." out of addresses. */
const get = (port: number, path: string, method = 'GET') =>
  new Promise<{ status: number | undefined; length: string | undefined; text: string }>((resolve, reject) => {
    request({ port, host: '127.0.0.1', path, method }, (answer) => {
      let text = '';
      answer.on('data', (chunk) => {
        text += chunk;
      });
      answer.on('end', () => resolve({ status: answer.statusCode, length: answer.headers['content-length'], text }));
    })
      .on('error', reject)
      .end();
  });

test('shows a page with what lies beside it, but nothing hidden and nothing outside', async (context) => {
  // The closure given to `open` reads this variable at each call, so assigning to it later moves
  // the bridge's clock.
  let now = 0;
  const { bridge, port } = await open(context, () => now);
  const home = mkdtempSync(join(tmpdir(), 'preview-'));
  const folder = join(home, 'site');
  mkdirSync(join(folder, '.ssh'), { recursive: true });
  for (const [path, content] of [
    ['site/my page.html', 'page'],
    ['site/style.css', 'css'],
    ['site/.ssh/id', 'key'],
    ['site/.env', 'key'],
    ['outside.txt', 'key'],
  ] as const) {
    writeFileSync(join(home, path), content);
  }
  // Two links that must fail for different reasons. `link.txt` leads out of the folder and gets a
  // 403. `open` stays inside but leads to a hidden folder under a harmless name, so it gets the
  // same 404 as a file that isn't there.
  symlinkSync(join(home, 'outside.txt'), join(folder, 'link.txt'));
  symlinkSync(join(folder, '.ssh'), join(folder, 'open'));
  const { token, url } = bridge.registerArtifactPreview(join(folder, 'my page.html'));
  assert.ok(url.endsWith(`/preview/${token}/my%20page.html`));
  const root = `/preview/${token}`;
  // The encoded paths show that decoding comes before the checks: `%2eenv` is found to be hidden,
  // and `..%2foutside.txt` to lie outside. The last token is one digit short, so its path doesn't
  // count as a preview and the bridge asks for its own token: 401 instead of 404.
  for (const [path, status, text] of [
    [new URL(url).pathname, 200, 'page'],
    [root, 200, 'page'],
    [`${root}/style.css?v=1`, 200, 'css'],
    [`${root}/.ssh/id`, 404, 'preview_file_not_found'],
    [`${root}/open/id`, 404, 'preview_file_not_found'],
    [`${root}/%2eenv`, 404, 'preview_file_not_found'],
    [`${root}/../outside.txt`, 403, 'preview_path_outside_root'],
    [`${root}/..%2foutside.txt`, 403, 'preview_path_outside_root'],
    [`${root}/link.txt`, 403, 'preview_symlink_outside_root'],
    [`${root}/%zz`, 400, 'invalid_preview_path'],
    [`${root}/none.png`, 404, 'preview_file_not_found'],
    [`/preview/${token.slice(1)}`, 401, 'unauthorized'],
  ] as const) {
    const answer = await get(port, path);
    assert.equal(answer.status, status, path);
    assert.ok(answer.text.includes(text), `${path}: ${answer.text}`);
  }
  // `HEAD` tells the length of "page", 4 bytes, but sends no content.
  assert.deepEqual(await get(port, root, 'HEAD'), { status: 200, length: '4', text: '' });
  // 25 hours, one more than a preview lives.
  now = 25 * 60 * 60_000;
  assert.match((await get(port, root)).text, /preview_not_found_or_expired/);
  assert.throws(() => bridge.registerArtifactPreview(join(folder, 'style.css')), { code: 'PREVIEW_NOT_HTML' });
});

test('an agent drives a browser of its own only where no rule for sites would be passed by', () => {
  const enforce = ({ url }: { readonly url: string }) => {
    if (url.includes('bank')) throw Object.assign(new Error('No'), { code: 'BROWSER_POLICY_DENIED' });
  };
  // With entries and restrictions both present, a call without an address is refused. The two
  // cases that switch one of them off show that both are needed.
  const rules = { hasEntries: () => true, hasRestrictions: () => true, enforce };
  assert.equal(checkExternalBrowserPolicy(undefined), null);
  assert.equal(checkExternalBrowserPolicy({ ...rules, hasEntries: () => false }), null);
  assert.equal(checkExternalBrowserPolicy({ ...rules, hasRestrictions: () => false }), null);
  assert.equal(checkExternalBrowserPolicy(rules)?.reason, 'site_policy_requires_embedded_browser');
  // With an address, `enforce` alone decides. The restrictions in `rules` don't matter then, so a
  // site it lets pass gives null.
  assert.equal(checkExternalBrowserPolicy(rules, 'https://news.example'), null);
  assert.equal(checkExternalBrowserPolicy(rules, 'https://bank.example')?.reason, 'site_policy_denied');
});

test('what goes on stands in one list, also when one source fails', async () => {
  const sources = {
    listRuns: async () => [
      { id: 'wfrun_1234567', workflowId: 'w', status: 'waiting_human', startedAt: 1 },
      { id: 'wfrun_2', workflowId: 'w', workflowName: 'Report', status: 'cancelled', startedAt: 2, completedAt: 5 },
    ],
    // Fails on purpose. No item of the board is expected below, but those of the other two sources
    // are.
    listKanbanTasks: () => Promise.reject(new Error('offline')),
    listScheduledJobs: async () => [{ id: 'j', enabled: false, prompt: 'Look' }],
  };
  // The 9 stands for the current time and turns up as `updatedAt` of the job, which has never
  // fired.
  const items = await aggregateRealtimeTasks(sources, silentLog, 9);
  // The runs are given oldest first and expected newest first, with the job after them. The run
  // without a name is called by the last six characters of its id, `234567`. A cancelled run
  // counts as failed, and one that waits for a person as running.
  assert.deepEqual(
    items.map(({ detail, id, name, rawStatus, status, updatedAt }) => [id, name, status, rawStatus, detail, updatedAt]),
    [
      ['wf:wfrun_2', 'Report', 'failed', 'cancelled', undefined, 5],
      ['wf:wfrun_1234567', '工作流运行 234567', 'running', 'waiting_human', '等待人工确认', 1],
      ['cron:j', '定时任务', 'pending', 'paused', 'Look', 9],
    ],
  );
});
