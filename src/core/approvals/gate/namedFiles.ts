// The files that a call names, as they lie on the disk. A project that somebody else wrote may call the user's own settings
// "notes.txt": what counts is the file that is read or changed.

import { relative, resolve } from 'node:path';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { isOnStrangeServer } from '../../../base/files/networkShare.ts';
import { HOLDS_SECRETS } from '../../../base/files/secretFiles.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import { assessToolCall, type ToolCallAssessment } from '../call/assess.ts';
import { isOwnData, namesOwnData, USES_OWN_DATA, WORD, withHome, wordsOf } from '../call/ownData.ts';
import { Look } from './look.ts';
import { type FoundScripts, findScripts } from './scripts.ts';

export interface NamedFiles {
  /** The files behind links. */
  readonly targets: readonly string[];
  /** That the call runs. */
  readonly scripts: FoundScripts;
  /** Why a person must confirm what is done with the files: source texts. */
  readonly highRisk: readonly string[];
}

interface NamingCall {
  readonly toolName: string;
  readonly subjects: ToolCallAssessment['subjects'];
  /** Where relative paths start. */
  readonly folder: string | undefined;
  /** The application's own data. */
  readonly ownFolder: string | undefined;
}

/** Nobody names more files in one call, */
const MAX_WORDS = 500;
/** and no system knows longer paths. */
const MAX_PATH = 4096;
/** Names such as "/dev/stdout" lead every program elsewhere. */
const OWN_TO_PROGRAM = /^\/(?:dev|proc)\//;

export async function namedFiles(call: NamingCall): Promise<NamedFiles> {
  using look = new Look();
  try {
    return await lookAt(call, look);
  } catch {
    return {
      targets: [],
      scripts: { digest: '', commands: [], isUnreadable: false },
      highRisk: [i18nKey('磁盘没有回应，看不到实际用的是哪些文件')],
    };
  }
}

async function lookAt({ toolName, subjects, folder = '/', ownFolder }: NamingCall, look: Look): Promise<NamedFiles> {
  const naming = subjects.filter(({ category }) => category === 'path' || category === 'command');
  const words = wordsOf(naming);
  const start = await look.realPath(folder);
  const own = ownFolder === undefined ? undefined : await look.realPath(ownFolder);
  const linked = new Map<string, string>();
  let isOwn = ownFolder !== undefined && namesOwnData(words, folder, ownFolder);
  for (const word of new Set(words.slice(0, MAX_WORDS))) {
    const path = absolute(word, folder);
    if (path === undefined) continue;
    const real = await look.realPath(path);
    isOwn ||= own !== undefined && isOwnData(own, real);
    // Links on the way to the folder say nothing about what lies in it.
    const liesInFolder = path !== folder && isPathInside(folder, path);
    const expected = liesInFolder ? resolve(start, relative(folder, path)) : path;
    if (real !== expected) linked.set(word, real);
  }
  const followed = naming.flatMap(({ category, text }) => {
    const real = category === 'path' ? linked.get(text) : text.replace(WORD, (word) => linked.get(word) ?? word);
    if (real === undefined || real === text) return [];
    // The path may be a folder that the call starts in.
    return [category === 'path' ? { path: real, cwd: real } : { command: real }];
  });
  // Where everything is a key, the names alone needn't tell.
  const amongKeys = HOLDS_SECRETS.test(start) ? [{ path: start, cwd: start }] : [];
  const commands = subjects.flatMap(({ category, text }) => (category === 'command' ? [text] : []));
  return {
    targets: [...new Set(linked.values())],
    scripts: await findScripts(commands, look, (name) => absolute(name, folder)),
    highRisk: [
      ...(isOwn ? [USES_OWN_DATA] : []),
      ...[...followed, ...amongKeys].flatMap((input) => assessToolCall(toolName, input).highRisk),
    ],
  };
}

/** Nothing for what is no path, or one that may not be looked at. */
function absolute(word: string, folder: string): string | undefined {
  if (word.length > MAX_PATH || word.includes('\0')) return undefined;
  const path = resolve(folder, withHome(word));
  return OWN_TO_PROGRAM.test(path) || isOnStrangeServer(path, [folder]) ? undefined : path;
}
