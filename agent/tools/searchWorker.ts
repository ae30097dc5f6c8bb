// Looks through files in a thread of its own, so that a pattern that takes for ever can be ended. It tells what it finds as
// it goes.

import { type Dirent, existsSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, join, matchesGlob, relative, sep } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { parentPort, workerData } from 'node:worker_threads';
import { isPathInside } from '../../src/base/files/insideRoot.ts';
import { HOLDS_SECRETS } from '../../src/base/files/secretFiles.ts';
import { linesOf, textOf } from './textFile.ts';

export interface Search {
  /** A folder or a file. */
  readonly place: string;
  /** For the names of files, such as "*.md". */
  readonly files: string;
  /** For lines; without it, files are searched. */
  readonly pattern?: RegExp | undefined;
  /** Looked through only when the search begins in it. */
  readonly applicationData?: string | undefined;
}

export interface Finding {
  readonly found?: string;
  /** Where nobody looked, although it was asked for. */
  readonly leftOut?: string;
}

const LARGE_BYTES = 20 * 1024 * 1024;
const SHOWN_CHARS = 300;
const SHOWN_BEFORE = 100;
/** Nobody looks for their own work in there. */
const skippedFolders = new Set(['.git', '.hg', '.svn', '.venv', '__pycache__', 'node_modules']);

// Some patterns would keep the usual engine busy for hours with a single line. After a while another one takes over.
setFlagsFromString('--enable-experimental-regexp-engine-on-excessive-backtracks');

const tell = (finding: Finding) => parentPort?.postMessage(finding);
const { place, files, pattern, applicationData }: Search = workerData;
const root = realpathSync.native(place);
const ownFolder = applicationData && existsSync(applicationData) ? realpathSync.native(applicationData) : undefined;
const isOwnData = (path: string) => ownFolder !== undefined && isPathInside(ownFolder, path);
/** Whoever names such a place has a person's word. */
const maySeeSecrets = HOLDS_SECRETS.test(place) || HOLDS_SECRETS.test(root);
const holdsSecrets = (path: string) => !maySeeSecrets && HOLDS_SECRETS.test(path);
const maySeeOwnData = isOwnData(root);
const nameOf = (path: string) => relative(place, path) || basename(path);

void search();

async function search(): Promise<void> {
  for (const path of statSync(place).isFile() ? [place] : filesIn(place)) {
    if (!pattern) tell({ found: path });
    else if (holdsSecrets(path)) tell({ leftOut: `${nameOf(path)} (holds secrets)` });
    else await searchLines(path, pattern);
  }
}

function* filesIn(folder: string): Generator<string> {
  for (const entry of entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (skippedFolders.has(entry.name)) tell({ leftOut: nameOf(path) });
      // No link is followed on the way.
      else if (!maySeeOwnData && isOwnData(join(root, relative(place, path)))) tell({ leftOut: nameOf(path) });
      else yield* filesIn(path);
    } else if (entry.isFile() ? isWanted(path) : leadsToFile(path)) {
      yield path;
    }
  }
}

function entriesOf(folder: string): readonly Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((one, other) => (one.name < other.name ? -1 : 1));
  } catch {
    tell({ leftOut: `${nameOf(folder)} (can't be read)` });
    return [];
  }
}

/** A link may lead to what the call wasn't allowed for. Folders inside are seen without it. */
function leadsToFile(link: string): boolean {
  const path = targetOf(link);
  if (path === undefined) return false;
  const target = statSync(path);
  if (!target.isDirectory() && !(target.isFile() && isWanted(link))) return false;
  const isOpen = isPathInside(root, path) && !holdsSecrets(path) && (maySeeOwnData || !isOwnData(path));
  if (!isOpen) tell({ leftOut: `${nameOf(link)} (leads to ${path})` });
  return isOpen && target.isFile();
}

/** Nothing when it leads nowhere, or in a circle. */
function targetOf(link: string): string | undefined {
  try {
    return realpathSync.native(link);
  } catch {
    return undefined;
  }
}

function isWanted(path: string): boolean {
  const name = visible(relative(place, path).split(sep).join('/'));
  const wanted = visible(files.replaceAll('\\', '/'));
  return matchesGlob(name, wanted.includes('/') ? wanted : `**/${wanted}`);
}

/** Patterns would pass over names that begin with a dot. */
function visible(path: string): string {
  return path.replace(/(^|\/)\.(?=[^./])/g, '$1\u2024');
}

async function searchLines(path: string, wanted: RegExp): Promise<void> {
  try {
    const isLarge = statSync(path).size > LARGE_BYTES;
    let number = 0;
    for await (const lines of isLarge ? linesOf(path) : [textOf(readFileSync(path))?.text.split('\n') ?? []]) {
      for (const line of lines) {
        number += 1;
        const match = wanted.exec(line.endsWith('\r') ? line.slice(0, -1) : line);
        if (!match) continue;
        const start = line.length > SHOWN_CHARS ? Math.max(0, match.index - SHOWN_BEFORE) : 0;
        tell({ found: `${path}:${number}: ${line.slice(start, start + SHOWN_CHARS).trim()}` });
      }
    }
  } catch {
    // One file doesn't stop the search.
    tell({ leftOut: `${nameOf(path)} (can't be read)` });
  }
}
