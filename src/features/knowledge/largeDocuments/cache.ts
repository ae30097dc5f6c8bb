// What was read of documents for one question stays beside the work: asked again, only segments that failed are read anew.

import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { jsonIn, list, number, present, record, text } from '../../../base/loose.ts';
import { inputSpillDir } from '../../../core/models/calls/inputFiles.ts';
import type { DocumentSegment } from '../../conversations/turns/message/largeDocuments.ts';
import type { Finding, SegmentRead } from './findings.ts';

/**
 * Raise this when the stored form changes: loadCache takes a file with another version as empty.
 */
const VERSION = 1;
const MAX_GOAL = 2000;

/** By the segment's index. */
export type ReadingCache = Map<number, SegmentRead>;

/** Nothing where no file can be kept. */
export function cachePathOf(
  workFolder: string,
  segments: readonly DocumentSegment[],
  goal: string,
): string | undefined {
  if (!workFolder) return undefined;
  // Goals that agree in their first 2000 characters after trimming share a file. The zero
  // characters keep neighbouring parts from running together.
  const sum = createHash('sha256').update(goal.trim().slice(0, MAX_GOAL)).update(`\0${segments.length}`);
  for (const { docName, text: written } of segments) {
    // Name, text and order of the segments all enter the sum, so a changed document leads to
    // another file rather than to stale findings.
    sum.update(`\0${docName}\0${sha256Hex(written)}`);
  }
  try {
    return join(inputSpillDir(workFolder), `mr-${sum.digest('hex').slice(0, 12)}.json`);
  } catch {
    // Without a path loadCache gives an empty map and saveCache does nothing, so reading goes on
    // uncached.
    return undefined;
  }
}

export function loadCache(path: string | undefined): ReadingCache {
  try {
    const stored = record(jsonIn(path ? readFileSync(path, 'utf8') : ''));
    const segments = stored.version === VERSION ? Object.entries(record(stored.segments)) : [];
    // JSON keys are strings. Turned back into numbers, they match the segment indexes by which the
    // map is asked.
    return new Map(segments.map(([index, read]) => [Number(index), readOf(read)]));
  } catch {
    return new Map();
  }
}

/** Whatever can't be kept is read again. */
export function saveCache(path: string | undefined, cache: ReadingCache): void {
  try {
    if (path) writeJsonAtomic(path, { version: VERSION, segments: Object.fromEntries(cache) });
  } catch {}
}

function readOf(stored: unknown): SegmentRead {
  const { relevant, summary, findings } = record(stored);
  // Rebuilt field by field, since the file may hold anything: only a literal true counts as
  // relevant.
  return { relevant: relevant === true, summary: text(summary), findings: list(findings).map(findingOf) };
}

function findingOf(stored: unknown): Finding {
  const { point, quote, page, section, lineFrom, lineTo, unverifiedNumbers } = record(stored);
  // An empty quote or section and a page 0 become undefined. The line numbers get no such
  // fallback, so a 0 among them isn't turned into undefined here.
  return present({
    ...{ point: text(point), quote: text(quote) || undefined, page: number(page) || undefined },
    ...{ section: text(section) || undefined, lineFrom: number(lineFrom), lineTo: number(lineTo) },
    unverifiedNumbers: list(unverifiedNumbers).map((token) => text(token)),
  }) as Finding;
}
