// Whether a command rule meets a part of a command. Rules that ask or forbid meet whatever could run; rules that allow
// meet only what can be read with certainty.

import { analyzeCommand, type CommandAnalysis, type CommandSegment, hasDoubtfulQuotes } from '../command/analyze.ts';
import { changesByOption } from '../command/changedWords.ts';
import { hasUnsafeShellSyntax } from '../command/fragments.ts';
import { normalizeProgram } from '../command/normalize.ts';
import { carriesPayload } from '../command/payloads.ts';
import { tokenize } from '../command/tokens.ts';
import { isWrapperProgram, stripWrappers } from '../command/words.ts';
import { alternatives, type ExecPolicyRule, type PatternElement } from './rule.ts';

type Pattern = ExecPolicyRule['pattern'];

export interface ReadCommand {
  readonly program: string;
  readonly args: readonly string[];
}

const VALUE_OPTIONS: ReadonlySet<string> = new Set(
  `-c -C --git-dir --work-tree --namespace --prefix -H --host --context --config --cwd --dir -w --workspace --filter -F
  --kubeconfig -n --registry`.split(/\s+/),
);
const PATH_SEP_RE = /[/\\]/;
const ENV_ASSIGN_RE = /^[A-Za-z_]\w*\+?=/;
const UNSAFE_PROGRAM_CHARS = /[$%`^*?[\]{}!~]/;
const UNKNOWN_COMMAND = /^(?:\$|`|%\w+%)/;
const MAX_EXPANSIONS = 64;
/** What stands in real groups is a segment of its own. */
const MAX_PIECES = 64;

/** Letter case counts only where a rule allows: options often differ by nothing else. */
const elementMatches = (element: PatternElement, word: string, isProgram: boolean): boolean =>
  isProgram
    ? alternatives(element).some((name) => normalizeProgram(name) === word)
    : alternatives(element).some((name) => name.toLowerCase() === word.toLowerCase());

export function matchStrict(pattern: Pattern, program: string, args: readonly string[]): boolean {
  const [first, ...rest] = pattern;
  if (first === undefined || program === '' || !elementMatches(first, program, true)) return false;
  return rest.length <= args.length && rest.every((element, at) => elementMatches(element, args[at] ?? '', false));
}

/** Passes over options that stand between the words of the pattern. */
export function matchLoose(pattern: Pattern, program: string, args: readonly string[]): boolean {
  const [first, ...rest] = pattern;
  if (first === undefined || program === '' || !elementMatches(first, program, true)) return false;
  let starts: readonly number[] = [0];
  for (const [index, element] of rest.entries()) {
    const isOption = alternatives(element).some((name) => name.startsWith('-'));
    const places = isOption ? starts : behindOptions(args, starts);
    // What it will be shows only as the command runs.
    if (index === 0 && places.some((at) => UNKNOWN_COMMAND.test(args[at] ?? ''))) return true;
    starts = places
      .filter((at) => at < args.length && elementMatches(element, args[at] ?? '', false))
      .map((at) => at + 1);
  }
  return starts.length > 0;
}

/** The places themselves and all that options lead to. Whether an unknown one takes the next word, nobody can tell. */
function behindOptions(args: readonly string[], starts: readonly number[]): readonly number[] {
  const places = new Set(starts);
  for (const at of places) {
    const word = args[at] ?? '';
    if (!word.startsWith('-')) continue;
    if (!VALUE_OPTIONS.has(word)) places.add(at + 1);
    if (!word.includes('=')) places.add(at + 2);
  }
  return [...places];
}

/** The words that a shell makes of "a{b,c}"; each spends one of the budget. */
export function expandBraces(word: string, budget: { left: number }): string[] {
  for (let open = word.indexOf('{'); open >= 0; open = word.indexOf('{', open + 1)) {
    const parts: string[] = [];
    let [depth, start, close] = [0, open + 1, -1];
    for (let at = open; at < word.length && close < 0; at++) {
      const char = word[at];
      if (char === '{') depth++;
      else if (char === '}') depth--;
      if ((char === ',' && depth === 1) || depth === 0) {
        parts.push(word.slice(start, at));
        start = at + 1;
      }
      if (depth === 0) close = at;
    }
    if (close < 0) return [word];
    if (parts.length < 2 || budget.left <= 0) continue;
    return parts.flatMap((part) => {
      if (budget.left <= 0) return [];
      budget.left--;
      return expandBraces(word.slice(0, open) + part + word.slice(close + 1), budget);
    });
  }
  return [word];
}

/** The word lists that parentheses and braces cut out of a list. */
export function degrouped(words: readonly string[]): string[][] {
  if (!words.some((word) => /[(){}]/.test(word))) return [];
  const lists: string[][] = [[]];
  for (const word of words) {
    if (lists.length > MAX_PIECES) break;
    for (const [at, piece] of word.split(/[(){}]/, MAX_PIECES).entries()) {
      if (at > 0) lists.push([]);
      if (piece !== '') lists.at(-1)?.push(piece);
    }
  }
  const given = words.join('\0');
  return lists.filter((list) => list.length > 0 && list.join('\0') !== given);
}

const readings = new WeakMap<CommandSegment, readonly ReadCommand[]>();

const listsOf = (words: readonly string[]): readonly (readonly string[])[] => {
  if (!words.some((word) => /[(){}]/.test(word))) return [words];
  const budget = { left: MAX_EXPANSIONS };
  return [words, words.flatMap((word) => expandBraces(word, budget)), ...degrouped(words)];
};

/** Every command that a segment may stand for, behind wrappers, quotes, braces and parentheses. */
export function readingsOf(segment: CommandSegment): readonly ReadCommand[] {
  const known = readings.get(segment);
  if (known) return known;
  const bare = segment.text.replace(/["'\\^`]/g, '');
  const variants = bare === segment.text ? segment.tokenVariants : [...segment.tokenVariants, tokenize(bare)];
  const found = variants.flatMap(listsOf).map(stripWrappers);
  readings.set(segment, found);
  return found;
}

/** All that a rule may have to name to meet the segment. */
export function programsOf(segment: CommandSegment): ReadonlySet<string> {
  const programs = new Set(readingsOf(segment).map(({ program }) => program));
  for (const [word = ''] of segment.tokenVariants) programs.add(normalizeProgram(word));
  return programs;
}

/** For rules that ask or forbid. */
export const segmentMatches = ({ pattern }: ExecPolicyRule, segment: CommandSegment): boolean =>
  readingsOf(segment).some(
    ({ program, args }) => matchStrict(pattern, program, args) || matchLoose(pattern, program, args),
  );

export function samePath(a: string, b: string): boolean {
  const [left, right] = [a, b].map((path) => path.replaceAll('\\', '/'));
  const isWindows = /\\|^[A-Za-z]:/.test(a + b);
  return isWindows ? left?.toLowerCase() === right?.toLowerCase() : left === right;
}

export const allowProgramMatches = (element: PatternElement, word: string): boolean =>
  alternatives(element).some((name) => {
    if (name === '' || PATH_SEP_RE.test(name) !== PATH_SEP_RE.test(word)) return false;
    return PATH_SEP_RE.test(name) ? samePath(name, word) : normalizeProgram(name) === normalizeProgram(word);
  });

export function allowSegmentMatches({ pattern }: ExecPolicyRule, { tokenVariants }: CommandSegment): boolean {
  const [first, ...rest] = pattern;
  const last = tokenVariants.at(-1)?.[0] ?? '';
  if (first === undefined) return false;
  return tokenVariants.some(([own = '', ...args]) => {
    if (!allowProgramMatches(first, PATH_SEP_RE.test(last) ? last : own) || args.length < rest.length) return false;
    return rest.every((element, at) => alternatives(element).includes(args[at] ?? ''));
  });
}

export function segmentAllowEligible(segment: CommandSegment): boolean {
  if (segment.source !== 'top' || segment.privileged || hasUnsafeShellSyntax(segment.text)) return false;
  return (
    segment.tokenVariants.length > 0 &&
    segment.tokenVariants.every(([first = '', ...args]) => {
      if (first === '' || ENV_ASSIGN_RE.test(first) || UNSAFE_PROGRAM_CHARS.test(first)) return false;
      const program = normalizeProgram(first);
      return (
        program !== '' &&
        !isWrapperProgram(program) &&
        !carriesPayload(program, args) &&
        !changesByOption(program, args)
      );
    })
  );
}

/** Whether rules may allow a command at all. */
export const commandAllowEligible = (command: string, { opaque, segments }: CommandAnalysis): boolean =>
  opaque.length === 0 &&
  !hasDoubtfulQuotes(command) &&
  segments.every((segment) => segment.source === 'fragment' || segmentAllowEligible(segment));

export function ruleMatchesCommand(rule: ExecPolicyRule, command: string): boolean {
  const analysis = analyzeCommand(command);
  return rule.decision === 'allow'
    ? commandAllowEligible(command, analysis) && analysis.segments.some((segment) => allowSegmentMatches(rule, segment))
    : analysis.segments.some((segment) => segmentMatches(rule, segment));
}
