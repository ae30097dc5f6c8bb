// Finds the files that a step's result names, whatever shape the result has. Only absolute paths of files that exist count.

import { realpath, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { isRecord, jsonIn } from '../../../base/loose.ts';

/** Every one is looked for on disk. */
const MAX_PATH_CANDIDATES = 500;
const MAX_DEPTH = 6;
const LONGEST_PATH = 4096;

const enclosed = [/`([^`\n]+)`/g, /"([^"\n]+)"/g, /'([^'\n]+)'/g, /<([^<>\n]+)>/g, /“([^“”\n]+)”/g];
const bare = /[a-z]:\\[^\s`'"<>|]+|\/[^\s`'"<>|]{3,}/gi;
const isWindowsPath = (path: string) => /^[a-z]:\\/i.test(path);
/** Two slashes begin the rest of a web address, or on Windows another computer's folder, which mustn't even be looked at. */
const isAbsolutePath = (path: string) => isWindowsPath(path) || /^\/(?![/\\])/.test(path);
const trailingMarks = new Set('.,;:)]。；，：）】');
/** Chinese goes on after a path without a blank. */
const chineseMarks = /[，。；：、！？（）【】“”《》「」]/;

/** In the order in which they are named. */
export async function collectPaths(value: unknown): Promise<string[]> {
  const tried = new Set<string>();
  const found: string[] = [];
  for (const candidate of candidatesIn(value)) {
    for (const path of new Set([candidate, withoutTrailingMarks(candidate)])) {
      if (tried.has(path)) continue;
      if (tried.size >= MAX_PATH_CANDIDATES) return found;
      tried.add(path);
      if (await isFile(path)) {
        found.push(path);
        break;
      }
    }
  }
  return found;
}

/** Those that lie in one of the directories, also when a link leads there. */
export async function workflowResultPaths(outputs: unknown, directories: readonly string[]): Promise<string[]> {
  const roots = (await Promise.all(directories.map(realPathOf))).filter((path) => path !== undefined);
  const paths = await collectPaths(outputs);
  const targets = await Promise.all(paths.map(realPathOf));
  return paths.filter((_, at) => {
    const target = targets[at];
    return target !== undefined && roots.some((root) => isPathInside(root, target));
  });
}

function* candidatesIn(value: unknown): Generator<string> {
  for (const text of textsIn(value)) {
    const named = [text, ...enclosed.flatMap((pattern) => [...text.matchAll(pattern)].map(([, path = '']) => path))];
    const inPassing = [text, ...text.split(chineseMarks)].flatMap((part) => part.match(bare) ?? []);
    for (const path of [...named, ...inPassing]) {
      if (path.length > LONGEST_PATH || !isAbsolutePath(path)) continue;
      yield isWindowsPath(path) ? win32.normalize(path) : path;
    }
  }
}

/** A text that is JSON counts as what it says. */
function* textsIn(value: unknown, depth = 0): Generator<string> {
  if (depth > MAX_DEPTH) return;
  if (typeof value === 'string') {
    const parsed = /^\s*[[{"]/.test(value) ? jsonIn(value) : undefined;
    if (parsed === undefined) yield value;
    else yield* textsIn(parsed, depth + 1);
  } else if (Array.isArray(value) || isRecord(value)) {
    for (const item of Object.values(value)) yield* textsIn(item, depth + 1);
  }
}

function withoutTrailingMarks(path: string): string {
  let end = path.length;
  while (trailingMarks.has(path.charAt(end - 1))) end--;
  return path.slice(0, end);
}

const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

const realPathOf = (path: string): Promise<string | undefined> => realpath(path).catch(() => undefined);
