/*
 * Runs the handling of whisper models against temporary folders laid out like a hub's cache, so
 * presence, copying and removal are judged by what really lies on the disk. One helper opens a
 * fresh set of model folders, another lays a model into whichever base it is given: the own
 * folder, the hub's, or the one among the resources. The choice of a size needs no disk, as its
 * lookup answers from a list. Within the long copying test each step starts from what the one
 * before left, so their order matters.
 */
import assert from 'node:assert/strict';
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openModelFolders, whisperModelsDir } from './folders.ts';
import {
  bundledWhisperModelsDir,
  ensureBundledWhisperModels,
  fallbackChain,
  isWhisperModelCached,
  modelPresentIn,
  pickWhisperModel,
  removeWhisperModelCache,
  type WhisperSize,
  whisperModelId,
} from './whisper.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'whisper-'));

/**
 * Both folders are new at each call, so no test meets the models or removal notes of another.
 * Opening them doesn't create the own one, which the test of unknown sizes relies on.
 */
const device = () =>
  openModelFolders(emptyFolder(), { platform: 'linux', env: { HF_HUB_CACHE: join(emptyFolder(), 'hub') } });

/** As a hub's cache has it: the files of a revision are links. */
function lay(base: string, size: WhisperSize, { revision = 'abc_1', model = 'weights' } = {}): string {
  const repository = join(base, `models--Systran--faster-whisper-${size}`);
  // `join` resolves the dots, so the revision `../snapshots/x` ends up in `snapshots/x` with all
  // its files. Only the check of how a revision is spelled can then make the model absent.
  const snapshot = join(repository, 'snapshots', revision);
  for (const folder of [join(repository, 'refs'), join(repository, 'blobs'), snapshot]) {
    mkdirSync(folder, { recursive: true });
  }
  writeFileSync(join(repository, 'refs', 'main'), `${revision}\n`);
  writeFileSync(join(repository, 'blobs', 'weights'), model);
  // The target counts from the snapshot folder, two steps below the repository. A second call for
  // the same base, size and revision would fail here unless the repository was removed in between.
  symlinkSync(join('..', '..', 'blobs', 'weights'), join(snapshot, 'model.bin'));
  for (const name of ['config.json', 'tokenizer.json']) writeFileSync(join(snapshot, name), '{}');
  return snapshot;
}

// An empty `model` leaves a link to a file of zero bytes: it exists, but a needed file must have
// more than that.
for (const [what, laid, isThere] of [
  ['is there with all its files', {}, true],
  ['without weights is absent', { model: '' }, false],
  ['of a revision that leads elsewhere is absent', { revision: '../snapshots/x' }, false],
] as const) {
  test(`a size ${what}`, () => {
    const base = emptyFolder();
    lay(base, 'small', laid);
    assert.equal(modelPresentIn(base, 'small'), isThere);
    assert.equal(modelPresentIn(base, 'base'), false);
  });
}

test('what comes with the application is copied whole, once, and not after the user removed it', async () => {
  const [resources, folders] = [emptyFolder(), device()];
  lay(bundledWhisperModelsDir(resources), 'small');
  lay(bundledWhisperModelsDir(resources), 'base');
  // Left by a copy that was cut off: no model that could be loaded.
  writeFileSync(join(lay(folders.own, 'small', { model: '' }), 'rest'), '');
  // The second call finds the first one's promise under the same own folder and waits for it, so
  // the two don't work on the same `.copying-small` folder.
  await Promise.all([ensureBundledWhisperModels(resources, folders), ensureBundledWhisperModels(resources, folders)]);
  assert.ok(isWhisperModelCached(folders, 'small') && isWhisperModelCached(folders, 'base'));
  const copied = join(folders.own, 'models--Systran--faster-whisper-small', 'snapshots', 'abc_1', 'model.bin');
  // `lstat` doesn't follow links, so this holds only if the weights themselves were copied and not
  // the link to them.
  assert.ok(lstatSync(copied).isFile());
  assert.equal(readFileSync(copied, 'utf8'), 'weights');

  // With a copy in the hub as well, removal has to clear both places, or the size would still
  // count as cached.
  lay(folders.hub, 'small');
  await removeWhisperModelCache(folders, 'small');
  await ensureBundledWhisperModels(resources, folders);
  assert.deepEqual([isWhisperModelCached(folders, 'small'), isWhisperModelCached(folders, 'base')], [false, true]);
  // The removal note only stops the copying from the resources. A model that got there in another
  // way counts again, until its id stands in `removing`.
  lay(folders.own, 'small');
  assert.ok(isWhisperModelCached(folders, 'small'));
  folders.removing.add(whisperModelId('small'));
  assert.ok(!isWhisperModelCached(folders, 'small'));
});

test('a model goes also where a note of that can’t be written, as on a full disk', async () => {
  const folders = device();
  const snapshot = lay(folders.own, 'small');
  // A folder with something in it, at the path of the note, makes both attempts to write it fail.
  // The model is deleted between the two, and the second failure is the one that reaches the
  // caller.
  mkdirSync(join(folders.own, '.removed-small', 'in the way'), { recursive: true });
  await assert.rejects(removeWhisperModelCache(folders, 'small'));
  assert.ok(!existsSync(snapshot));
});

test('only known sizes can be removed', async () => {
  const folders = device();
  // The size is checked before a path is made from it, so `../x` can't lead the deletion
  // elsewhere.
  for (const size of ['', '../x', 'huge']) await assert.rejects(removeWhisperModelCache(folders, size), /无效语音模型/);
  assert.equal(existsSync(folders.own), false);
});

// In the third case neither size is in the list, so the smallest one there wins: `base` over
// `small`, without `downgradedFrom`. With nothing there the wanted size is returned, although it
// is missing.
for (const [cached, picked] of [
  [['large-v3', 'base'], { model: 'large-v3' }],
  [['medium', 'base'], { model: 'medium', downgradedFrom: 'large-v3' }],
  [['small', 'base'], { model: 'base' }],
  [[], { model: 'large-v3' }],
] as const) {
  test(`with ${cached.join(' and ') || 'nothing'} there, ${picked.model} is used`, () => {
    const isCached = (size: WhisperSize) => cached.some((each) => each === size);
    assert.deepEqual(pickWhisperModel(['large-v3', 'large-v2', 'medium'], isCached), picked);
  });
}

test('a wanted size is followed by the smaller ones', () => {
  assert.deepEqual(fallbackChain('small'), ['small', 'base', 'tiny']);
});

test('models lie where the user wants them, else they don’t roam', () => {
  const env = { APPDATA: '/roaming', LOCALAPPDATA: '/local' };
  const dir = (own?: string) =>
    whisperModelsDir('/roaming/Quorvane', { platform: 'win32', env: { ...env, QUORVANE_WHISPER_MODELS_DIR: own } });
  // The user's folder is trimmed and taken as it is, with no `whisper-models` added.
  assert.deepEqual([dir(), dir(' /models ')], ['/local/Quorvane/whisper-models', '/models']);
  assert.equal(whisperModelsDir('/data', { platform: 'linux', env: {} }), '/data/whisper-models');
});
