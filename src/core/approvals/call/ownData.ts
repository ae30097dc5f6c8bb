// The application's own data: whatever the mode, no tool and no command uses it without a person's word. What employees
// work on isn't part of it.

import { homedir } from 'node:os';
import { join, matchesGlob, relative, resolve, sep } from 'node:path';
import { ENVIRONMENT } from '../../../../agent/contract.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { WORK_AMONG_DATA } from '../../../base/places/documents.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import type { ToolSubject } from './subjects.ts';

export const USES_OWN_DATA = i18nKey('使用本应用自己的数据');

type Subjects = readonly Pick<ToolSubject, 'category' | 'text'>[];

/** What may be a path in a command. */
export const WORD = /[^\s"'`<>|;&()=]+/g;
const NAMES_AGENT_HOME = new RegExp(String.raw`^\$\{?${ENVIRONMENT.home}\b`);

export const wordsOf = (subjects: Subjects): readonly string[] =>
  subjects.flatMap(({ category, text }) =>
    category === 'path' ? [text] : category === 'command' ? (text.match(WORD) ?? []) : [],
  );

export const withHome = (word: string): string => word.replace(/^(?:~|\$HOME|\$\{HOME\})(?=[/\\]|$)/, homedir);

export const isOwnData = (ownFolder: string, path: string): boolean =>
  isInside(ownFolder, path) &&
  !isInside(join(ownFolder, WORK_AMONG_DATA), path) &&
  !SUPER_TASKS.test(relative(ownFolder, path));

/** Where super tasks work, in the account's home. */
const SUPER_TASKS = /^accounts[\\/][^\\/]+[\\/]workspaces[\\/]super-tasks(?:[\\/]|$)/;

/** Most systems take upper and lower case for the same. */
function isInside(folder: string, path: string): boolean {
  const name = (text: string) => (process.platform === 'linux' ? text : text.toLowerCase());
  return isPathInside(name(folder), name(path));
}

/** Whether a pattern such as `~/.config/*` finds the folder, whatever it looks for in there. */
function findsByPattern(ownFolder: string, path: string): boolean {
  if (!/[*?[{]/.test(path)) return false;
  const depth = ownFolder.split(sep).length;
  return matchesGlob(ownFolder, path.split(sep).slice(0, depth).join(sep));
}

/** As far as the words tell: a link may lead there, too. */
export function namesOwnData(words: readonly string[], folder: string, ownFolder: string): boolean {
  const named = words.map(withHome);
  // A command may go to a folder around it first, and name the rest from there.
  const starts = new Set([
    folder,
    ...named.map((word) => resolve(folder, word)).filter((at) => isInside(at, ownFolder)),
  ]);
  const isOwn = (path: string) => isOwnData(ownFolder, path) || findsByPattern(ownFolder, path);
  return named.some((word) => NAMES_AGENT_HOME.test(word) || [...starts].some((start) => isOwn(resolve(start, word))));
}
