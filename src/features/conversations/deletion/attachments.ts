// Which of the files that people attached belong to one conversation alone. Each has a key in its name, and whoever uses the
// file holds that key in its text: a file counts as used as long as any text of the account may still name it.

import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { flushCoalescedWrites, hasPendingWrite } from '../../../base/files/coalescedWrite.ts';
import { record } from '../../../base/loose.ts';
import { QUEUE_FILE } from './pendingDeletes.ts';

const INPUT_KEY = /^\d{10,}_[0-9a-f]{6}_/;

/** A text, or the content of a file. */
type Holder = string | Buffer;

/** The attached files by key, of those that these texts name. `home` is the account's. */
export async function attachmentsNamedIn(home: string, texts: readonly Holder[]): Promise<Map<string, string[]>> {
  const folder = join(home, 'attachments', '_input');
  const named = new Map<string, string[]>();
  for (const name of await namesIn(folder)) {
    const key = INPUT_KEY.exec(name)?.[0];
    if (!key || !texts.some((text) => text.includes(key))) continue;
    named.set(key, [...(named.get(key) ?? []), join(folder, name)]);
  }
  return named;
}

/** Those that no other text names. Fails when that can't be told. */
export async function exclusiveInputAttachments(
  named: ReadonlyMap<string, readonly string[]>,
  holders: AsyncIterable<Holder>,
): Promise<readonly string[]> {
  const unused = new Map(named);
  if (unused.size === 0) return [];
  for await (const holder of holders) {
    for (const key of unused.keys()) if (holder.includes(key)) unused.delete(key);
    if (unused.size === 0) return [];
  }
  return [...unused.values()].flat();
}

/** All texts in the account's home that may name an attached file, but for transcripts whose names begin so. */
export async function* otherHolders(home: string, ownTranscript: string): AsyncGenerator<Buffer> {
  await flushCoalescedWrites();
  const filesOf = async (folder: string, isMeant: (name: string) => boolean = () => true) =>
    (await namesIn(join(home, folder))).filter(isMeant).map((name) => join(home, folder, name));
  const paths = [
    ...(await filesOf('transcripts', (name) => !name.startsWith(ownTranscript))),
    ...(await filesOf('.', (name) => name.endsWith('.json') && name !== QUEUE_FILE)),
    ...(await filesOf('workspace-run-archive')),
    ...(await filesOf('super-task-choice-gates')),
    join(home, 'quorvane-agent', 'cron', 'jobs.json'),
  ];
  for (const path of paths) {
    if (hasPendingWrite(path)) throw new Error(`${path} has changes that aren't on disk`);
    const content = await contentOf(path);
    if (content) yield content;
  }
}

/** Nothing for folders and for what isn't there. */
export async function contentOf(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    if (isAbsence(error)) return undefined;
    throw error;
  }
}

export async function namesIn(folder: string): Promise<readonly string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isAbsence(error)) return [];
    throw error;
  }
}

const isAbsence = (error: unknown): boolean => ['ENOENT', 'ENOTDIR', 'EISDIR'].includes(String(record(error).code));
