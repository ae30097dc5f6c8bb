// Places that agents may only read, because the company says so: calls that may change something there.

import { homedir } from 'node:os';
import { matchesGlob, resolve } from 'node:path';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { ReadOnlySubpaths } from '../../governance/requirementFields.ts';
import type { ToolCallAssessment } from '../call/assess.ts';
import { withHome } from '../call/ownData.ts';
import { slashed } from '../call/writtenPaths.ts';
import { changedWords } from '../command/changedWords.ts';
import { expandBraces } from '../rules/match.ts';
import { isReadOnlyConnectorToolName, isReadOnlyToolName } from '../toolNames.ts';

export const MAY_ONLY_READ = i18nKey('公司规定 AI 只能读取这个位置');

export const readOnlyReason = (pattern: string): string => t('公司规定 AI 只能读取「{p0}」，不能改动', { p0: pattern });

interface NamingCall {
  readonly toolName: string;
  readonly subjects: ToolCallAssessment['subjects'];
  /** What the scripts do that the call runs. */
  readonly scripts?: readonly string[];
  /** The files behind links. */
  readonly targets: readonly string[];
  /** Where relative paths may start. */
  readonly folders: readonly string[];
}

const MAX_EXPANSIONS = 64;
const PWD = /^(?:\$(?:PWD\b|\{PWD\}|\(pwd\))|`pwd`)/;

/** The first of the company's patterns that such a call goes against. */
export function readOnlyPatternFor(call: NamingCall, { patterns }: ReadOnlySubpaths): string | undefined {
  const { toolName, subjects, scripts = [], targets, folders } = call;
  if (isReadOnlyToolName(toolName) || isReadOnlyConnectorToolName(toolName)) return undefined;
  const commands = subjects.flatMap(({ category, text }) => (category === 'command' ? [text] : []));
  const files = subjects.flatMap(({ category, text }) => (category === 'path' ? [text] : []));
  const changed = [
    ...files.flatMap((path) => folders.map((folder) => resolve(folder, withHome(path)))),
    ...[...commands, ...scripts].flatMap((command) => placesChanged(command, folders)),
  ];
  if (changed.length === 0) return undefined;
  const paths = [...new Set([...changed, ...targets].map(slashed))];
  return patterns.find((pattern) => {
    const place = placeOf(pattern);
    return paths.some((path) => place.test(path) || mayMean(path, pattern));
  });
}

function placesChanged(command: string, starts: readonly string[]): readonly string[] {
  const { words, folders } = changedWords(command);
  const budget = { left: MAX_EXPANSIONS };
  const named = words.flatMap((word) => expandBraces(withHome(word.replace(PWD, '.')), budget));
  const entered = starts.flatMap((start) => folders.map((folder) => resolve(start, withHome(folder))));
  return entered.flatMap((folder) => named.map((word) => resolve(folder, word)));
}

/** The place itself and all in it. A relative pattern counts in every folder. Most systems don't tell upper from lower case. */
function placeOf(pattern: string): RegExp {
  const path = plain(pattern);
  const glob = path.replace(/\*\*\/?|\*|\?|[^\w/]/g, (sign) => {
    if (sign.startsWith('**')) return '.*';
    return sign === '*' ? '[^/]*' : sign === '?' ? '[^/]' : `\\${sign}`;
  });
  return new RegExp(`${isAbsolute(path) ? '^' : '(?:^|/)'}${glob}(?:/|$)`, process.platform === 'linux' ? 's' : 'is');
}

const plain = (pattern: string): string =>
  slashed(pattern.replace(/^~(?=[/\\]|$)/, homedir))
    .replace(/^\.\//, '')
    .replace(/(?:\/\**)+$/, '');

const isAbsolute = (path: string): boolean => /^(?:\/|[a-z]:)/i.test(path);

/** Whether a shell may make the place of a path with patterns of its own, such as "con*". One that fits anything tells nothing. */
function mayMean(path: string, pattern: string): boolean {
  if (!/[*?[]/.test(path)) return false;
  const [given, wanted] = [path.split('/'), plain(pattern).split('/')];
  const fits = (name: string, at: number) => {
    const sign = given[at] ?? '';
    return sign === name || (/[^*?]/.test(sign) && matchesGlob(name, sign));
  };
  const starts = isAbsolute(plain(pattern)) ? [0] : given.keys();
  return [...starts].some((start) => wanted.every((name, at) => fits(name, start + at)));
}
