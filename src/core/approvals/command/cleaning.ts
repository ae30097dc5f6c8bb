// Deletions with which a project's tasks clean up after themselves: `rm -rf dist build/*.js`. They name plain paths below
// the folder that the task runs in.

import { posix } from 'node:path';
import { codeOption } from './code.ts';
import { RUNS_LATER } from './filesRunLater.ts';
import { scan } from './scan.ts';
import { commandsInCode } from './taskCode.ts';
import { tokenize } from './tokens.ts';

export interface Cleaning {
  /** The command without such deletions. */
  readonly rest: string;
  /** The folders that must not lead elsewhere through a link. */
  readonly folders: readonly string[];
}

const DELETES =
  /^(?:(?:then|else|do|npx|bunx|pnpx|shx|yarn|pnpm exec|npm exec|cross-env)\s+(?:--\s+)?)*(?:rm|rmdir|unlink|rimraf|del-cli)\s/;
const HARMLESS_REDIRECTION = /(?<!\s)\s*(?:&|\d)?>\s*(?:\/dev\/null|&\d)(?=\s|$)/g;
/** Nothing that a shell could make another path of, but "*". */
const PLAIN_TEXT = /^[\p{L}\p{N}\s"'_@*{},.+=/-]+$/u;
/** No part is "..", or could become it. */
const PLAIN_PART =
  /^(?:\.?[\p{L}\p{N}_@+-][\p{L}\p{N}_@+=.-]*|(?!\.)(?:[\p{L}\p{N}_@+=.*-]|\{[\p{L}\p{N}][\p{L}\p{N}_.-]*(?:,[\p{L}\p{N}][\p{L}\p{N}_.-]*)*\})+)$/u;
const CHANGES_FOLDER = /(?<![\w.-])(?:cd|chdir)(?![\w.:-])\s*(?:\/d\s+)?["']?([^\s;&|"')]*)/g;
/** After these a plain path may lead anywhere. */
const LEADS_ELSEWHERE =
  /(?<![\w./-])(?:pushd|popd|eval|source|ln|mklink|alias|function|set-location)(?![\w./:-])|(?:^|[;&|(])\s*\.\s|\(\)|CDPATH/i;

/** Longer scripts are judged as they are. */
const MAX_LENGTH = 20_000;
const MAX_PATH = 1000;

/** Whether a path surely lies below the folder that it starts in, and isn't all that lies there. */
const isPlainPath = (path: string): boolean => {
  const parts = path.replace(/^(?:\.\/)+|\/+$/g, '').split('/');
  return (
    path.length <= MAX_PATH &&
    parts.every((part) => PLAIN_PART.test(part)) &&
    /[\p{L}\p{N}]/u.test(path) &&
    !RUNS_LATER.test(path)
  );
};

/** Where links count: the path without its last part, which is itself deleted, or up to what a "*" stands for. */
function folderOf(path: string): string {
  const fixed = path.replace(/[^/]*[*{].*/s, '');
  return fixed === path && !path.endsWith('/') ? path.replace(/[^/]*$/, '') : fixed;
}

/** The paths that a simple command deletes; nothing when it may do anything else. */
function cleaned(command: string): readonly string[] | undefined {
  const [program = '', ...args] = tokenize(command);
  const carriesCode = codeOption(program);
  if (carriesCode && !/[$`<>]/.test(command) && args.some((arg) => carriesCode.test(arg))) {
    return commandsInCode(program, args.join('\n'))?.length === 0 ? [] : undefined;
  }
  const text = command.replace(HARMLESS_REDIRECTION, '');
  if (!DELETES.test(text) || !PLAIN_TEXT.test(text)) return undefined;
  const paths = tokenize(text.replace(DELETES, '')).filter((word) => !/^--?[a-zA-Z-]*$/.test(word));
  return paths.every(isPlainPath) ? paths : undefined;
}

export function withoutCleaning(command: string): Cleaning {
  const unchanged = { rest: command, folders: [] };
  if (command.length > MAX_LENGTH) return unchanged;
  const entered = [...command.matchAll(CHANGES_FOLDER)].map(([, folder = '']) => folder);
  if (LEADS_ELSEWHERE.test(command) || !entered.every(isPlainPath)) return unchanged;
  const { pipelines, documents, isUnclear } = scan(command);
  if (documents.length > 0 || isUnclear) return unchanged;
  const deleted = pipelines.map((pipeline) => (pipeline.length === 1 ? cleaned(pipeline[0] ?? '') : undefined));
  if (deleted.every((paths) => paths === undefined)) return unchanged;
  const rest = pipelines.filter((_, at) => deleted[at] === undefined).map((pipeline) => pipeline.join(' | '));
  const starts = ['', ...entered, posix.join(...entered)];
  const folders = deleted.flatMap((paths) => paths ?? []).map(folderOf);
  return {
    rest: rest.join('\n'),
    folders: [...new Set(starts.flatMap((start) => folders.map((folder) => posix.join(start, folder))))],
  };
}
