/*
 * Tries enrolment, learning and sealed storage of a voiceprint on a real file in a temporary
 * folder. Voices are vectors in one plane, so the similarity of two of them is the cosine of the
 * angle between them, and a test can aim at a threshold by degrees. `openStore` gives each test
 * its own file and a clock that stands still until the test moves it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  ADAPT_MAX_SAMPLES,
  ADAPT_MIN_INTERVAL_MS,
  ENROLL_SAMPLES,
  VOICEPRINT_DIM,
  VoiceprintStore,
} from './voiceprint.ts';

/** Voices differ by their angle. */
const voice = (degrees: number) => {
  const angle = (degrees * Math.PI) / 180;
  // Padded with zeros to the full dimension, or it would be refused as invalid. The length of 3
  // doesn't affect similarity.
  return [3 * Math.cos(angle), 3 * Math.sin(angle), ...Array(VOICEPRINT_DIM - 2).fill(0)];
};
const samples = (count: number = ENROLL_SAMPLES) => Array.from({ length: count }, () => voice(0));

function openStore() {
  const folder = mkdtempSync(join(tmpdir(), 'voice-'));
  const clock = { now: 1_800_000_000_000 };
  const file = join(folder, 'voiceprint.json');
  const store = new VoiceprintStore({ file: () => file, keyFolder: () => folder, now: () => clock.now });
  return { store, file, clock };
}

// Seven is one more than the most that are accepted. The last three cases have four entries and so
// pass the count; opposite voices give cos 180° = -1.
for (const [what, embeddings, failure] of [
  ['too few samples', samples(ENROLL_SAMPLES - 1), { reason: 'count' }],
  ['too many samples', samples(7), { reason: 'count' }],
  ['no list', 'voice', { reason: 'count' }],
  ['silence', [...samples(), Array(VOICEPRINT_DIM).fill(0)], { reason: 'invalid' }],
  ['a vector of another model', [...samples(), [1, 2]], { reason: 'invalid' }],
  ['two voices', [...samples(), voice(180)], { reason: 'inconsistent', minPairSimilarity: -1 }],
] as const) {
  test(`${what} make no voiceprint`, () => {
    const { store } = openStore();
    assert.deepEqual(store.enroll(embeddings, 'm'), { ok: false, ...failure });
    assert.equal(store.status().enrolled, false);
  });
}

test('the voiceprint follows the voice slowly, and never away from the enrolled one', () => {
  const { store, clock } = openStore();
  assert.equal(store.adapt(voice(0)).reason, 'not-enrolled');
  store.enroll(samples(), 'speaker-campplus');
  // cos 40° is about 0.77, above the 0.6 needed. The first sentence needs no waiting, since
  // `lastAdaptAt` is 0 after enrolment.
  assert.equal(store.adapt(voice(40)).adapted, true);
  assert.equal(store.adapt(voice(40)).reason, 'too-soon');
  // Makes eleven accepted sentences with the one above, of which the latest ten are kept.
  for (let time = 0; time < ADAPT_MAX_SAMPLES; time++) {
    clock.now += ADAPT_MIN_INTERVAL_MS;
    assert.equal(store.adapt(voice(40)).adapted, true);
  }
  clock.now += ADAPT_MIN_INTERVAL_MS;
  // Near what it learned, but not near the owner.
  assert.equal(store.adapt(voice(60)).reason, 'too-far');
  assert.equal(store.adapt([]).reason, 'invalid');
  assert.deepEqual([store.status().samples, store.status().adapted], [ENROLL_SAMPLES, ADAPT_MAX_SAMPLES]);
  store.enroll(samples(), 'speaker-campplus');
  assert.equal(store.status().adapted, 0);
  store.remove();
  // A second removal finds no file and must not throw.
  store.remove();
  assert.equal(store.status().enrolled, false);
});

test('it lies sealed on disk and opens in spite of a damaged later sentence', () => {
  const { store, file } = openStore();
  store.enroll(samples(), 'speaker-campplus');
  // The model's name would show in the file if the profile were stored as plain text.
  assert.ok(!readFileSync(file, 'utf8').includes('speaker'));
  if (process.platform !== 'win32') assert.equal(statSync(file).mode & 0o777, 0o600);
  const profile = store.load();
  assert.ok(profile);
  // A broken learned vector is dropped by itself, while a broken enrolled one, as below, makes the
  // whole profile unreadable.
  store.save({ ...profile, adapted: [voice(10), [1]] });
  assert.equal(store.status().adapted, 1);
  store.save({ ...profile, enrollment: [...profile.enrollment, [1]] });
  assert.equal(store.load(), undefined);
  // A well-formed profile without the sealed envelope isn't accepted either.
  writeFileSync(file, JSON.stringify(profile));
  assert.equal(store.load(), undefined);
});
