// Notices data files that a step has used although nobody gave them to the run: last year's table beside this year's, say.
// Whoever reads the step's result is told.

import { readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expandHome } from '../../../base/places/expandHome.ts';
import { i18nKey, localeForms, t } from '../../../base/texts/translate.ts';
import { DATA_ENDINGS, DATA_FILE_RE } from './mentionedFiles.ts';

export interface ScopeOptions {
  /** When the run began, in milliseconds since 1970: what has changed since is its own. */
  readonly since: number;
  /** The names in a folder. */
  readonly list?: (folder: string) => readonly string[];
  /** When a file was last written; nothing when that is unknown. */
  readonly mtime?: (path: string) => number | undefined;
}

type ToolCall = { readonly toolInput?: unknown };

const MAX_DEPTH = 6;
const MAX_CHARS = 400_000;
const MAX_NAME = 255;

/** Full paths. */
export function filesReadOutsideScope(
  toolCalls: readonly ToolCall[],
  given: readonly string[],
  { since, list = namesIn, mtime = writtenAt }: ScopeOptions,
): readonly string[] {
  const paths = given.map((path) => slashed(expandHome(path)));
  const givenNames = new Set(paths.map((path) => basename(path).toLowerCase()));
  const isCandidate = (name: string) => DATA_FILE_RE.test(name) && !/^(?:~\$|\.)/.test(name);
  const said = slashed(toolCalls.flatMap(({ toolInput }) => collectStrings(toolInput)).join('\n')).toLowerCase();
  if (said === '') return [];
  return [...new Set(paths.map((path) => dirname(path)))].flatMap((folder) => {
    const candidates = list(folder).filter(isCandidate);
    const known = new Set([...givenNames, ...candidates.map((name) => name.toLowerCase())]);
    const used = namedIn(said, known).difference(givenNames);
    return candidates
      .filter((name) => used.has(name.toLowerCase()))
      .map((name) => join(folder, name))
      .filter((path) => (mtime(path) ?? 0) < since);
  });
}

/** The known files that a text names. "my sales.csv" doesn't name "sales.csv" when both are known, "old_sales.csv" never. */
function namedIn(text: string, known: ReadonlySet<string>): ReadonlySet<string> {
  const named = new Set<string>();
  for (const { 0: ending, index } of text.matchAll(DATA_ENDINGS)) {
    const end = index + ending.length;
    const [line = ''] = /[^/\n]*$/.exec(text.slice(Math.max(0, end - MAX_NAME), end)) ?? [];
    const starts = [...line.matchAll(/(?<![\p{L}\p{N}_-])\S/gu)].map((start) => line.slice(start.index));
    const name = starts.find((start) => known.has(start));
    if (name !== undefined) named.add(name);
  }
  return named;
}

/** Every text within a value, as far as it is worth looking. */
function collectStrings(value: unknown): readonly string[] {
  const found: string[] = [];
  let left = MAX_CHARS;
  const collect = (inner: unknown, depth: number): void => {
    if (left <= 0 || depth > MAX_DEPTH) return;
    if (typeof inner === 'string') {
      found.push(inner.slice(0, left));
      left -= inner.length;
    } else if (typeof inner === 'object' && inner !== null) {
      for (const part of Object.values(inner)) collect(part, depth + 1);
    }
  };
  collect(value, 0);
  return found;
}

const slashed = (path: string) => path.replaceAll('\\', '/');

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    // Moved or closed to us since: there is nothing to compare with.
    return [];
  }
}

const writtenAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs;

const HEADER = i18nKey('另外参考了以下文件');

/** Puts the files in front of a step's result, unless it names them itself. */
export function withExtraFilesNotice(text: string, extraFiles: readonly string[]): string {
  const isTold = localeForms(HEADER).some((header) => text.includes(header));
  const said = text.toLowerCase();
  const untold = extraFiles.filter((path) => !isTold || !said.includes(basename(path).toLowerCase()));
  if (untold.length === 0) return text;
  const heading = t('{p0}（任务说明里没有给，这一步的操作里用到了它们；结论里来自这些文件的内容请先核对再用）：', {
    p0: t(HEADER),
  });
  return [heading, ...untold.map((path) => t('- {p0}（{p1}）', { p0: basename(path), p1: path })), '', text].join('\n');
}
