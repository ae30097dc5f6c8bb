// Places that agents may only read, because the company says so: calls that may change something there.

import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { i18nKey } from '../../../base/texts/translate.ts';
import type { ReadOnlySubpaths } from '../../governance/requirementFields.ts';
import type { ToolCallAssessment } from '../call/assess.ts';
import { withHome, wordsOf } from '../call/ownData.ts';
import { slashed } from '../call/writtenPaths.ts';
import { analyzeCommand } from '../command/analyze.ts';
import { isReadOnlyToolName } from '../toolNames.ts';

export const MAY_ONLY_READ = i18nKey('公司规定 AI 只能读取这个位置');

interface NamingCall {
  readonly toolName: string;
  readonly subjects: ToolCallAssessment['subjects'];
  /** The files behind links. */
  readonly targets: readonly string[];
  /** Where relative paths start. */
  readonly folder: string | undefined;
}

/** Programs that change no file, whatever their options. */
const READERS =
  /^(?:cat|cd|cksum|cmp|cut|df|diff|du|echo|egrep|fgrep|grep|head|jq|ls|md5sum|nl|od|printf|pwd|realpath|sha\d+sum|stat|strings|tail|test|true|wc|\[)$/;
const WRITES_NOTHING = /\d?>&\d|&?\d?>\s*\/dev\/null/g;

/** The first of the company's patterns that such a call goes against. */
export function readOnlyPatternFor(call: NamingCall, { patterns }: ReadOnlySubpaths): string | undefined {
  const { toolName, subjects, targets, folder = '/' } = call;
  if (isReadOnlyToolName(toolName)) return undefined;
  const changing = subjects.filter(({ category, text }) => category !== 'command' || !onlyReads(text));
  if (changing.length === 0) return undefined;
  const named = wordsOf(changing).map((word) => resolve(folder, withHome(word)));
  const paths = [...named, ...targets].map(slashed);
  return patterns.find((pattern) => {
    const place = placeOf(pattern);
    return paths.some((path) => place.test(path));
  });
}

function onlyReads(command: string): boolean {
  const { segments, opaque } = analyzeCommand(command);
  const isReader = segments.every(({ program, privileged }) => READERS.test(program) && !privileged);
  return isReader && opaque.length === 0 && !command.replace(WRITES_NOTHING, '').includes('>');
}

/** The place itself and all in it. A relative pattern counts in every folder. Most systems don't tell upper from lower case. */
function placeOf(pattern: string): RegExp {
  const path = slashed(pattern.replace(/^~(?=[/\\]|$)/, homedir))
    .replace(/^\.\//, '')
    .replace(/(?:\/\**)+$/, '');
  const isAbsolute = /^(?:\/|[a-z]:)/i.test(path);
  const glob = path.replace(/\*\*\/?|\*|\?|[^\w/]/g, (sign) => {
    if (sign.startsWith('**')) return '.*';
    return sign === '*' ? '[^/]*' : sign === '?' ? '[^/]' : `\\${sign}`;
  });
  return new RegExp(`${isAbsolute ? '^' : '(?:^|/)'}${glob}(?:/|$)`, process.platform === 'linux' ? 's' : 'is');
}
