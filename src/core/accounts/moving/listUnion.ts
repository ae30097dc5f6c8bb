// Adds to a JSON file with a list what a second such file holds beyond it. Nothing that is there changes, and a file that
// can't be understood stays as it is.

import { readFileSync } from 'node:fs';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { retryOnLock } from '../../../base/files/lockRetry.ts';
import { type Loose, list, record } from '../../../base/loose.ts';

/** Gives the number of elements added. Fails when a file can't be read now or the result can't be written. */
export function unionArrayStore(fromFile: string, toFile: string): number {
  const from = readStored(fromFile);
  const member = Array.isArray(from)
    ? undefined
    : Object.keys(record(from)).find((name) => Array.isArray(record(from)[name]));
  const incoming = listIn(from, member);
  if (!incoming?.length) return 0;

  const to = readStored(toFile);
  if (to === undefined) {
    write(toFile, from);
    return incoming.length;
  }
  // A list in another member holds something else.
  const present = listIn(to, member);
  if (!present) return 0;

  const union = unionOf(present, incoming);
  if (union.length === present.length) return 0;
  write(toFile, member === undefined ? union : { ...(to as Loose), [member]: union });
  return union.length - present.length;
}

/** What is present, then what only the other list holds. */
export function unionOf(present: readonly unknown[], incoming: readonly unknown[]): readonly unknown[] {
  const known = new Set(present.map(identityOf));
  const added = incoming.filter((element) => {
    const identity = identityOf(element);
    return !known.has(identity) && known.add(identity);
  });
  return [...present, ...added];
}

/** Undefined without a file; null when it holds no JSON. */
function readStored(path: string): unknown {
  let text: string;
  try {
    text = retryOnLock(() => readFileSync(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
  try {
    return parseJsonFile(text);
  } catch {
    return null;
  }
}

function listIn(stored: unknown, member: string | undefined): readonly unknown[] | undefined {
  const value = member === undefined ? stored : record(stored)[member];
  return Array.isArray(value) ? list(value) : undefined;
}

function identityOf(element: unknown): string {
  const { id, job_id, jobId } = record(element);
  return JSON.stringify(id ?? job_id ?? jobId ?? element);
}

const write = (path: string, value: unknown) => writeFileAtomicSync(path, JSON.stringify(value, null, 2));
