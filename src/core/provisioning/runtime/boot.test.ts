/*
 * Plays the start of the application with RuntimeProvisioning against a real cloud server on this
 * computer, whose feed offers small runtimes. The tests look at whether a start had to show the
 * installation, which states were reported and which folder holds the runtime afterwards. A
 * restart keeps the user's data and gets everything else anew. All tests share one cloud, so a
 * version published by one of them stays there for those that follow.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { publishRuntime } from '../../../../tools/publishRuntime.ts';
import { silentLog } from '../../../base/log/log.ts';
import { runtimeResourcesPath } from '../../../base/places/resources.ts';
import type { RuntimeInstallState } from '../../../bridge/requests/runtimeBoot.ts';
import { RuntimeProvisioning } from './boot.ts';
import { PLATFORM, writeSmallRuntime } from './testing/smallRuntime.ts';

const scratch = mkdtempSync(join(tmpdir(), 'runtime-boot-'));
const newFolder = () => mkdtempSync(join(scratch, 'x-'));
/**
 * Set only in before, so open, which reads its address for the default feed, can be called only
 * inside a test.
 */
let cloud: Cloud;

const publish = (version: string) =>
  publishRuntime(writeSmallRuntime(newFolder(), { version }), join(scratch, 'cloud', 'runtimes'), {
    ...{ platform: PLATFORM, version, appVersion: '1.0.0' },
  });

// The runtime is published first, so the feed exists when the server starts. Port 0 lets the
// system choose a free one.
before(async () => {
  await publish('1.0.0');
  cloud = await startCloud({ folder: join(scratch, 'cloud'), port: 0 });
});
after(async () => {
  await cloud.close();
  rmSync(scratch, { recursive: true, force: true });
});

/** The application as it starts; `restart` is the same one later, in a build that was made with this runtime. */
function open({
  feed = `${cloud.url}/cdn/runtimes/runtime-feed.json`,
  userDataDir = newFolder(),
  made = '1.0.0',
  trouble = '',
  retryDelaysMs = [] as readonly number[],
} = {}) {
  // New for each start, as if the application had been replaced, while userDataDir is handed on by
  // restart.
  const resourcesDir = newFolder();
  if (feed) {
    writeFileSync(join(resourcesDir, 'runtime-feed.json'), JSON.stringify({ manifestUrl: feed, runtimeVersion: made }));
  }
  const installation = { isPackagedApp: true, resourcesDir, userDataDir, shellVersion: '1.0.0' };
  const states: RuntimeInstallState[] = [];
  let shown = 0;
  const boot = new RuntimeProvisioning({
    ...{ installation, log: silentLog, retryDelaysMs, onState: (state) => states.push(state) },
    // Trouble shows only when the runtime wasn't just unpacked from a verified archive. So a
    // damaged runtime fails its check, while the one installed in its place passes.
    verify: async (_directory, { archiveVerified }) => {
      if (trouble && !archiveVerified) throw new Error(trouble);
      return { issues: [] };
    },
  });
  return {
    boot,
    installation,
    states,
    // A function, because the count still changes after open has returned.
    shown: () => shown,
    start: () =>
      boot.start(async () => {
        shown += 1;
      }),
    // The feed and the user's data stay the same. The trouble has its own default here, so it
    // isn't inherited from the first start.
    restart: (version = made, trouble = '') => open({ feed, userDataDir, made: version, trouble }),
  };
}

test('the first start installs the runtime, later ones only look for it', async () => {
  const first = open();
  await first.start();
  assert.deepEqual([first.shown(), first.boot.state().status], [1, 'ready']);
  const runtime = runtimeResourcesPath(first.installation);
  // The runtime must come from the installation, not from the folder that the application brought
  // with it.
  assert.notEqual(runtime, first.installation.resourcesDir);
  const second = first.restart();
  await second.start();
  assert.equal(second.shown(), 0);
});

// One loss inside the runtime, one of its whole content, and one of the record without which
// activeRuntime finds nothing in force.
for (const lost of ['vendor/node', 'vendor', 'installed.json']) {
  test(`a runtime that has lost its ${lost} is installed anew before anything needs it`, async () => {
    const first = open();
    await first.start();
    const runtime = runtimeResourcesPath(first.installation);
    rmSync(join(runtime, lost), { recursive: true });
    const second = first.restart();
    await second.start();
    assert.equal(second.shown(), 1);
    const fresh = runtimeResourcesPath(second.installation);
    // The new runtime gets a folder of its own; neither the damaged one nor the application's own
    // folder may be the answer.
    assert.ok(![runtime, second.installation.resourcesDir].includes(fresh));
  });
}

test('a repair without a network doesn’t keep anybody waiting', async () => {
  // The second delay is an hour, so the test would hang if a repair went through all the retries
  // as a start may.
  const { boot, states } = open({ feed: 'http://127.0.0.1:65535/feed.json', retryDelaysMs: [1, 3_600_000] });
  const { signal } = new AbortController();
  await assert.rejects(boot.reinstallForRepair({ signal, onProgress: () => {} }), /fetch failed/);
  // States without a retry drop out and repeated ones count once, so only the first attempt may
  // ever have been announced.
  assert.deepEqual([...new Set(states.flatMap(({ retry }) => retry?.attempt ?? []))], [1]);
});

test('without a feed nothing is downloaded', async () => {
  const { boot, shown, start } = open({ feed: '' });
  await start();
  assert.deepEqual([shown(), boot.canReinstall()], [0, false]);
});

// The last value is how many failures there must be in the end: giving up adds none, trying again
// adds one.
for (const [what, goOn, tries] of [
  ['open the application without it', 'cancel', 1],
  ['try again', 'retryNow', 2],
] as const) {
  test(`when it can’t be had, people can ${what}`, async () => {
    // With no retry delays by default, a further attempt comes only from the call below.
    const { boot, start, states } = open({ feed: 'http://127.0.0.1:1/feed.json' });
    const started = start();
    const failures = () => states.filter(({ status }) => status === 'failed').length;
    const failed = async (times: number) => {
      while (failures() < times) await new Promise((resolve) => setTimeout(resolve, 5));
      // One more turn of the event loop lets the code that follows the report run before the test
      // answers it.
      await new Promise((resolve) => setImmediate(resolve));
    };
    await failed(1);
    boot[goOn]();
    await failed(tries);
    // After retryNow, the second failure waits for an answer as well, and started would not settle
    // without one.
    boot.cancel();
    await started;
    assert.equal(failures(), tries);
  });
}

test('a new version of the application gets its runtime while people work, for the next start', async () => {
  const old = open();
  await old.start();
  await publish('1.1.0');
  // Same user data, but a build made with 1.1.0, while the installed runtime is still 1.0.0.
  const updated = old.restart('1.1.0');
  await updated.start();
  // The older runtime still serves for this start, so nobody has to wait; lookAfter then brings
  // the new one.
  assert.equal(updated.shown(), 0);
  const before = runtimeResourcesPath(updated.installation);
  await updated.boot.lookAfter();
  assert.notEqual(runtimeResourcesPath(updated.installation), before);
});

// Both cases fail the same check and differ only in the message, which decides whether a new
// runtime is fetched.
for (const [what, trouble, isReplaced] of [
  ['no longer works is replaced', 'vendor/node is damaged', true],
  ['the system keeps from starting stays: another one would be kept, too', 'spawn /x/quorvane UNKNOWN', false],
] as const) {
  test(`while people work, a runtime that ${what}`, async () => {
    const first = open();
    await first.start();
    const before = runtimeResourcesPath(first.installation);
    const { boot, installation, shown, start } = first.restart('1.0.0', trouble);
    await start();
    await boot.lookAfter();
    // Counted after lookAfter, so neither the start nor the replacement may have shown the
    // installation.
    assert.equal(shown(), 0);
    assert.equal(runtimeResourcesPath(installation) !== before, isReplaced);
  });
}
