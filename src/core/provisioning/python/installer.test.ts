/*
 * Runs the real installer in temporary folders, with a script in place of the package tool and
 * mostly a local hub in place of the model hosts. Packages are copied from a folder that plays the
 * index, then loaded by this computer's own Python, without which the tests are skipped. The tests
 * follow an installation through breaking off, resuming, cancelling, sharing and removal, and look
 * at the folders as well as at the answers. A second installer on the same folders plays a restart
 * of the application.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { silentLog } from '../../../base/log/log.ts';
import { findOnPath } from '../../../base/programOnPath.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import type { InstallProgress } from '../../../bridge/requests/localComponents.ts';
import { openModelFolders } from '../models/folders.ts';
import type { PinnedModels } from '../models/pinned.ts';
import { startLocalHub } from '../testing/localHub.ts';
import { catalogueOf } from './catalogue.ts';
import { PyPluginInstaller } from './installer.ts';

/**
 * Needed because whether a package loads is asked of a real interpreter; the script plays only the
 * package tool.
 */
const python = findOnPath('python3', process.env, process.platform, ['/usr/bin']) ?? undefined;
const skip = python === undefined && 'this computer has no Python';

/** Plays the package tool: an index is a folder with a folder for each package, which it copies. */
const UV = `#!${process.execPath}
const { appendFileSync, cpSync } = require('node:fs');
const args = process.argv.slice(2);
const after = (name) => args[args.indexOf(name) + 1];
appendFileSync(__dirname + '/calls', args.join(' ') + '\\n');
const name = args.at(-1).split(/[<>=]/)[0].replaceAll('-', '_');
console.error('Resolved 1 package');
cpSync(process.env.UV_DEFAULT_INDEX + '/' + name, after('--target') + '/' + name, { recursive: true });
`;

/**
 * Gives each test its own root with an index, the tool and places for account, device and
 * resources, so that nothing installed in one test is found by the next.
 */
function computer() {
  const root = mkdtempSync(join(tmpdir(), 'components-'));
  const index = join(root, 'index');
  const vendor = join(root, 'vendor');
  mkdirSync(vendor);
  writeFileSync(join(vendor, 'uv'), UV, { mode: 0o755 });
  // Publishing a module again overwrites its code, which lets a test mend a broken package.
  const publish = (module: string, code: string) => {
    mkdirSync(join(index, module), { recursive: true });
    writeFileSync(join(index, module, '__init__.py'), code);
  };
  publish('faster_whisper', 'WORKS = True');
  // Set for the whole process and read by the script. Each call replaces it, which works because
  // the tests of this file run one after another.
  process.env.UV_DEFAULT_INDEX = index;
  const nothing = { keywords: [], speakers: [], streaming: [] };
  // Can be called repeatedly: each installer has its own memory, but all share the folders of this
  // root.
  const start = (
    fetch: typeof globalThis.fetch,
    unloadModel = async (_id: string) => {},
    pinned: Partial<PinnedModels> = {},
  ) =>
    new PyPluginInstaller({
      vendorDir: () => vendor,
      privateRoot: () => join(root, 'account'),
      python: async () => python,
      log: silentLog,
      catalogue: catalogueOf({ ...nothing, ...pinned }),
      folders: openModelFolders(join(root, 'device'), { platform: 'linux', env: { HF_HUB_CACHE: join(root, 'hub') } }),
      resourcesDir: () => join(root, 'resources'),
      unloadModel,
      fetch,
    });
  return { root, publish, start, calls: () => readFileSync(join(vendor, 'calls'), 'utf8').trim().split('\n') };
}

/**
 * The weights are larger than the 500,000 bytes after which a hub may break off, so a part of them
 * is left to resume from.
 */
const files = {
  'model.bin': Buffer.alloc(2_000_000, 'm'),
  'config.json': Buffer.from('{}'),
  'tokenizer.json': Buffer.from('{}'),
};
const SMALL = 'whisper-small';
const smallOf = async (installer: PyPluginInstaller) => (await installer.list()).items.find(({ id }) => id === SMALL);

test('a model whose download breaks off goes on later, is ready, and once removed stays away', { skip }, async () => {
  using hub = await startLocalHub({ files, breaksAfter: 500_000 });
  const { root, start } = computer();
  const installer = start(hub.fetch);
  const broken = await installer.install(SMALL, () => {});
  assert.equal(broken.ok, false);
  assert.equal((await smallOf(installer))?.installed, false);

  hub.mend();
  // Requests up to here belong to the broken download and mustn't count as proof of resuming.
  const before = hub.requests.length;
  const told: InstallProgress[] = [];
  assert.deepEqual(await installer.install(SMALL, (step) => told.push(step)), {
    ok: true,
    id: SMALL,
    installed: true,
  });
  // A range that starts above zero shows that the download went on: "bytes=500000-" matches,
  // "bytes=0-" doesn't.
  assert.ok(hub.requests.slice(before).some((request) => /bytes=[1-9]\d*-/.test(request)));
  // The package and the model are parts of one installation, yet people must hear "done" once, as
  // the very last step.
  assert.deepEqual(
    told.filter(({ phase }) => phase === 'done').map((step) => told.indexOf(step)),
    [told.length - 1],
  );
  // A new installer remembers nothing, so this answer comes from the files.
  assert.equal((await smallOf(start(hub.fetch)))?.installed, true);

  // It also came with the application, from where it isn't to return.
  cpSync(join(root, 'device', 'whisper-models'), join(root, 'resources', 'whisper-models'), { recursive: true });
  const seen: unknown[] = [];
  const whileInUse: PyPluginInstaller = start(hub.fetch, async (id) => {
    // Nobody may start it again meanwhile.
    seen.push(id, (await smallOf(whileInUse))?.installed);
  });
  assert.deepEqual(await whileInUse.remove(SMALL), { ok: true, id: SMALL });
  // The list was asked during unloading, before the files were removed, and already said that the
  // model isn't installed.
  assert.deepEqual(seen, [SMALL, false]);
  const restarted = start(hub.fetch);
  // Listing sets off the copying of models that came with the application. The second list then
  // shows whether the removed one came back.
  await restarted.list();
  assert.equal((await smallOf(restarted))?.installed, false);
});

test('removing what is being installed ends that without a complaint', { skip }, async () => {
  const { root, start } = computer();
  const asked = Promise.withResolvers<void>();
  const installer = start(async (address, init) => {
    // Lets the question about the location fail, so that only a request for the model counts as
    // the download having begun.
    if (!String(address).includes('/models/')) throw new Error('nobody tells where this computer is');
    asked.resolve();
    // Never answers and ends only through the signal. A request without a signal would end at once
    // instead of hanging the test.
    return untilAborted(new Promise<never>(() => {}), init?.signal ?? AbortSignal.abort());
  });
  const installation = installer.install(SMALL, () => {});
  // Without this wait the removal could come before the download and test something else.
  await asked.promise;
  assert.equal((await smallOf(installer))?.progress?.id, SMALL);
  assert.equal((await installer.remove(SMALL)).ok, true);
  // No error is given, since the person who removed it knows the reason.
  assert.deepEqual(await installation, { ok: false, id: SMALL, installed: false });
  // Nothing was complete here, so the begun folder has to go as well.
  assert.ok(!existsSync(join(root, 'device', 'whisper-models', 'models--Systran--faster-whisper-small')));
});

test('whoever cancels keeps the model that was there, and waits for nobody else', { skip }, async () => {
  using hub = await startLocalHub({ files });
  const { root, start } = computer();
  // Brought by hand to a computer without what runs it.
  const repository = join(root, 'device', 'whisper-models', 'models--Systran--faster-whisper-small');
  const snapshot = join(repository, 'snapshots', 'r1');
  for (const folder of [join(repository, 'refs'), snapshot]) mkdirSync(folder, { recursive: true });
  // In the hub's cache layout a ref holds the name of its snapshot folder, so "main" leads to
  // "r1".
  writeFileSync(join(repository, 'refs', 'main'), 'r1');
  for (const [name, content] of Object.entries(files)) writeFileSync(join(snapshot, name), content);
  // Prints one line to show that it runs, then holds on for ten minutes. With exec, sleep takes
  // the place of the shell instead of becoming its child.
  writeFileSync(join(root, 'vendor', 'uv'), '#!/bin/sh\necho waiting\nexec sleep 600\n', { mode: 0o755 });

  const installer = start(hub.fetch);
  const begun = Promise.withResolvers<void>();
  const first = installer.install(SMALL, ({ line }) => line === 'waiting' && begun.resolve());
  await begun.promise;
  // Wants the same package while the first installation is still held up by the tool. Its removal
  // must return without waiting for that.
  const second = installer.install('whisper-base');
  assert.equal((await installer.remove('whisper-base')).ok, true);
  assert.equal((await second).ok, false);
  assert.equal((await smallOf(installer))?.progress?.id, SMALL);
  assert.equal((await installer.remove(SMALL)).ok, true);
  assert.equal((await first).ok, false);
  // The first installation was cancelled while its package was on the way; the model from before
  // must outlive that.
  assert.ok(existsSync(join(snapshot, 'model.bin')));
});

test('a voice model comes from hubs that have it as the vendor saw it, and goes alone', { skip }, async () => {
  using hub = await startLocalHub({ files: { 'a.onnx': Buffer.from('a'), 'b.onnx': Buffer.from('b') } });
  const { publish, start } = computer();
  publish('sherpa_onnx', '');
  const hosts = new Set<string>();
  const fetch: typeof globalThis.fetch = (address, init) => {
    hosts.add(new URL(String(address)).host);
    return hub.fetch(address, init);
  };
  // Each size and digest fits the one-letter file that the hub serves: file "a.onnx" holds "a",
  // whose digest is sha256Hex('a').
  const speakers = ['a', 'b'].map((id) => ({
    ...{ id, file: `${id}.onnx`, bytes: 1, repoId: 'somebody/voices', revision: 'a'.repeat(40) },
    sha256: sha256Hex(id),
  }));
  const installer = start(fetch, undefined, { speakers });
  for (const id of ['a', 'b']) assert.deepEqual(await installer.install(id), { ok: true, id, installed: true });
  // A set keeps the order of first use: first the service that tells the location, then a single
  // hub for both models.
  assert.deepEqual([...hosts], ['ipwho.is', 'hf-mirror.com']);
  await installer.remove('a');
  const { items } = await installer.list();
  // Both files come from one repository, so removing the first mustn't take the second with it.
  assert.deepEqual(
    ['a', 'b'].map((wanted) => items.find(({ id }) => id === wanted)?.installed),
    [false, true],
  );
});

test('a person hears what to do when packages can’t be reached', { skip }, async () => {
  const { root, start } = computer();
  // The cause stands in the first line and the last one is just "this", so the last error line
  // alone wouldn't explain anything.
  const said = 'dns error: Name or service not known\nerror: No solution found\nbecause\nof\nthis';
  writeFileSync(join(root, 'vendor', 'uv'), `#!/bin/sh\necho '${said}' >&2\nexit 1\n`, { mode: 0o755 });
  // The global fetch can be passed here because packages come before the model, and their failure
  // ends the installation.
  const { error } = await start(fetch).install(SMALL);
  assert.equal(error, '网络连接失败，请检查网络或代理设置后重试');
});

test('what runs a model is installed once for all who want it, and only if it loads', { skip }, async () => {
  using hub = await startLocalHub({ files });
  const { calls, publish, root, start } = computer();
  // The files get copied without trouble, but importing them fails, which only a real load can
  // show.
  publish('faster_whisper', 'import missing_part');
  const installer = start(hub.fetch);
  const broken = await installer.install(SMALL);
  assert.equal(broken.ok, false);
  assert.match(broken.error ?? '', /missing_part/);
  const folder = await installer.packagesFolder();
  // A package that doesn't load must leave nothing behind that could later pass for installed.
  assert.deepEqual(readdirSync(folder), []);
  assert.ok(folder.startsWith(join(root, 'account', 'py-plugins', 'cp3')));

  publish('faster_whisper', '');
  const results = await Promise.all(['whisper-small', 'whisper-base'].map((id) => installer.install(id)));
  assert.deepEqual(
    results.map(({ ok }) => ok),
    [true, true],
  );
  // One call for the broken attempt and one for the two models together, though both asked at the
  // same moment.
  assert.equal(calls().length, 2);
  assert.match(calls()[0] ?? '', /^pip install --python-version 3\.\d+ --python-platform \S+ --target \S+ --no-cache /);
});

test('an error that names a package of ours brings it', { skip }, async () => {
  const { start } = computer();
  const installer = start(fetch);
  // The three answers differ: true for brought just now, false for there already, undefined for
  // none of ours.
  assert.equal(await installer.ensureForError("No module named 'faster_whisper'"), true);
  assert.equal(await installer.ensureForError("No module named 'faster_whisper'"), false);
  assert.equal(await installer.ensureForError("No module named 'pandas'"), undefined);
});
