/*
 * Drives updates from the published list to the hand-over against a local HTTP server, with fakes
 * for most of what the system's programs would do. The tests share `published`, which the server
 * reads at each request, so a test publishes what it needs before it checks for updates. What
 * lasts from one start to the next lies in temporary folders: a second PackageUpdates over the
 * same folder plays the next start of the application. The swap script is run for real by /bin/sh
 * on small folders, and the parsers and signature rules are called directly with text and bytes.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { parsePackageManifest } from './feed.ts';
import { packageUpdatesFor, type SystemNeeds } from './forSystem.ts';
import { readMachOArchsFromBuffer } from './machO.ts';
import { SWAP_SCRIPT } from './macPackage.ts';
import { isAllowedIdentityTransition, isMatchingUntrustedStableSelfSignedSeal } from './macSigning.ts';
import { type HandOver, type PackageKind, PackageUpdates } from './packageUpdates.ts';
import { type Programs, systemPrograms } from './programs.ts';
import { windowsPackage } from './windowsPackage.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'package-'));
const content = 'a whole application';
/**
 * By path, looked up at each request, so a change counts from the next request on. Both packages
 * have the same content, and one digest fits both.
 */
const published: Record<string, string> = { '/package.zip': content, '/package.exe': content };
/**
 * Port 0 lets the system pick a free one.
 */
const server = createServer(({ url = '' }, response) => response.end(published[url])).listen(0, '127.0.0.1');
// Before this event the server has no address, and `base` couldn't be built.
await new Promise((resolve) => server.once('listening', resolve));
// Connections kept open for reuse would otherwise hold up the end of the test run.
after(() => server.close().closeAllConnections());
const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

/**
 * Puts the same list where macOS and Windows look for the stable channel. With another digest the
 * download arrives, but doesn't match.
 */
function publish(version: string, sha512 = createHash('sha512').update(content).digest('base64')): void {
  const list = ['zip', 'exe'].map(
    (kind) => `  - url: package.${kind}\n    sha512: ${sha512}\n    size: ${content.length}\n`,
  );
  published['/stable-mac.yml'] = published['/stable.yml'] = `version: ${version}\nfiles:\n${list.join('')}`;
}

/**
 * What the fake codesign tells of the installed application, and of the new one unless a test says
 * otherwise. With an empty maker only equal requirements are allowed.
 */
const ours = 'designated => identifier "com.quorvane.yelvo-app" and certificate root = h"aa"';
/**
 * Twelve bytes are enough for the reader: the magic says that the numbers are swapped, so 0c000001
 * is read as 0x0100000c, which is arm64.
 */
const arm64Program = Buffer.from('cffaedfe0c00000100000000', 'hex');

/** As macOS answers about a download with these properties. */
function macPrograms(found: { id?: string; requirement?: string; seal?: number; version?: string } = {}) {
  const started: (readonly string[])[] = [];
  const programs: Programs = {
    async run(program, args) {
      // The download is unpacked into a folder named "extracted", and the path comes last in each
      // of these calls; that tells the new application from the installed one.
      const isNew = args.at(-1)?.includes('extracted');
      if (program.endsWith('ditto')) {
        // Unpacking has to leave a real bundle: the code under test looks for the folder
        // Contents/MacOS, and reads the processor from the program in it.
        const folder = join(args.at(-1) ?? '', 'Quorvane.app', 'Contents', 'MacOS');
        mkdirSync(folder, { recursive: true });
        writeFileSync(join(folder, 'Quorvane'), arm64Program);
      } else if (args.includes('--verify')) return { status: found.seal ?? 0, output: 'code object is not signed' };
      else if (args.includes('-r-')) return { status: 0, output: (isNew && found.requirement) || ours };
      else if (args.includes('CFBundleExecutable')) return { status: 0, output: 'Quorvane\n' };
      else if (args.includes('CFBundleShortVersionString')) return { status: 0, output: found.version ?? '1.1.0\n' };
      else return { status: 0, output: (isNew && found.id) || 'com.quorvane.yelvo-app\n' };
      return { status: 0, output: '' };
    },
    async start(program, args) {
      started.push([program, ...args]);
    },
  };
  return { programs, started };
}

/**
 * Goes through packageUpdatesFor, as the application does. The new resources folder holds no
 * app-update.yml, so the feed is the local server unless the environment names another. Pass
 * userDataDir to have two objects share their state.
 */
function openMac(programs: Programs, changes: Partial<SystemNeeds> = {}): PackageUpdates {
  const updates = packageUpdatesFor({
    platform: 'darwin',
    arch: 'arm64',
    execPath: '/Applications/Quorvane.app/Contents/MacOS/Quorvane',
    resourcesDir: newFolder(),
    userDataDir: newFolder(),
    shellVersion: '1.0.0',
    codeVersion: '1.0.0',
    maker: {},
    feedBase: base,
    programs,
    ...changes,
  });
  assert.ok(updates instanceof PackageUpdates);
  return updates;
}

test('on macOS a checked application is handed over; the next start knows whether it came to anything', async () => {
  publish('1.1.0');
  const { programs, started } = macPrograms();
  const userDataDir = newFolder();
  const updates = openMac(programs, { userDataDir });
  assert.deepEqual(await updates.check(), { version: '1.1.0' });
  // A second click must not have two scripts move the same application.
  assert.deepEqual(await Promise.all([updates.apply(), updates.apply()]), [true, false]);
  // Each entry is /bin/sh, the script, our process and then the application to replace, hence the
  // fourth place.
  assert.deepEqual(
    started.map(([, , , app]) => app),
    ['/Applications/Quorvane.app'],
  );
  // The file that the swap script reads while it waits for the new version.
  const health = join(userDataDir, 'mac-self-update', 'apply-health');
  // The old version, started again over the same data: its healthy start must not confirm the new
  // one.
  const same = openMac(programs, { userDataDir });
  same.confirmHealthyStartup();
  assert.equal(existsSync(health), false);
  const next = openMac(programs, { userDataDir, shellVersion: '1.1.0', codeVersion: '1.1.0' });
  assert.equal(next.takeFailed(), undefined);
  const goesOn = new AbortController();
  next.startWaits(goesOn.signal);
  // The script strips "waits " and asks whether that process is alive; as long as it is, the
  // seconds for the start don't run down.
  assert.equal(readFileSync(health, 'utf8'), `waits ${process.pid}`);
  goesOn.abort();
  assert.equal(existsSync(health), false);
  next.confirmHealthyStartup();
  // Exactly the text that the script compares with the version it put in place; only then does it
  // delete the old application.
  assert.equal(readFileSync(health, 'utf8'), '1.1.0');
  assert.equal(same.takeFailed(), undefined);
  assert.equal(await next.check(), undefined);
  // Once the new version runs and has checked, no downloaded version is left on the disk.
  const downloads = readdirSync(join(userDataDir, 'mac-self-update')).filter((name) => name.startsWith('v-'));
  assert.deepEqual(downloads, []);
  // A second round from the old version. The confirmation of the first still says 1.1.0; if it
  // stayed, the new script would take it for a healthy start and delete the old application at
  // once.
  await updates.check();
  await updates.apply();
  assert.equal(existsSync(health), false);
  // The old version runs although 1.1.0 was handed over and never confirmed, so that one failed.
  // It is told once only.
  assert.deepEqual([same.takeFailed(), same.takeFailed()], ['1.1.0', undefined]);
});

// The third column changes what the fake programs say of the download, the fourth the machine it
// is meant for. For example, "bb" instead of "aa" makes the two requirements differ, and an empty
// maker allows no other pair.
for (const [what, code, found, changes] of [
  ['of another maker', 'signer', { requirement: ours.replace('aa', 'bb') }, {}],
  ['that is another application', 'integrity', { id: 'com.example.other' }, {}],
  ['without a valid seal', 'signer', { seal: 1 }, {}],
  ['for another processor', 'integrity', {}, { arch: 'x64' }],
  ['that is an older one', 'integrity', { version: '1.0.5' }, {}],
] as const) {
  test(`an application ${what} is refused`, async () => {
    publish('1.1.0');
    const { programs, started } = macPrograms(found);
    const updates = openMac(programs, changes);
    await assert.rejects(updates.check(), { code });
    // After a refused check there must be nothing ready that could be handed over.
    await updates.apply();
    assert.equal(started.length, 0);
  });
}

test('a package with another digest, an odd version and an older one are no updates', async () => {
  const updates = openMac(macPrograms().programs);
  publish('1.1.0', 'AAAA');
  await assert.rejects(updates.check(), { code: 'integrity' });
  publish('../../x');
  await assert.rejects(updates.check(), { code: 'manifest' });
  // Seen from 1.0.0: the same version, an older one, and the next major version, which isn't
  // offered either.
  for (const version of ['1.0.0', '0.9.0', '2.0.0']) {
    publish(version);
    assert.equal(await updates.check(), undefined);
  }
});

/** Without any check of its signature. */
const anyInstaller: PackageKind = {
  ...windowsPackage({ publisher: 'Quorvane Ltd', programs: systemPrograms }),
  // The downloaded file itself becomes `prepared`, the path that handOver receives.
  prepare: async (installer) => installer,
};

/**
 * Builds PackageUpdates directly, without packageUpdatesFor, so these tests don't depend on the
 * platform.
 */
const openWindows = (kind: PackageKind, folder = newFolder()) =>
  new PackageUpdates({
    kind,
    feed: { base, channel: 'stable' },
    folder,
    pendingFile: join(folder, 'pending'),
    channelFile: join(folder, 'channel'),
    installed: '1.0.0',
    running: '1.0.0',
  });

test('on Windows only an installer of this version with the publisher’s signature runs', async () => {
  publish('1.1.0');
  const signed = (status: string, publisher: string, version: string) => async () =>
    JSON.stringify({ status, publisher, version });
  for (const [signatureOf, outcome] of [
    [signed('Valid', 'Quorvane Ltd', '1.1.0.0'), 'runs'],
    [signed('Valid', 'Quorvane Ltd', '1.0.5.0'), 'integrity'],
    [signed('Valid', 'Somebody', '1.1.0'), 'signer'],
    [signed('HashMismatch', 'Quorvane Ltd', '1.1.0'), 'signer'],
    [async () => '', 'signer'],
  ] as const) {
    const started: string[] = [];
    const kind = windowsPackage({
      publisher: 'Quorvane Ltd',
      programs: { start: async (program) => void started.push(program) },
      signatureOf,
    });
    const updates = openWindows(kind);
    // Turns success and refusal into one word, to be compared with the table.
    const found = await updates.check().then(
      () => 'runs',
      ({ code }) => code,
    );
    await updates.apply();
    assert.deepEqual([found, started.length], [outcome, outcome === 'runs' ? 1 : 0]);
  }
});

test('a version that is ready stays so while a newer one can’t be had', async () => {
  publish('1.1.0');
  const started: string[] = [];
  // Reading the file here shows that the failed check for 1.2.0 didn't remove the package of
  // 1.1.0.
  const handOver = async ({ prepared }: HandOver) => void started.push(readFileSync(prepared, 'utf8'));
  const updates = openWindows({ ...anyInstaller, handOver });
  await updates.check();
  publish('1.2.0', 'AAAA');
  await assert.rejects(updates.check(), { code: 'integrity' });
  assert.equal(await updates.apply(), true);
  assert.deepEqual(started, [content]);
});

test('an installer that can’t be started changes nothing, and can be tried again', async () => {
  publish('1.1.0');
  // The real start, with a path in a new and empty folder, so the system itself answers ENOENT.
  const kind = { ...anyInstaller, handOver: () => systemPrograms.start(join(newFolder(), 'gone.exe'), []) };
  const folder = newFolder();
  const updates = openWindows(kind, folder);
  await updates.check();
  await assert.rejects(updates.apply(), { code: 'ENOENT' });
  // The next start must not report a failed update when no installer ever ran.
  assert.equal(openWindows(kind, folder).takeFailed(), undefined);
  assert.deepEqual(await updates.check(), { version: '1.1.0' });
});

test('who goes back to finished versions gets no beta any more, not even one that was on its way', async () => {
  publish('1.1.0');
  published['/beta.yml'] = published['/stable.yml']?.replace('1.1.0', '1.2.0-beta.1') ?? '';
  const folder = newFolder();
  // Two gates: `arrived` opens when the beta reaches prepare, and `checked` holds it there until
  // the channel has been changed.
  const [arrived, checked] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  const prepare = () => {
    arrived.resolve();
    return checked.promise;
  };
  const updates = openWindows({ ...anyInstaller, prepare }, folder);
  updates.setChannel('beta');
  const late = updates.check();
  await arrived.promise;
  updates.setChannel('stable');
  // Preparing now succeeds, but for a channel that was left meanwhile, so the check ends as
  // aborted and nothing is ready to apply.
  checked.resolve('package.exe');
  await assert.rejects(late, { code: 'aborted' });
  assert.equal(await updates.apply(), false);
  assert.deepEqual(await updates.check(), { version: '1.1.0' });
  updates.setChannel('beta');
  // A new object over the same folder finds the choice, so it outlasts a restart.
  assert.equal(openWindows(anyInstaller, folder).channel, 'beta');
});

// These cases are decided before any feed or data folder is read, so empty paths will do. Windows
// is among them because the maker has no publisher.
test('where nothing can be replaced, nothing is tried', () => {
  const at = (changes: Partial<SystemNeeds>) => {
    const usual = { arch: 'arm64', resourcesDir: '', userDataDir: '', shellVersion: '1.0.0', codeVersion: '1.0.0' };
    return packageUpdatesFor({ ...usual, platform: 'darwin', execPath: '', maker: {}, feedBase: base, ...changes });
  };
  assert.equal(at({ execPath: '/Volumes/Quorvane/Quorvane.app/Contents/MacOS/Quorvane' }), 'misplaced');
  assert.equal(at({ platform: 'linux' }), undefined);
  assert.equal(at({ platform: 'win32' }), undefined);
});

/** This process is alive as long as the test. */
const waitingStart = `cd "$(dirname "$0")"
echo "waits ${process.pid}" > health
echo 1.1.0 > started
(sleep 3; mv started health) &`;

// The second column is the body of a fake `open`, which the script calls after the swap. With a
// patience of one second, the waiting start confirms only after three and still stays, because its
// process is alive. The last column also proves that neither the "(previous)" copy nor the ".new"
// one is left.
for (const [what, opener, shown, left] of [
  ['starts stays, and the old one goes', 'echo 1.1.0 > "$(dirname "$0")/health"', 'new', ['Quorvane.app']],
  ['waits for longer than a start may take is left in peace', waitingStart, 'new', ['Quorvane.app']],
  ['never starts gives way to the old one', 'true', 'old', ['Quorvane.app']],
] as const) {
  test(`an application that ${what}`, { skip: process.platform === 'win32' }, () => {
    const folder = newFolder();
    // The space in the name tests the quoting in the script.
    const applications = join(folder, 'My Applications');
    for (const [place, word] of [
      [join(applications, 'Quorvane.app'), 'old'],
      [join(folder, 'extracted', 'Quorvane.app'), 'new'],
    ] as const) {
      mkdirSync(place, { recursive: true });
      // Tells afterwards which of the two bundles is in place.
      writeFileSync(join(place, 'word'), word);
    }
    const open = join(folder, 'open');
    writeFileSync(open, `#!/bin/sh\n${opener}\n`, { mode: 0o755 });
    const app = join(applications, 'Quorvane.app');
    // This process has already ended, so the script doesn't wait for it.
    const gone = String(spawnSync('true').pid);
    const args = [gone, app, join(folder, 'extracted', 'Quorvane.app'), join(folder, 'health'), '1.1.0', open, '1'];
    try {
      // With -c the first word after the script is $0; "swap" fills that place, so that the
      // arguments begin at $1.
      execFileSync('/bin/sh', ['-c', SWAP_SCRIPT, 'swap', ...args]);
    } catch {} // it tells that the old one is back
    assert.equal(readFileSync(join(app, 'word'), 'utf8'), shown);
    assert.deepEqual(readdirSync(applications), left);
  });
}

test('the list of packages is read line by line', () => {
  // Each oddity has its result below: "True" isn't "true", the size before the first url is
  // dropped, the sha512 without indentation belongs to no file, and what is missing becomes '' or
  // 0.
  const list =
    'version: 1.2.3 \nmandatory: True\n  size: 1\n  - url: a.zip\n    sha512: x\n  - url: b.zip\n    size: 7\nsha512: y';
  assert.deepEqual(parsePackageManifest(list), {
    version: '1.2.3',
    mandatory: false,
    files: [
      { url: 'a.zip', sha512: 'x', size: 0 },
      { url: 'b.zip', sha512: '', size: 7 },
    ],
  });
});

test('processors of a program: one, several, and none for what is cut short', () => {
  // A header of 8 bytes and two entries of 20, 48 bytes in all.
  const universal = `cafebabe0000000201000007${'0'.repeat(32)}0100000c${'0'.repeat(32)}`;
  const read = (hex: string) => readMachOArchsFromBuffer(Buffer.from(hex, 'hex'));
  assert.deepEqual(read(universal), ['x64', 'arm64']);
  assert.deepEqual(read('cffaedfe0c00000100000000'), ['arm64']);
  // In turn: 47 bytes where 48 are needed, nine parts where eight are the most, an unknown magic,
  // and nothing at all.
  for (const hex of [universal.slice(0, -2), 'cafebabe00000009', '7f454c4600000000', '']) {
    assert.equal(read(hex), undefined, hex);
  }
});

test('only the maker’s own two identities may replace each other', () => {
  const maker = { certificate: 'ab'.repeat(20), team: 'abcdefghij' };
  // Capitals here, small letters in `maker`: the comparison must ignore case.
  const selfSigned = `designated => identifier "com.quorvane.yelvo-app" and certificate root = H"${'AB'.repeat(20)}"`;
  const developer = `designated => identifier "com.quorvane.yelvo-app" and anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.6] /* exists */ and certificate leaf[field.1.2.840.113635.100.6.1.13] /* exists */ and certificate leaf[subject.OU] = ABCDEFGHIJ`;
  assert.equal(isAllowedIdentityTransition(developer, selfSigned, maker), true);
  assert.equal(isAllowedIdentityTransition(developer, ours, maker), false);
  // Two missing requirements are equal, but must not count as a match.
  assert.equal(isAllowedIdentityTransition('', '', maker), false);
  const untrusted = 'Quorvane.app: CSSMERR_TP_NOT_TRUSTED\nIn architecture: arm64\n';
  assert.equal(isMatchingUntrustedStableSelfSignedSeal(untrusted, selfSigned, developer, maker), true);
  // One line about anything but the unknown certificate means that the seal itself is broken, and
  // the exception no longer holds.
  const broken = `${untrusted}a sealed resource is missing`;
  assert.equal(isMatchingUntrustedStableSelfSignedSeal(broken, selfSigned, developer, maker), false);
});
