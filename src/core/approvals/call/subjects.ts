// What a tool call is about: the commands, paths and other values found in its arguments.

import { isRecord, type Loose, record, text } from '../../../base/loose.ts';
import type { CommandAnalysis } from '../command/analyze.ts';
import { quoteArg } from '../command/normalize.ts';
import { connectorToolParts, inputKind, isShellTool } from '../toolNames.ts';

export type SubjectCategory = 'command' | 'path' | 'address' | 'sql' | 'other';

export interface ToolSubject {
  readonly category: SubjectCategory;
  /**
   * As the call gave it, blanks at its ends included, or the words of a list joined into one
   * command line. Texts that are blank throughout don't become subjects, except as part of such a
   * command line.
   */
  readonly text: string;
  /** Of commands only. */
  readonly analysis?: CommandAnalysis;
}

interface InputReading {
  readonly subjects: readonly ToolSubject[];
  /** Whether a limit left texts out. */
  readonly isComplete: boolean;
}

/** Lists whose elements are the words of one command. */
const ARGV_KEYS = new Set(['command', 'cmd', 'argv']);
/**
 * Words under these keys follow the program that `command` or `cmd` names: `command: "git"` with
 * `args: ["push", "-f"]` is judged as one command, `git push -f`.
 */
const ARG_KEYS = ['args', 'arguments', 'argv', 'params'];
/** Texts that a call carries along, and what it says about itself; they count where nothing else tells what it does. */
const BULK_TEXT_KEYS = new Set(
  `content contents data html markdown diff patch file_text old_string new_string old_text new_text old_str new_str
  description reason justification explanation cwd workdir working_directory folder`.split(/\s+/),
);
/** Statements that change a database. */
const DATABASE_CHANGES = [
  /(?:insert|merge|replace)\s+(?:\w+\s+){0,2}(?:into|overwrite)\s/,
  /(?:insert|replace)\s+\S+\s+(?:values\s*\(|select\s)/,
  /delete\s+(?:[^\s;]+\s+){0,4}from\s/,
  /truncate\s/,
  /update\s+\S+\s+set\s/,
  /update\s[^;=]{1,200}\sset\s[^;=]{1,200}=/,
  /(?:drop|alter|create|rename)\s+(?:(?:or|replace|temp|temporary|unique|materialized|external|unlogged)\s+){0,3}(?:table|database|schema|view|user|role|index|function|trigger|procedure|sequence|system)\s/,
  /(?:grant|revoke)\s[^;]{1,500}\son\s/,
  /select\s[^;]{1,500}\sinto\s/,
  /call\s+[\w.]+\s*\(/,
  /exec(?:ute)?\s+[\w.]*(?:sp|xp)_/,
  /load\s+data\s/,
  /copy\s+\S+\s+from\s/,
  /do\s+\$/,
].map(({ source }) => source);
/** Whatever stands before it. */
const CHANGES_DATABASE = new RegExp(
  `(?:^|[;)]|\\*/)[^\\S\\n]*(?:explain\\s+analy[sz]e\\s+)?(?:${DATABASE_CHANGES.join('|')})`,
  'im',
);

const MAX_CATEGORY_DEPTH = 3;
/**
 * Counts from 0 at the whole input, and lists take a level too. As with the limit above, it also
 * ends the search in a value that holds itself.
 */
const MAX_LEAF_DEPTH = 4;
const MAX_LEAVES = 100;
/**
 * A longer text is left out whole, not cut, and the reading then counts as incomplete.
 */
const MAX_LEAF_CHARACTERS = 4096;

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
const commandOf = (words: readonly string[]) => words.map(quoteArg).join(' ');

/**
 * An empty list, or one with anything but strings in it, isn't a command's words; empty strings
 * among them are fine.
 */
const isWords = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.every((word) => typeof word === 'string');

/** Nothing for inputs that name nothing. Where a call starts is judged apart. */
function categoryOf(toolName: string, key: string): SubjectCategory | undefined {
  // A folder to start in thus gets no category. It turns up only among the loose texts, and there
  // only if nothing else was found.
  const kind = key === 'cwd' ? undefined : inputKind(toolName, key);
  return kind === 'other' ? undefined : kind;
}

/**
 * Works hand in hand with `valuesOf`, which comes back here with each record that it meets, one
 * level deeper. What lies too deep is dropped without a word here; `leavesOf` is what notices it.
 */
function categorized(toolName: string, input: Loose, depth = 0): ToolSubject[] {
  if (depth > MAX_CATEGORY_DEPTH) return [];
  const program = text(input.command ?? input.cmd);
  return [
    ...Object.entries(input).flatMap(([key, value]) => valuesOf(toolName, key.toLowerCase(), value, depth)),
    ...(program === '' ? [] : ARG_KEYS.map((key) => input[key]).filter(isWords)).map(
      (words): ToolSubject => ({ category: 'command', text: `${program} ${commandOf(words)}` }),
    ),
  ];
}

function valuesOf(toolName: string, key: string, value: unknown, depth: number): ToolSubject[] {
  const category = categoryOf(toolName, key);
  // The record's own keys decide from here on; the category of the key that holds it no longer
  // counts.
  if (isRecord(value)) return categorized(toolName, value, depth + 1);
  if (!Array.isArray(value)) return category && isText(value) ? [{ category, text: value }] : [];
  const nested = value.filter(isRecord).flatMap((element) => categorized(toolName, element, depth + 1));
  if (!category) return nested;
  const isVector = ARGV_KEYS.has(key) && isWords(value);
  // A word with a blank in it may be a command itself: `["bash", "-c", "rm -rf build"]` gives the
  // joined line and also `rm -rf build`. Plain words such as `-c` would say nothing alone. In
  // other lists each text stands for itself.
  const texts = value.filter(isText).filter((word) => !isVector || /\s/.test(word));
  return [...(isVector ? [commandOf(value)] : []), ...texts]
    .map((text): ToolSubject => ({ category, text }))
    .concat(nested);
}

/** The texts under keys that name no category. */
function leavesOf(toolName: string, input: Loose, isSkipped: (key: string) => boolean) {
  const texts: string[] = [];
  let isComplete = true;
  const walk = (value: unknown, key: string, depth: number) => {
    if (isText(value)) {
      if (texts.length < MAX_LEAVES && value.length <= MAX_LEAF_CHARACTERS) texts.push(value);
      else isComplete = false;
    } else if (typeof value === 'object' && value !== null) {
      if (depth > MAX_LEAF_DEPTH) isComplete = false;
      else if (Array.isArray(value)) for (const element of value) walk(element, key, depth + 1);
      else {
        for (const [name, inner] of Object.entries(value)) {
          // Below that depth `categorized` has stopped, and the next line skips keys with a
          // category, so neither search would pick up this value. The reading must then say that
          // something is missing.
          isComplete &&= depth <= MAX_CATEGORY_DEPTH || !categoryOf(toolName, name);
          if (!isSkipped(name.toLowerCase()) && !ARG_KEYS.includes(name)) walk(inner, name, depth + 1);
        }
      }
    }
  };
  walk(input, '', 0);
  return { texts, isComplete };
}

export function readInput(toolName: string, toolInput: unknown): InputReading {
  const input = record(toolInput);
  const found = categorized(toolName, input);
  // A shell call in which no command was recognized: each loose text is then taken for a possible
  // command as well, and the bulk texts are searched too.
  const isBareShell = isShellTool(toolName) && !found.some(({ category }) => category === 'command');
  // Values with a category are in `found` already. Once anything was found, bulk texts are noise:
  // a call with a path and its `content` is about the path.
  const isSkipped = (key: string) =>
    categoryOf(toolName, key) !== undefined || (found.length > 0 && !isBareShell && BULK_TEXT_KEYS.has(key));
  const { texts, isComplete } = leavesOf(toolName, input, isSkipped);
  const isConnector = connectorToolParts(toolName) !== undefined;
  const leaves = texts.flatMap((text): ToolSubject[] => [
    { category: isConnector && CHANGES_DATABASE.test(text) ? 'sql' : 'other', text },
    ...(isBareShell ? [{ category: 'command' as const, text }] : []),
  ]);
  return { subjects: [...found, ...leaves], isComplete };
}

/** As far as the statements in its arguments tell. */
export const changesDatabase = (toolName: string, toolInput: unknown): boolean =>
  extractSubjects(toolName, toolInput).some(({ category, text }) => category === 'sql' && CHANGES_DATABASE.test(text));

/**
 * Drops `isComplete`; who must know whether a limit left texts out needs `readInput`.
 */
export const extractSubjects = (toolName: string, toolInput: unknown): readonly ToolSubject[] =>
  readInput(toolName, toolInput).subjects;

/** What approval cards and the audit trail show: the real commands and paths. */
export function describeToolInput(toolName: string, toolInput: unknown): string {
  const subjects = extractSubjects(toolName, toolInput);
  // Loose texts are shown only if there is nothing better.
  const named = subjects.filter(({ category }) => category !== 'other');
  const texts = (named.length > 0 ? named : subjects).map(({ text }) => text);
  if (texts.length > 0) return [...new Set(texts)].join('\n');
  try {
    // For a function or a symbol `stringify` gives undefined instead of a text.
    return JSON.stringify(toolInput ?? {}) ?? '';
  } catch {
    // A value that holds itself; the call is still judged.
    return '';
  }
}
