/*
 * Checks which pins are accepted and when a model on disk counts as ready. Each test works in new
 * temporary folders: `shipped` writes a speech-models.json and reads it back through
 * `readPinnedModels`, while `device` gives the model folders that `write` then fills. The files
 * hold only filler of a chosen length, so readiness is tested by names and sizes, never by
 * digests.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { openModelFolders } from './folders.ts';
import { kwsModelDir, kwsModelReady } from './keywords.ts';
import { readPinnedModels } from './pinned.ts';
import { pinnedSpeakerModelPath, SPEAKER_MODEL } from './speakers.ts';
import { readyStreamingAsrModels } from './streaming.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'pinned-'));
/**
 * The hub cache is named in the environment handed over, so the models of the machine running the
 * tests play no part.
 */
const device = () => openModelFolders(emptyFolder(), { platform: 'linux', env: { HF_HUB_CACHE: emptyFolder() } });

/**
 * Only the form matters: 40 hexadecimal digits for a revision, 64 for a SHA-256.
 */
const [revision, sha256] = ['a'.repeat(40), 'b'.repeat(64)];
const stream = {
  ...{ repoId: 'somebody/stream', revision, kind: 'ctc', archive: { name: 'stream-2025', bytes: 9 } },
  files: [
    { file: 'model.onnx', bytes: 3, sha256 },
    { file: 'tokens.txt', bytes: 2, sha256 },
  ],
};

function shipped(content: unknown) {
  const configDir = emptyFolder();
  writeFileSync(join(configDir, 'speech-models.json'), JSON.stringify(content));
  return readPinnedModels(configDir);
}

function write(path: string, bytes: number): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'x'.repeat(bytes));
}

test('models get their digests from what is shipped; without it only their names are known', () => {
  // The folder has no speech-models.json, which must read like an empty one instead of failing.
  const none = readPinnedModels(emptyFolder());
  assert.ok([...none.keywords, ...none.speakers].every((model) => model.sha256 === undefined));
  assert.deepEqual(none.streaming, []);

  // Each refused entry has a single fault: a digest that is none, a branch name as revision, a
  // file name that leads out of its folder. Keyword and speaker models stay listed without a
  // digest, whereas a streaming model vanishes.
  const { keywords, speakers, streaming } = shipped({
    'wake-kws-zh': { sha256 },
    'wake-kws-en': { sha256: 'unknown' },
    'speaker-campplus': { revision, sha256 },
    'speaker-overlap-seg3': { revision: 'main', sha256 },
    'asr-stream-zh': stream,
    'asr-stream-ar': { ...stream, files: [{ file: '../model.onnx', bytes: 3, sha256 }] },
  });
  const usable = [...keywords, ...speakers].filter((model) => model.sha256).map(({ id }) => id);
  assert.deepEqual([usable, streaming.map(({ id }) => id)], [['wake-kws-zh', 'speaker-campplus'], ['asr-stream-zh']]);
});

test('a streaming model is ready where all its files are complete, unless it is being removed', () => {
  const folders = device();
  const { streaming } = shipped({ 'asr-stream-zh': stream });
  const ready = () => readyStreamingAsrModels(folders, streaming).map(({ dir }) => dir);
  const [archive, hub] = [
    join(folders.own, 'sherpa-onnx', 'stream-2025'),
    join(folders.hub, 'models--somebody--stream', 'snapshots', revision),
  ];
  // 2 of 3 bytes: all names are there, but one file is too short.
  write(join(archive, 'model.onnx'), 2);
  write(join(archive, 'tokens.txt'), 2);
  assert.deepEqual(ready(), []);
  write(join(archive, 'model.onnx'), 3);
  assert.deepEqual(ready(), [archive]);
  for (const { file, bytes } of stream.files) write(join(hub, file), bytes);
  // The archive's copy is still whole, so this shows that the hub's copy is preferred and that the
  // model is listed once.
  assert.deepEqual(ready(), [hub]);
  folders.removing.add('asr-stream-zh');
  assert.deepEqual(ready(), []);
});

test('a speaker model counts in its full size, a keyword model with all its parts', () => {
  const folders = device();
  const { speakers, keywords } = shipped({ 'speaker-campplus': { revision, sha256 } });
  // The size is replaced by 4 bytes, so that the test can write a complete model.
  const speaker = { ...(speakers[0] ?? SPEAKER_MODEL), bytes: 4 };
  const file = join(folders.hub, 'models--csukuangfj--speaker-embedding-models', 'snapshots', revision, speaker.file);
  write(file, 3);
  assert.equal(pinnedSpeakerModelPath(folders, speaker), undefined);
  write(file, 4);
  assert.equal(pinnedSpeakerModelPath(folders, speaker), file);

  const [keyword] = keywords;
  assert.ok(keyword);
  const parts = ['tokens.txt', 'encoder-1.onnx', 'decoder-1.int8.onnx', 'joiner.onnx'];
  for (const part of parts) {
    // Asked before each write, so having none, one, two or three of the four parts is shown to be
    // too little. The names differ after "encoder" and "decoder" because only their beginning and
    // ending count.
    assert.equal(kwsModelReady(folders, keyword), false);
    write(join(kwsModelDir(folders, keyword), part), 1);
  }
  assert.equal(kwsModelReady(folders, keyword), true);
});
