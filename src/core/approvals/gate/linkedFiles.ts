// Follows the links that a call's paths and commands name. A project that somebody else wrote may call the user's own
// settings "notes.txt": what counts is the file that is read or changed.

import { homedir } from 'node:os';
import { parse, resolve } from 'node:path';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import { assessToolCall, type ToolCallAssessment } from '../call/assess.ts';

export interface LinkedFiles {
  /** The files behind the links. */
  readonly targets: readonly string[];
  /** Why a person must confirm what is done with them: source texts. */
  readonly highRisk: readonly string[];
}

/** Nobody names more files in one call. */
const MAX_WORDS = 500;
const WORD = /[^\s"'`<>|;&()=]+/g;
/** Names such as "/dev/stdout" lead every program elsewhere. */
const OWN_TO_PROGRAM = /^\/(?:dev|proc)\//;

export function linkedFiles(
  toolName: string,
  { subjects }: Pick<ToolCallAssessment, 'subjects'>,
  folder: string | undefined,
): LinkedFiles {
  const found = new Map<string, string | undefined>();
  const targetOf = (word: string): string => {
    if (!found.has(word) && found.size < MAX_WORDS) found.set(word, fileBehind(word, folder));
    return found.get(word) ?? word;
  };
  const followed = subjects.flatMap(({ category, text }) => {
    if (category !== 'path' && category !== 'command') return [];
    const real = category === 'path' ? targetOf(text) : text.replace(WORD, targetOf);
    if (real === text) return [];
    // The path may be a folder that the call starts in.
    return [category === 'path' ? { path: real, cwd: real } : { command: real }];
  });
  return {
    targets: [...new Set([...found.values()].filter((target) => target !== undefined))],
    highRisk: followed.flatMap((input) => assessToolCall(toolName, input).highRisk),
  };
}

/** Nothing when the path leads through no link, apart from those on the way to the folder itself. */
function fileBehind(path: string, folder = '/'): string | undefined {
  const named = resolve(folder, path.replace(/^~(?=\/|$)/, homedir));
  if (OWN_TO_PROGRAM.test(named)) return undefined;
  const file = resolveWithinRoot(parse(named).root, named);
  const place = resolveWithinRoot(parse(named).root, folder);
  if (!file.ok || !place.ok || file.realPath === named) return undefined;
  return file.realPath === resolve(place.realPath, path) ? undefined : file.realPath;
}
