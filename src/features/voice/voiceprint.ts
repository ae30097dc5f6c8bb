// The voiceprint of the one person to whom the assistant listens: vectors of some sentences that they spoke for it, and of
// later ones, by which it follows the voice over time. Sealed on disk, as it tells one person from all others.

import { readFileSync, rmSync } from 'node:fs';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { decryptLocalConfigString, encryptLocalConfigString, isLocalConfigEncEnvelope } from '../../base/localSeal.ts';
import { jsonIn, list, number, record, text } from '../../base/loose.ts';

/** Of the vectors that the speaker model gives. */
export const VOICEPRINT_DIM = 192;
export const ENROLL_SAMPLES = 3;
const MOST_SAMPLES = 6;
/** Samples further apart come from two people, or one of them is noise. */
export const ENROLL_MIN_PAIR_SIMILARITY = 0.45;
/** One sample counts as much as so many later sentences. */
const ENROLL_WEIGHT = 3;
export const ADAPT_MIN_INTERVAL_MS = 10 * 60_000;
/** Stricter than what wakes the assistant: whoever resembles the owner must not become the owner bit by bit. */
export const ADAPT_MIN_SIMILARITY = 0.6;
export const ADAPT_MAX_SAMPLES = 10;

type Vector = readonly number[];

export interface VoiceprintProfile {
  readonly version: 1;
  /** The speaker model from which the vectors come. */
  readonly model: string;
  readonly enrollment: readonly Vector[];
  /** Oldest first. */
  readonly adapted: readonly Vector[];
  readonly centroid: Vector;
  /** All times are milliseconds since 1970. */
  readonly createdAt: number;
  readonly updatedAt: number;
  /** 0 after the enrolment. */
  readonly lastAdaptAt: number;
}

export type VoiceprintStatus =
  | { readonly enrolled: false; readonly samples: 0; readonly adapted: 0 }
  | ({ readonly enrolled: true; readonly samples: number; readonly adapted: number } & Pick<
      VoiceprintProfile,
      'createdAt' | 'updatedAt' | 'centroid'
    >);

export type EnrollmentFailure =
  | { readonly ok: false; readonly reason: 'count' | 'invalid' }
  | { readonly ok: false; readonly reason: 'inconsistent'; readonly minPairSimilarity: number };

export interface Adaptation {
  readonly ok: true;
  readonly adapted: boolean;
  readonly reason?: 'not-enrolled' | 'invalid' | 'too-soon' | 'too-far';
  readonly status: VoiceprintStatus;
}

const lengthOf = (vector: Vector) => Math.hypot(...vector);
const normalized = (vector: Vector): Vector => {
  const length = lengthOf(vector);
  return vector.map((each) => each / length);
};
const similarity = (one: Vector, other: Vector) =>
  one.reduce((sum, each, at) => sum + each * (other[at] ?? 0), 0) / (lengthOf(one) * lengthOf(other));

/** Silence gives a vector without a direction, which is none of a voice. */
function isVector(value: unknown): value is Vector {
  return (
    Array.isArray(value) &&
    value.length === VOICEPRINT_DIM &&
    value.every((each) => typeof each === 'number' && Number.isFinite(each)) &&
    lengthOf(value) > 0
  );
}

export function validateEnrollment(
  embeddings: unknown,
): EnrollmentFailure | { readonly ok: true; readonly vectors: readonly Vector[] } {
  const samples = list(embeddings);
  if (samples.length < ENROLL_SAMPLES || samples.length > MOST_SAMPLES) return { ok: false, reason: 'count' };
  if (!samples.every(isVector)) return { ok: false, reason: 'invalid' };
  const pairs = samples.flatMap((one, at) => samples.slice(at + 1).map((other) => similarity(one, other)));
  const minPairSimilarity = Math.min(1, ...pairs);
  if (minPairSimilarity < ENROLL_MIN_PAIR_SIMILARITY) return { ok: false, reason: 'inconsistent', minPairSimilarity };
  return { ok: true, vectors: samples };
}

export function weightedCentroid(enrolled: readonly Vector[], adapted: readonly Vector[]): Vector {
  const weighted = [
    ...enrolled.map((vector) => ({ vector: normalized(vector), weight: ENROLL_WEIGHT })),
    ...adapted.map((vector) => ({ vector: normalized(vector), weight: 1 })),
  ];
  const sum = Array.from({ length: VOICEPRINT_DIM }, (_, at) =>
    weighted.reduce((total, { vector, weight }) => total + weight * (vector[at] ?? 0), 0),
  );
  return normalized(sum);
}

export interface VoiceprintPlaces {
  /** Both are asked at each use, since they follow the account. */
  readonly file: () => string;
  readonly keyFolder: () => string;
  readonly now?: () => number;
}

export class VoiceprintStore {
  readonly #places: VoiceprintPlaces;
  readonly #now: () => number;

  constructor(places: VoiceprintPlaces) {
    this.#places = places;
    this.#now = places.now ?? Date.now;
  }

  /** Nothing when there is none that can be opened and read. */
  load(): VoiceprintProfile | undefined {
    try {
      const envelope = jsonIn(readFileSync(this.#places.file(), 'utf8'));
      if (!isLocalConfigEncEnvelope(envelope)) return undefined;
      return parseProfile(jsonIn(decryptLocalConfigString(envelope, this.#places.keyFolder())));
    } catch {
      return undefined;
    }
  }

  save(profile: VoiceprintProfile): void {
    const envelope = encryptLocalConfigString(JSON.stringify(profile), this.#places.keyFolder());
    writeFileAtomicSync(this.#places.file(), JSON.stringify(envelope));
  }

  status(): VoiceprintStatus {
    return statusOf(this.load());
  }

  /** Replaces an earlier voiceprint with all that it learned. */
  enroll(
    embeddings: unknown,
    model: string,
  ): EnrollmentFailure | { readonly ok: true; readonly status: VoiceprintStatus } {
    const checked = validateEnrollment(embeddings);
    if (!checked.ok) return checked;
    const enrollment = checked.vectors.map(normalized);
    const now = this.#now();
    const profile: VoiceprintProfile = {
      ...{ version: 1, model, enrollment, adapted: [], centroid: weightedCentroid(enrollment, []) },
      ...{ createdAt: now, updatedAt: now, lastAdaptAt: 0 },
    };
    this.save(profile);
    return { ok: true, status: statusOf(profile) };
  }

  /** Learns from a sentence that was accepted as the owner's. */
  adapt(embedding: unknown): Adaptation {
    const profile = this.load();
    const refused = (reason: Adaptation['reason']): Adaptation => ({
      ...{ ok: true, adapted: false, status: statusOf(profile) },
      ...(reason && { reason }),
    });
    if (!profile) return refused('not-enrolled');
    if (!isVector(embedding)) return refused('invalid');
    const now = this.#now();
    if (now - profile.lastAdaptAt < ADAPT_MIN_INTERVAL_MS) return refused('too-soon');
    // Only the enrolled voice counts here, or the voiceprint could wander off step by step.
    const enrolled = weightedCentroid(profile.enrollment, []);
    if (similarity(embedding, enrolled) < ADAPT_MIN_SIMILARITY) return refused('too-far');
    const adapted = [...profile.adapted, normalized(embedding)].slice(-ADAPT_MAX_SAMPLES);
    const centroid = weightedCentroid(profile.enrollment, adapted);
    const learned = { ...profile, adapted, centroid, updatedAt: now, lastAdaptAt: now };
    this.save(learned);
    return { ok: true, adapted: true, status: statusOf(learned) };
  }

  remove(): void {
    rmSync(this.#places.file(), { force: true });
  }
}

function statusOf(profile: VoiceprintProfile | undefined): VoiceprintStatus {
  if (!profile) return { enrolled: false, samples: 0, adapted: 0 };
  const { enrollment, adapted, createdAt, updatedAt, centroid } = profile;
  return { enrolled: true, samples: enrollment.length, adapted: adapted.length, createdAt, updatedAt, centroid };
}

function parseProfile(stored: unknown): VoiceprintProfile | undefined {
  const { version, model, enrollment, adapted, centroid, createdAt, updatedAt, lastAdaptAt } = record(stored);
  const enrolled = list(enrollment);
  if (version !== 1 || !isVector(centroid) || enrolled.length === 0 || !enrolled.every(isVector)) return undefined;
  return {
    ...{ version, model: text(model), enrollment: enrolled, adapted: list(adapted).filter(isVector), centroid },
    ...{ createdAt: number(createdAt), updatedAt: number(updatedAt), lastAdaptAt: number(lastAdaptAt) },
  };
}
