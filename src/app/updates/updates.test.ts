/*
 * Exercises the downloaded code's whole life against real folders and a local HTTP server: a
 * version is published into the served feed, checked and installed under a root, then picked, run
 * and judged as successive starts would do it. No picked code is executed; a test compares its
 * text and calls the health marks that a real run would have left. What one start learns reaches
 * the next only through the files in the root. The feed and the record of requests are shared by
 * all tests, so these have to run one after the other, and an offer stays up until the next
 * publish replaces it.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { sha256Hex } from '../../base/digest.ts';
import { createHealth, evaluateLastRun, readActive, readState, saveState } from '../boot/hotHealth.ts';
import { contentHash, MAIN_ENTRY } from '../boot/hotVersions.ts';
import { pickHotCode } from '../boot/pickHotCode.ts';
import { portablePathProblem } from './installHotVersion.ts';
import { ABI, groupOf, keys, PRESET, type Publication, publishVersion } from './testing/publishVersion.ts';
import { createUpdater } from './updater.ts';

/**
 * Stands for the installed application. Offers have to be newer than 1.0.0 and stay below 2.0.0,
 * and their `shellAbi` and `preset` have to match these values.
 */
const shell = { version: '1.0.0', abi: ABI, preset: PRESET };
const newFolder = () => mkdtempSync(join(tmpdir(), 'updates-'));

/** Serves `feed`; what is asked for stands in `asked`. */
const feed = newFolder();
/**
 * One list for all tests: whoever compares it has to empty it first.
 */
const asked: string[] = [];
const server = createServer(({ url = '' }, response) => {
  // The leading slash and a query go, so `/main-1.2.0.tar.gz?x` is looked up, and noted, as
  // `main-1.2.0.tar.gz`. Requests that end in a 404 are noted as well.
  const name = url.slice(1).replace(/\?.*/, '');
  asked.push(name);
  if (existsSync(join(feed, name))) response.end(readFileSync(join(feed, name)));
  else response.writeHead(404).end();
}).listen(0, '127.0.0.1');
// Port 0 lets the system choose a free one, which `address()` below knows only once the server
// listens.
await new Promise((resolve) => server.once('listening', resolve));
// `close` only stops new connections; those that `fetch` keeps open would hold the process back,
// so they are cut.
after(() => server.close().closeAllConnections());
const feedUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/hot-manifest.json`;

/**
 * The main file names the version and so differs each time, while worker and page stay the same
 * unless `page` is given. `more` is spread last and may replace even `version`: the files then
 * still name the one passed first.
 */
const publish = (version: string, more: Partial<Publication> = {}, page = 'a page') =>
  publishVersion(feed, {
    version,
    groups: {
      main: groupOf(newFolder(), { 'app/main.cjs': `main of ${version}`, 'app/worker.cjs': 'a worker' }),
      renderer: groupOf(newFolder(), { 'index.html': page }),
    },
    ...more,
  });

/** As the loader does at a start. */
function startIn(root: string, skip: readonly string[] = []) {
  // `code` is the text of the main file that was picked, or `installed` when no downloaded version
  // may run. `why` lists the versions passed over, each with its reason. The updater learns what
  // runs from the same pick, as an offer is judged against that, too.
  const { active, mainCode, rejected } = pickHotCode(root, shell, keys.publicKey, { skip });
  return {
    active,
    code: mainCode?.toString() ?? 'installed',
    why: rejected.map(({ version, reason }) => `${version} ${reason}`),
    health: createHealth(root, active?.version),
    updater: createUpdater({ root, shell, publicKey: keys.publicKey, ...(active && { running: active }) }),
  };
}
/**
 * Goes through a start of its own, so each check has a fresh updater and knows only what the
 * root's files say.
 */
const check = (root: string) => startIn(root).updater.check({ feedUrl });

/** One that started well and was quit. */
function runWell(root: string) {
  // The order matters: `confirm` is what later lets a version crash without being given up at
  // once, and the clean exit keeps this run from counting as a crash.
  const started = startIn(root);
  started.health.markLaunched();
  started.health.confirm();
  started.health.markCleanExit();
  return started;
}

/**
 * Leaves 1.2.0 as current and 1.1.0 as previous, both confirmed, so that there is something good
 * to fall back to. The feed still offers 1.2.0 afterwards, which several tests rely on.
 */
async function withTwoVersions() {
  const root = newFolder();
  for (const version of ['1.1.0', '1.2.0']) {
    await publish(version);
    await check(root);
    runWell(root);
  }
  return root;
}

test('a new version runs from the next start on; what didn’t change isn’t downloaded again', async () => {
  const root = newFolder();
  await publish('1.1.0');
  assert.deepEqual(await check(root), { kind: 'ready', version: '1.1.0', mode: 'restart' });
  assert.equal(runWell(root).code, 'main of 1.1.0');
  assert.deepEqual(await check(root), { kind: 'none', reason: 'running' });
  // Drops the requests made for 1.1.0, so that the comparison below sees the second update alone.
  asked.length = 0;
  await publish('1.2.0');
  await check(root);
  // The page group has the same content hash in both versions, so its archive isn't asked for,
  // although its name in the new manifest, `renderer-1.2.0.tar.gz`, is a new one.
  assert.deepEqual(asked, ['hot-manifest.json', 'main-1.2.0.tar.gz']);
  assert.deepEqual(readActive(root), { current: '1.2.0', previous: '1.1.0' });
  assert.equal(startIn(root).code, 'main of 1.2.0');
});

test('three crashes in a row bring the last good version back, for good', async () => {
  const root = await withTwoVersions();
  // Two, and then a good day, say nothing.
  for (const crashes of [true, true, false, true, true, true]) {
    const { code, health } = startIn(root);
    // Holds in all six rounds: the clean exit in the third sets the count back to zero, and the
    // sixth start has only two crashes behind it. The third crash in a row shows at the seventh
    // start, below.
    assert.equal(code, 'main of 1.2.0');
    health.markLaunched();
    if (crashes) health.markCrashed();
    else health.markCleanExit();
  }
  const { code, why } = startIn(root);
  assert.deepEqual([code, why], ['main of 1.1.0', ['1.2.0 crash-loop']]);
  // The feed still offers 1.2.0. Without the lasting mark this check would install it again, and
  // the crashes would start over.
  assert.deepEqual(await check(root), { kind: 'none', reason: 'bad' });
  assert.equal(startIn(root).code, 'main of 1.1.0');
});

test('a version that never got as far as its window isn’t tried twice; who quits meanwhile says nothing against it', async () => {
  const root = newFolder();
  await publish('1.1.0');
  await check(root);
  const quit = startIn(root);
  quit.health.markLaunched();
  // Its start waited and went on before anybody saw that.
  quit.health.markLaunched();
  quit.health.markCleanExit();
  assert.equal(startIn(root).code, 'main of 1.1.0');
  const killed = newFolder();
  cpSync(root, killed, { recursive: true });
  // Launched, then neither confirmed nor ended: this is what a killed process leaves behind. It
  // happens in a copy, as `root` is needed below without that verdict.
  startIn(killed).health.markLaunched();
  assert.deepEqual(startIn(killed).why, ['1.1.0 unconfirmed']);
  // Whoever waits for half a minute and then closes it has seen that it doesn't start.
  let clock = Date.now();
  // The clock is passed in, so half a minute goes by without waiting. The same clean exit that was
  // harmless right after the launch now counts against the version.
  const waited = createHealth(root, '1.1.0', () => clock);
  waited.markLaunched();
  clock += 30_000;
  waited.markCleanExit();
  assert.deepEqual(startIn(root).why, ['1.1.0 unconfirmed']);
});

test('closing or killing a version while people see what its start waits for says nothing; what follows counts', async () => {
  const waiting = newFolder();
  await publish('1.1.0');
  await check(waiting);
  let clock = Date.now();
  // One start that shows people what it waits for during ten minutes and is still alive then. The
  // caller decides how it ends; calling nothing more means that it was killed.
  const waitIn = (root: string) => {
    const { code } = startIn(root);
    const health = createHealth(root, '1.1.0', () => clock);
    health.markLaunched();
    health.markWaiting();
    clock += 10 * 60_000;
    health.markAlive();
    return { code, health };
  };
  waitIn(waiting).health.markCleanExit();
  // Proves two things: the clean exit before it did no harm, and, with the line below, neither
  // does being killed while waiting.
  assert.equal(waitIn(waiting).code, 'main of 1.1.0');
  assert.equal(startIn(waiting).code, 'main of 1.1.0');

  const goingOn = newFolder();
  cpSync(waiting, goingOn, { recursive: true });
  // A second launch mark ends the waiting. From here on a run without an end is held against the
  // version again, so one is enough.
  waitIn(goingOn).health.markLaunched();
  assert.deepEqual(startIn(goingOn).why, ['1.1.0 unconfirmed']);
  // One that always dies there gives way in the end.
  for (const _ of 'two') waitIn(waiting);
  // A string is walked through letter by letter, so the loop above makes three more runs that end
  // without a word. Together they reach the limit for crashes, though a single one said nothing.
  assert.deepEqual(startIn(waiting).why, ['1.1.0 crash-loop']);
});

test('a version that can’t be loaded is left out by its mark, then and later', async () => {
  const root = await withTwoVersions();
  // Only the first start is told to skip 1.2.0. The second gets no list and leaves it out all the
  // same, so the pick must have written that down.
  assert.equal(startIn(root, ['1.2.0']).code, 'main of 1.1.0');
  assert.equal(startIn(root).code, 'main of 1.1.0');
});

for (const [what, publication, outcome] of [
  ['signed by somebody else', { privateKey: generateKeyPairSync('ed25519').privateKey }, 'manifest'],
  ['of a layout to come', { changes: { layout: 2 } }, 'layout'],
  ['with a group too many', { changes: { groups: {} } }, 'manifest'],
  ['for another installation', { changes: { shellAbi: 'cd'.repeat(32) } }, 'abi'],
  ['of another edition', { changes: { preset: 'offline' } }, 'preset'],
  ['of the next major version', { version: '2.0.0' }, 'other-major'],
  ['as old as the installed one', { version: '1.0.0' }, 'not-newer'],
  ['withdrawn by its publisher', { changes: { revoked: ['1.3.0'] } }, 'revoked'],
] as const) {
  // The changed fields are set before signing, so except for the foreign key it is the content
  // that is refused, not the signature.
  test(`an offer ${what} changes nothing, nor does it keep the next one away`, async () => {
    const root = newFolder();
    await publish('1.3.0', publication);
    // A refusal comes either as a result with a reason or as an error with a code; both end up in
    // `found`. An offer that got installed has no reason and gives `false`, which matches no
    // outcome.
    const found = await check(root).then(
      (result) => 'reason' in result && result.reason,
      ({ code }) => code,
    );
    assert.equal(found, outcome);
    assert.equal(startIn(root).code, 'installed');
    // The row with 2.0.0 makes this telling: had the refused offer been remembered as the newest
    // seen, 1.4.0 would now be turned down as a replay.
    await publish('1.4.0');
    await check(root);
    assert.equal(startIn(root).code, 'main of 1.4.0');
  });
}

test('an older offer is a replay, even while the newer one isn’t installed', async () => {
  const root = newFolder();
  await publish('1.5.0');
  // The manifest stays valid and only the archive answers 404. The offer thus counts as seen,
  // although nothing of it was installed.
  rmSync(join(feed, 'main-1.5.0.tar.gz'));
  await assert.rejects(check(root), { code: 'http' });
  await publish('1.4.0');
  await assert.rejects(check(root), { code: 'manifest' });
  // Two failures are on record, the missing archive and the replay, so the second delay applies:
  // index min(2, 3) - 1 = 1, five minutes.
  assert.equal(startIn(root).updater.nextRetryDelayMs(), 5 * 60_000);
  assert.equal(startIn(root).code, 'installed');
});

test('an offer older than what runs is a replay, even when nobody remembers what was offered', async () => {
  const root = await withTwoVersions();
  // This file remembers the offers. What is left to compare with is the running version: 1.1.5 is
  // newer than the previous 1.1.0 but older than 1.2.0.
  rmSync(join(root, 'state.json'));
  await publish('1.1.5');
  await assert.rejects(check(root), { code: 'manifest' });
  assert.equal(startIn(root).code, 'main of 1.2.0');
});

test('a damaged archive is dropped, and the next check gets the whole one', async () => {
  const root = newFolder();
  await publish('1.1.0');
  const archive = join(feed, 'main-1.1.0.tar.gz');
  const whole = readFileSync(archive);
  // The length stays the same, so the size can't give the damage away, only the hash.
  writeFileSync(archive, Buffer.alloc(whole.length, 'x'));
  await assert.rejects(check(root), { code: 'integrity' });
  assert.equal(startIn(root).code, 'installed');
  writeFileSync(archive, whole);
  await check(root);
  assert.equal(startIn(root).code, 'main of 1.1.0');
});

/** Another program changes the code, and describes it as it is now. Only the signature gives it away. */
function forge(dir: string): void {
  const path = join(dir, 'manifest.json');
  const manifest = JSON.parse(readFileSync(path, 'utf8'));
  const code = 'main of 6.6.6';
  const { main } = manifest.groups;
  // Size, file hash and the group's content hash are all brought into line with the new code,
  // while `sig` stays as it was. A check that only compared files with their manifest would accept
  // this.
  main.files['app/main.cjs'] = { sha256: sha256Hex(code), size: code.length };
  main.contentHash = contentHash(main.files);
  writeFileSync(join(dir, MAIN_ENTRY), code);
  writeFileSync(path, JSON.stringify(manifest));
}

for (const [what, damage] of [
  ['a changed main file', (dir: string) => writeFileSync(join(dir, MAIN_ENTRY), 'main of 6.6.6')],
  ['a changed main file that its manifest agrees with', forge],
  [
    'another changed file of the same size',
    (dir: string) => writeFileSync(join(dir, 'main/app/worker.cjs'), 'A WORKER'),
  ],
  ['a file too many', (dir: string) => writeFileSync(join(dir, 'main/extra.cjs'), '')],
  ['a missing file', (dir: string) => rmSync(join(dir, 'renderer/index.html'))],
  ['a link', (dir: string) => symlinkSync('/etc', join(dir, 'main/etc'))],
  ['no manifest', (dir: string) => rmSync(join(dir, 'manifest.json'))],
  ['no folder', (dir: string) => rmSync(dir, { recursive: true })],
] as const) {
  test(`a version with ${what} gives way to the one before, and is fetched again`, async () => {
    const root = await withTwoVersions();
    damage(join(root, 'v-1.2.0'));
    assert.equal(startIn(root).code, 'main of 1.1.0');
    // Damage on the disk isn't held against the version, unlike crashes: the same 1.2.0 may be
    // installed again, and must be, although it had been installed before.
    assert.equal((await check(root)).kind, 'ready');
    assert.equal(startIn(root).code, 'main of 1.2.0');
  });
}

test('a version that was withdrawn, or isn’t for the application that is installed now, doesn’t run any more', async () => {
  const root = await withTwoVersions();
  // The last case is an application that was itself updated to 1.2.0: a download that is merely as
  // new as the installed code has no use any more. Each case gets its own copy, so that no start
  // sees what another one noted.
  for (const changed of [{ abi: 'cd'.repeat(32) }, { preset: 'offline' }, { version: '2.0.0' }, { version: '1.2.0' }]) {
    const copy = newFolder();
    cpSync(root, copy, { recursive: true });
    assert.equal(pickHotCode(copy, { ...shell, ...changed }, keys.publicKey).active, null);
  }
  const newest = newFolder();
  cpSync(root, newest, { recursive: true });
  await publish('1.2.5', { changes: { revoked: ['1.2.0'] } });
  await check(newest);
  // Normally the version that ran last becomes the previous one. Here that is the withdrawn 1.2.0,
  // so 1.1.0 keeps the place.
  assert.deepEqual(readActive(newest), { current: '1.2.5', previous: '1.1.0' });
  // This offer is for another edition and can't be installed here, yet its signed list of
  // withdrawn versions counts.
  await publish('1.3.0', { changes: { preset: 'offline', revoked: ['1.2.0'] } });
  await check(root);
  assert.equal(startIn(root).code, 'main of 1.1.0');
});

test('a process that ends at any moment of an installation leaves something that starts', async () => {
  const before = newFolder();
  await publish('1.1.0');
  await check(before);
  runWell(before);
  await publish('1.2.0');
  // From here on `after` is a folder and hides the imported hook of that name.
  const after = newFolder();
  cpSync(before, after, { recursive: true });
  await check(after);
  // What an installation changes, one after the other: the lock, the archive, the unfinished version, the state, the version
  // under its name, and the record of what runs.
  const moments = ['install.lock', 'downloads', 'tmp-1-abcd', 'state.json', 'v-1.2.0', 'active.json'];
  const interrupted = newFolder();
  cpSync(before, interrupted, { recursive: true });
  // The changes add up: each round puts one more piece of the finished installation on top of
  // those before. The lock names a process that doesn't exist, so it has to be recognized as left
  // behind.
  for (const name of moments) {
    const source = name.startsWith('tmp-') ? 'v-1.2.0/main' : name;
    if (name === 'install.lock') writeFileSync(join(interrupted, name), '{"pid":999999999,"token":"x","at":1}');
    else cpSync(join(after, source), join(interrupted, name), { recursive: true });
    // `active.json` is the switch. Whatever else is already there, 1.1.0 starts until that file
    // has been replaced.
    assert.equal(startIn(interrupted).code, name === 'active.json' ? 'main of 1.2.0' : 'main of 1.1.0', name);
    // The repair happens in a copy, because the next round has to go on from the interrupted
    // folder and not from a mended one.
    const again = newFolder();
    cpSync(interrupted, again, { recursive: true });
    await check(again);
    assert.equal(startIn(again).code, 'main of 1.2.0', name);
    assert.deepEqual(
      readdirSync(again).filter((left) => /^tmp-|\.lock$/.test(left)),
      [],
    );
  }
});

test('while another process runs a version, a second start notes nothing', async () => {
  const root = await withTwoVersions();
  const at = Date.now();
  const ended = { cleanExit: false, crashed: true, waits: false };
  // The parent process serves as the other one: it is certainly running and has a different number
  // from this one.
  const run = { version: '1.2.0', pid: process.ppid, startedAt: at, aliveAt: at, ...ended };
  saveState(root, { ...readState(root), run });
  const before = readFileSync(join(root, 'state.json'), 'utf8');
  // The skip would normally leave a mark, as would the crash in that run. The file has to stay the
  // same to the byte, since the other process is still writing its own story there.
  assert.equal(pickHotCode(root, shell, keys.publicKey, { skip: ['1.2.0'] }).runningElsewhere, '1.2.0');
  assert.equal(readFileSync(join(root, 'state.json'), 'utf8'), before);
  // Silent for long: that process is another one by now.
  assert.equal(evaluateLastRun(readState(root), at + 4 * 60_000).runningElsewhere, null);
  // So it is when the clock had been wrong.
  assert.equal(evaluateLastRun(readState(root), at - 24 * 60 * 60_000).runningElsewhere, null);
});

test('what a start noted while another one was still choosing stays', async () => {
  const root = newFolder();
  await publish('1.1.0');
  await check(root);
  const at = Date.now();
  const began = { version: '1.1.0', pid: process.ppid, startedAt: at, aliveAt: at };
  const first = { ...readState(root), run: { ...began, cleanExit: false, crashed: false, waits: false } };
  const slow = {
    ...shell,
    // Runs in the middle of the pick, when that reads the field, and plays another start that
    // saves its run just then. A pick that wrote back a state it had read earlier would wipe out
    // this run.
    get abi() {
      saveState(root, first);
      return ABI;
    },
  };
  assert.equal(pickHotCode(root, slow, keys.publicKey).runningElsewhere, '1.1.0');
  assert.deepEqual(readState(root).run, first.run);
});

test('a new version isn’t tried while its failure couldn’t be noted', async () => {
  const root = newFolder();
  await publish('1.1.0');
  await check(root);
  const state = join(root, 'state.json');
  rmSync(state);
  // A folder in the file's place can be neither read nor written as the state, whatever rights the
  // tests run with.
  mkdirSync(state);
  assert.equal(startIn(root).code, 'installed');
  rmSync(state, { recursive: true });
  assert.equal(startIn(root).code, 'main of 1.1.0');
});

test('two installations at a time don’t happen', async () => {
  const root = newFolder();
  await publish('1.1.0');
  // Both begin before either has finished. The loser fails at once with its own code instead of
  // waiting for its turn.
  const [first, second] = await Promise.allSettled([check(root), check(root)]);
  assert.equal(first.status, 'fulfilled');
  assert.equal(second.status === 'rejected' && second.reason.code, 'locked');
});

test('paths that some system can’t hold are found', () => {
  // One case for each rule: a device name that Windows reserves even with an extension, a folder
  // name ending in a dot, a forbidden character, and two folders that are one where case doesn't
  // count.
  for (const paths of [['a/con.js'], ['a./b'], ['a?b'], ['Lib/a', 'lib/b']])
    assert.ok(portablePathProblem(paths), paths[0]);
  assert.equal(portablePathProblem(['lib/a', 'lib/b', 'index.html']), null);
});
