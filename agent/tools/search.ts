// Tools that look through folders.

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { text } from '../../src/base/loose.ts';
import type { Finding, Search } from './searchWorker.ts';
import { fields, pathIn, type Tool } from './tool.ts';

const MAX_ENTRIES = 1000;
const MAX_MATCHES = 200;
const MAX_LEFT_OUT = 10;
const MAX_SECONDS = 60;

export const listTool: Tool<'list_directory'> = {
  name: 'list_directory',
  description: 'Lists a folder: files with their size in bytes, folders with "/" behind their name.',
  parameters: fields({ 'path?': ['string', 'Folder; the working folder when absent'] }),
  async run(input, context) {
    const folder = pathIn(input, context);
    const entries = await readdir(folder, { withFileTypes: true });
    // Cut before the calls to stat, so a huge folder costs at most 1000 of them.
    const lines = entries.slice(0, MAX_ENTRIES).map(async (entry) => {
      if (entry.isDirectory()) return `${entry.name}/`;
      // Unlike the entry itself, stat follows links: a link to a folder gets its "/" too. A
      // failure becomes undefined, so one bad entry doesn't spoil the list.
      const found = await stat(join(folder, entry.name)).catch(() => undefined);
      return found?.isDirectory() ? `${entry.name}/` : `${entry.name} (${found?.size ?? 'broken link'})`;
    });
    // With 1200 entries, 1000 are listed and the last line is "[200 more]".
    const rest = entries.length > MAX_ENTRIES ? [`[${entries.length - MAX_ENTRIES} more]`] : [];
    return [...(await Promise.all(lines)), ...rest].join('\n') || '[The folder is empty.]';
  },
};

export const searchTool: Tool<'search_files'> = {
  name: 'search_files',
  description:
    'Finds files by name, or lines in files. Gives "path:line: text" for each match of "pattern"; without a pattern, the paths that match "files".',
  parameters: fields({
    'pattern?': ['string', 'JavaScript regular expression for a line'],
    'files?': ['string', 'Glob for the files to look at, such as "*.md" at any depth or "docs/*.md"'],
    'path?': ['string', 'Folder or file to search; the working folder when absent'],
  }),
  async run(input, context) {
    const place = pathIn(input, context);
    // The system's own word says best what is wrong.
    await stat(place);
    // An empty pattern counts as none. One that isn't valid throws here, before a thread is
    // started.
    const pattern = text(input.pattern) ? patternOf(text(input.pattern)) : undefined;
    const wanted = { place, files: text(input.files) || '*', pattern, applicationData: context.applicationData };
    const findings = await search(wanted, context.signal);
    const { found, leftOut, ending } = findings;
    // "[Nothing found.]" appears only after a complete search; one cut short gives its ending
    // instead. The slice is needed because at least 201 matches have come in when the limit ends
    // the search.
    return [
      ...(found.length > 0 ? found.slice(0, MAX_MATCHES) : ending ? [] : ['[Nothing found.]']),
      ...(leftOut.length > 0 ? [`[Left out: ${shortened(leftOut)}. To look there, give it as "path".]`] : []),
      ...(ending ? [ending] : []),
    ].join('\n');
  },
};

/** Strict only where names of characters demand it: most patterns are written for laxer engines. */
const patternOf = (written: string) => new RegExp(written, /\\[pu]\{/i.test(written) ? 'u' : '');

/**
 * Twelve names become the first ten and "2 more".
 */
const shortened = (names: readonly string[]) =>
  [
    ...names.slice(0, MAX_LEFT_OUT),
    ...(names.length > MAX_LEFT_OUT ? [`${names.length - MAX_LEFT_OUT} more`] : []),
  ].join(', ');

/** What was found until the search was over, too long or stopped; `ending` says why it isn't whole. */
async function search(workerData: Search, signal: AbortSignal) {
  // A signal that is already aborted fires no event, so the listener below would miss it.
  signal.throwIfAborted();
  const found: string[] = [];
  const leftOut: string[] = [];
  const worker = new Worker(new URL('./searchWorker.ts', import.meta.url), { workerData });
  // Whichever comes first settles it: too many matches, an error, the worker's exit, an abort or
  // the timer. Later calls have no effect.
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  worker.on('message', (finding: Finding) => {
    if (finding.found) found.push(finding.found);
    if (finding.leftOut) leftOut.push(finding.leftOut);
    // Exactly 200 matches are still a whole result; only the 201st proves that there are more.
    if (found.length > MAX_MATCHES) resolve('[More matches: search closer.]');
  });
  worker.on('error', reject);
  // The empty string marks a search that ran to its end.
  worker.on('exit', () => resolve(''));
  // An abort rejects, so the matches so far are dropped, while running out of time resolves and
  // keeps them.
  const stop = () => reject(signal.reason);
  signal.addEventListener('abort', stop);
  const timer = setTimeout(resolve, MAX_SECONDS * 1000, `[Stopped after ${MAX_SECONDS} seconds: search closer.]`);
  try {
    // The worker's messages fill both arrays while this waits.
    return { ending: await promise, found, leftOut };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
    // Ends the thread even in the middle of a slow pattern, which couldn't react to a message.
    await worker.terminate();
  }
}
