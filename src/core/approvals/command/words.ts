// A simple command: its words, and the program that actually runs behind keywords and wrappers such as `env`.

import { normalizeProgram } from './normalize.ts';
import {
  ASSIGNMENT_RE,
  CMD_IF_OPS,
  CMD_IF_UNARY,
  MAX_UNWRAPPING_PASSES,
  PLAIN_WRAPPERS,
  PRIVILEGED_WRAPPERS,
  SHELL_KEYWORDS,
  WRAPPER_POSITIONAL_SKIP,
  WRAPPER_VALUE_OPTIONS,
} from './tables.ts';
import { tokenize } from './tokens.ts';

export interface CommandSegment {
  /** As written. */
  readonly text: string;
  /** Its words as a POSIX shell reads them, then as Windows does if that differs. */
  readonly tokenVariants: readonly (readonly string[])[];
  readonly program: string;
  readonly args: readonly string[];
  /** Runs with other rights. */
  readonly privileged: boolean;
  readonly source: SegmentSource;
}

/** The command itself, a command that a program is told to run, a substitution, or a piece that may be a command. */
export type SegmentSource = 'top' | 'unwrapped' | 'inner' | 'fragment';

export interface Unwrapped {
  readonly program: string;
  readonly args: readonly string[];
  readonly privileged: boolean;
  /** The program as written. */
  readonly word: string;
}

/** cmd needs no blank between a program and its first option. */
const GLUED_OPTION = /^(?!start=)(@?[a-z][\w-]*(?:\.exe)?)(?=[/,=])/i;
const GLUED_OPTIONS = /(?<=^\S+ )(?:\/[a-z]){2,}(?= |$)/i;

export const isWrapperProgram = (program: string): boolean =>
  PRIVILEGED_WRAPPERS.has(program) || PLAIN_WRAPPERS.has(program);

/** The index after the condition of cmd's `if`. */
export function skipCmdIfCondition(words: readonly string[], index: number): number {
  const word = (at: number) => words[at]?.toLowerCase() ?? '';
  let at = index;
  if (word(at) === '/i') at++;
  if (word(at) === 'not') at++;
  if (CMD_IF_UNARY.has(word(at))) return at + 2;
  if (CMD_IF_OPS.has(word(at + 1))) return at + 3;
  if (word(at).endsWith('==') || word(at + 1).startsWith('==')) return at + 2;
  return word(at).includes('==') ? at + 1 : index;
}

/** Whether `env` gets its whole command as one text. */
export function hasEnvSplitString(words: readonly string[], start: number): boolean {
  for (let at = start; words[at]?.startsWith('-') && words[at] !== '--'; at++) {
    const option = words[at] ?? '';
    if (/^(?:-[A-Za-z]*S|--split-string(?:=|$))/.test(option)) return true;
    if (WRAPPER_VALUE_OPTIONS.env?.has(option)) at++;
  }
  return false;
}

export function stripWrappers(words: readonly string[]): Unwrapped {
  let [at, privileged] = [0, false];
  const skipAssignments = () => {
    while (ASSIGNMENT_RE.test(words[at] ?? '')) at++;
  };
  for (let pass = 0; pass < MAX_UNWRAPPING_PASSES; pass++) {
    skipAssignments();
    const word = words[at];
    if (word === undefined) break;
    const name = normalizeProgram(word);
    if (SHELL_KEYWORDS.has(name)) {
      at++;
      if (name === 'if') at = skipCmdIfCondition(words, at);
      continue;
    }
    if (!isWrapperProgram(name)) break;
    if (name === 'env' && hasEnvSplitString(words, at + 1)) break;
    // Only asks where a program is.
    if (name === 'command' && /^-[pvV]*[vV]/.test(words[at + 1] ?? '')) break;
    privileged ||= PRIVILEGED_WRAPPERS.has(name);
    at = skipOptions(name, words, at + 1);
    if (name === 'env') skipAssignments();
    if (name === 'start' && words[at] === '') at++;
    at += WRAPPER_POSITIONAL_SKIP[name] ?? 0;
  }
  const word = words[at] ?? '';
  return { program: normalizeProgram(word), args: words.slice(at + 1), privileged, word };
}

function skipOptions(wrapper: string, words: readonly string[], start: number): number {
  const isOption = /^(?:runas|start|call)$/.test(wrapper) ? /^[-/]/ : /^-/;
  let at = start;
  while (isOption.test(words[at] ?? '')) {
    const option = words[at] ?? '';
    at++;
    if (option === '--') break;
    if (WRAPPER_VALUE_OPTIONS[wrapper]?.has(option)) at++;
  }
  return at;
}

/** Only for texts that Windows may read differently. */
function readAsWindows(text: string): string[] | undefined {
  const separated = text
    .replace(GLUED_OPTION, '$1 ')
    .replace(GLUED_OPTIONS, (options) => options.replaceAll('/', ' /').trimStart());
  return separated !== text || /[\\^`]/.test(text) ? tokenize(separated, false) : undefined;
}

export function buildSegment(text: string, source: SegmentSource): CommandSegment {
  const words = tokenize(text);
  const asWindows = readAsWindows(text);
  const differs = asWindows !== undefined && asWindows.join('\0') !== words.join('\0');
  const { program, args, privileged } = stripWrappers(words);
  return {
    text,
    tokenVariants: differs ? [words, asWindows] : [words],
    program,
    args,
    privileged: privileged || (differs && stripWrappers(asWindows).privileged),
    source,
  };
}
