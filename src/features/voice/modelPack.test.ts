/*
 * Exercises export and import of model packs on real files in temporary folders. `computer` makes
 * a machine with its own model and package folders, `write` fills them, and `packOf` exports a
 * pack from a fresh machine for another one to import. Contents such as 'old', 'small' and 'r0'
 * mark where a file came from, so a test can tell replaced files from kept ones. Packs that an
 * export wouldn't make are put together from a `content` folder with `tar` directly.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { create, list } from 'tar';
import { exportVoiceModelPack, importVoiceModelPack, type ModelImportNeeds, VOICE_PACK_FORMAT } from './modelPack.ts';

const SMALL = 'models--Systran--faster-whisper-small';
const LARGE = 'models--Systran--faster-whisper-large-v3';
/**
 * Has to name the same revision that `whisper` writes into `refs/main`, as that file says which
 * snapshot is in force.
 */
const SNAPSHOT = join('snapshots', 'r1');
const MODEL = join(SMALL, SNAPSHOT, 'model.bin');

/**
 * Enough to pass the format check, so packs built with it are accepted or refused for what else
 * they hold.
 */
const manifest = JSON.stringify({ format: VOICE_PACK_FORMAT, models: [] });

function write(root: string, files: Readonly<Record<string, string>>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
}
/**
 * The keys are paths relative to a models folder, so the set can be spread into `own` or, with a
 * prefix, into the content of a pack.
 */
const whisper = (repository: string, content: string) => ({
  [join(repository, 'refs', 'main')]: 'r1',
  [join(repository, SNAPSHOT, 'model.bin')]: content,
  [join(repository, SNAPSHOT, 'config.json')]: '{}',
  [join(repository, SNAPSHOT, 'tokenizer.json')]: '{}',
});

/**
 * The platform is fixed rather than taken from `process`, so the comparison on import gives the
 * same result wherever the tests run. Neither `own` nor `packages` exists yet, only their parent.
 */
function computer(machine: ModelImportNeeds['machine'] = { platform: 'linux', arch: 'x64' }, abi = 'cp311') {
  const root = mkdtempSync(join(tmpdir(), 'speech-'));
  const packages = join(root, 'py-plugins', `${abi}-${machine?.platform}-${machine?.arch}`);
  const needs: ModelImportNeeds = {
    folders: { own: join(root, 'models') },
    packagesFolder: async () => packages,
    machine,
    agreesToPackages: async () => true,
    stopSpeech: async () => {},
  };
  return { root, own: needs.folders.own, packages, needs };
}

/**
 * Beside whole models it lays down what a pack must leave out: copies in `blobs`, a `.part` file,
 * a dot file, `__pycache__`, and a model that consists of nothing but `incomplete` files.
 */
async function packOf(includeLarge = false): Promise<string> {
  const { root, own, packages, needs } = computer();
  write(own, { ...whisper(SMALL, 'small'), ...whisper(LARGE, 'large'), [join(SMALL, 'blobs', 'x')]: 'once more' });
  write(own, { 'sherpa-onnx/wake/tokens.txt': 'a', 'sherpa-onnx/next.part': 'half', '.removed-tiny': '' });
  write(own, { [join(SMALL, 'incomplete', 'x')]: 'half', 'models--a--voices/incomplete/x': 'half' });
  write(packages, { 'speech/__init__.py': 'x', 'speech/__pycache__/x.pyc': '', 'speech-2.0.dist-info/RECORD': '' });
  const path = join(root, 'pack.tar');
  await exportVoiceModelPack(path, { includeLarge }, needs);
  return path;
}

test('a pack holds whole models as plain files, large ones only when wanted', async () => {
  const namesIn = async (path: string) => {
    const names: string[] = [];
    // Counting only entries of type `File` also shows that the export stored content: a model
    // packed as a link would be absent from the names.
    await list({ file: path, onReadEntry: ({ path: name, type }) => type === 'File' && names.push(name) });
    return names.toSorted();
  };
  const names = await namesIn(await packOf());
  assert.deepEqual(names, [
    'manifest.json',
    'py-plugins/speech-2.0.dist-info/RECORD',
    'py-plugins/speech/__init__.py',
    `whisper-models/${SMALL}/refs/main`,
    ...['config.json', 'model.bin', 'tokenizer.json'].map((file) => `whisper-models/${SMALL}/snapshots/r1/${file}`),
    'whisper-models/sherpa-onnx/wake/tokens.txt',
  ]);
  assert.ok((await namesIn(await packOf(true))).some((name) => name.includes(LARGE)));
});

test('nothing is written where there is nothing to export', async () => {
  const { root, needs } = computer();
  await assert.rejects(exportVoiceModelPack(join(root, 'pack.tar'), {}, needs), { code: 'NO_SPEECH_MODELS' });
  // No half-written `.part` file beside the target, and no models folder either, since an export
  // only reads it.
  assert.deepEqual(readdirSync(root), []);
});

test('an import replaces files of the same name, keeps the others, and can be done again', async () => {
  const { own, packages, needs } = computer();
  // `other` shares a folder with the `wake` that the pack brings and must survive, while the mark
  // `.removed-small` must be gone once that model is back.
  write(own, { [MODEL]: 'old', 'sherpa-onnx/other/tokens.txt': 'b', '.removed-small': '' });
  write(packages, { 'speech/gone_in_2.py': '', 'speech-1.0.dist-info/RECORD': '', 'other/__init__.py': '' });
  const pack = await packOf();
  const inUse: string[] = [];
  // Reads the installed model at the moment speech is stopped. 'old' in the first round and
  // 'small' in the second show that nothing had been moved before that call.
  const stopSpeech = async () => void inUse.push(readFileSync(join(own, MODEL), 'utf8'));
  for (let times = 0; times < 2; times++) {
    const { models, runtimeImported } = await importVoiceModelPack(pack, { ...needs, stopSpeech });
    assert.deepEqual(models.toSorted(), [SMALL, 'sherpa-onnx']);
    assert.equal(runtimeImported, true);
  }
  assert.deepEqual(inUse, ['old', 'small']);
  assert.equal(readFileSync(join(own, MODEL), 'utf8'), 'small');
  assert.deepEqual(readdirSync(packages).toSorted(), ['other', 'speech', 'speech-2.0.dist-info']);
  assert.deepEqual(readdirSync(join(packages, 'speech')), ['__init__.py']);
  // An exact listing, so it also shows that the staging folder, which the import makes inside
  // `own`, is gone.
  assert.deepEqual(readdirSync(own).toSorted(), [SMALL, 'sherpa-onnx']);
  assert.deepEqual(readdirSync(join(own, 'sherpa-onnx')).toSorted(), ['other', 'wake']);
});

test('an import that fails halfway leaves the model in force that was there', async () => {
  const { own, needs } = computer();
  const inForce = join(own, SMALL, 'refs', 'main');
  // A filled folder where `model.bin` belongs makes the move fail. `refs` is moved last, so `main`
  // still says 'r0'.
  write(own, { [join(SMALL, 'refs', 'main')]: 'r0', [join(MODEL, 'a folder in its place')]: '' });
  await assert.rejects(importVoiceModelPack(await packOf(), needs));
  assert.equal(readFileSync(inForce, 'utf8'), 'r0');
});

test('packs of two windows come one after the other, also with links as hubs lay them', async () => {
  const { root, own, needs } = computer();
  const content = join(root, 'content');
  const files = whisper(join('whisper-models', SMALL), '');
  write(content, { 'manifest.json': manifest, ...files, [`whisper-models/${SMALL}/blobs/x`]: 'small' });
  const model = join(content, 'whisper-models', MODEL);
  rmSync(model);
  // Resolved from the folder of the link: two levels up from `snapshots/r1` is the repository,
  // where `blobs/x` lies.
  symlinkSync('../../blobs/x', model);
  const pack = join(root, 'pack.tar');
  await create({ file: pack, cwd: content }, ['.']);
  // Without the queue, the second import would clear away the staging folder that the first is
  // still filling.
  await Promise.all([importVoiceModelPack(pack, needs), importVoiceModelPack(pack, needs)]);
  // `lstat` doesn't follow links, so this holds only if the content itself took the place of the
  // link.
  assert.ok(lstatSync(join(own, MODEL)).isFile());
  assert.equal(readFileSync(join(own, MODEL), 'utf8'), 'small');
});

// The pack comes from `cp311-linux-x64`. The first two targets agree but differ in platform or
// Python, the third fits but refuses, so each has just one reason to skip the packages.
for (const [what, target, agrees] of [
  ['another system', computer({ platform: 'win32', arch: 'x64' }), true],
  ['another Python', computer({ platform: 'linux', arch: 'x64' }, 'cp312'), true],
  ['a computer whose user refuses them', computer(), false],
] as const) {
  test(`programs don't come along to ${what}`, async () => {
    const { own, packages, needs } = target;
    const result = await importVoiceModelPack(await packOf(), { ...needs, agreesToPackages: async () => agrees });
    assert.equal(result.runtimeImported, false);
    assert.ok(result.runtimeSkipped);
    assert.ok(existsSync(join(own, MODEL)) && !existsSync(packages));
  });
}

// The first four follow the order of the checks in `readManifest`. The last has a good manifest
// and a model folder, which leaves the link as the reason to refuse it.
for (const [what, files, link] of [
  ['without a manifest', { 'whisper-models/m/x': '' }, ''],
  ['of another format', { 'manifest.json': '{"format":"other"}', 'whisper-models/m/x': '' }, ''],
  ['without models', { 'manifest.json': manifest }, ''],
  ['that ends within a model', { 'manifest.json': manifest, [`whisper-models/${SMALL}/refs/main`]: 'r1' }, ''],
  ['with a link that leads out', { 'manifest.json': manifest, 'whisper-models/m/x': '' }, '../../../etc'],
] as const) {
  test(`a pack ${what} changes nothing`, async () => {
    const { root, own, needs } = computer();
    const content = join(root, 'content');
    write(content, files);
    if (link) symlinkSync(link, join(content, 'whisper-models', 'link'));
    await create({ file: join(root, 'pack.tar'), cwd: content }, ['.']);
    await assert.rejects(importVoiceModelPack(join(root, 'pack.tar'), needs));
    assert.deepEqual(readdirSync(own), []);
  });
}
