// The values that a command gives its own variables, put in where they are used: D=-delete; find docs $D

import { quoteArg } from './normalize.ts';
import { UNKNOWN, withoutOutput } from './outputs.ts';
import { ASSIGNMENT_RE } from './tables.ts';
import { tokenize, withoutInput } from './tokens.ts';
import type { CommandSegment } from './words.ts';

/** What a variable may hold: each time the words of a list, or a text as a single word. */
type Values = ReadonlyMap<string, readonly (readonly string[])[]>;
/** One choice among them. */
type Choice = ReadonlyMap<string, readonly string[]>;

/** Further values of a variable are taken together. */
const MAX_VALUES = 4;
const MAX_TEXTS = 8;
const MAX_REFERENCES = 3;
/** Longer texts, or more variables in one, are not filled in. */
const MAX_LENGTH = 1000;
const MAX_USES = 50;

const LIST = /(?<![\w$])([A-Za-z_]\w*)\+?=\(([^()]*)\)/g;
const ASSIGNED_IN_PLACE = /\$\{([A-Za-z_]\w*):?=([^{}]*)\}/g;
const FUNCTION = /(?<![\w-])([\w-]+)\s*\(\)|\bfunction\s+([\w-]+)/g;
const NAME = /^[A-Za-z_]\w*$/;
const DECLARES = /^(?:export|declare|typeset|local|readonly)$/;
const READS_INPUT = /^(?:read|mapfile|readarray|getopts|select)$/;

const VARIABLE = String.raw`\$(?:\{!?(?:\w+|[@*])(?:\[[^\]]*\])?[^{}]*\}|[A-Za-z_]\w*|[\d@*])`;
const VARIABLES = new RegExp(VARIABLE, 'g');
const PARTS = new RegExp(String.raw`\\[\s\S]|'[^']*'?|"((?:[^"\\]|\\[\s\S])*)"?|${VARIABLE}`, 'g');
const REFERENCE = /^\$\{?(!?)(\w+|[@*])(?:\[[^\]]*\])?([^}]*)/;
/** Within quotes these still give several words. */
const GIVES_WORDS = /^\$(?:[\d@]|\{(?:[\d@]|\w+\[@\])\})$/;
/** The shell gives them their values. */
const GIVEN_BY_SHELL = /^(?:_|REPLY|OPTARG|MAPFILE|COPROC)$/;
const DEFAULT = /^:?[-=+](.+)/s;

/** Other commands only use what the system gave them. */
const MAY_SET_VARIABLES = /[=(]|\b(?:for|read\w*|set|printf|mapfile|getopts|select)\b|\$_|\$\{(?:\W|\w+[^\w}])/;

const nameIn = (reference: string) => REFERENCE.exec(reference)?.[2] ?? '';

/** Nothing when the command also makes up the names of its variables as it runs. */
function valuesGiven(command: string, segments: readonly CommandSegment[]): Values | undefined {
  const values = new Map<string, (readonly string[])[]>();
  const add = (name: string, words: readonly string[]) => {
    const known = values.get(name) ?? [];
    const last = known.length < MAX_VALUES ? [] : (known.pop() ?? []);
    values.set(name, [...known, [...last, ...words.map((word) => withoutOutput(word))]]);
  };
  for (const [, name = '', words = ''] of command.matchAll(LIST)) add(name, tokenize(words));
  for (const [, name = '', word = ''] of command.matchAll(ASSIGNED_IN_PLACE)) add(name, [word.replace(/["']/g, '')]);
  const functions = new Set([...command.matchAll(FUNCTION)].map(([, name, other]) => name ?? other));
  for (const { tokenVariants, program, args } of segments) {
    const [words = []] = tokenVariants;
    const names = READS_INPUT.test(program) ? withoutInput(args) : program === 'printf' ? args.slice(1, 2) : [];
    const declared = DECLARES.test(program) ? args : [];
    const isOpen = [...names, ...declared].some((word) => /^[^=]*\$/.test(word)) || declared.includes('-n');
    if (isOpen) return undefined;
    for (const word of [...(program === '' ? words : words.slice(0, -args.length - 1)), ...declared]) {
      const [start = ''] = ASSIGNMENT_RE.exec(word) ?? [];
      const value = word.slice(start.length);
      if (start && value) add(start.replace(/\W.*/s, ''), [start.endsWith('+=') ? UNKNOWN : value]);
    }
    for (const name of names) if (NAME.test(name)) add(name, [UNKNOWN]);
    if (program === 'for') for (const word of args.slice(2)) add(args[0] ?? '', [word]);
    if (program === 'set' || functions.has(program)) {
      const given = args.filter((word) => word !== '--');
      for (const key of '@*123456789') add(key, given);
    }
  }
  return values;
}

/** The words that a reference such as ${x:-y} gives; nothing when that isn't up to the command. */
function wordsOf(reference: string, choice: Choice): readonly string[] | undefined {
  const [, isIndirect, name = '', operation = ''] = REFERENCE.exec(reference) ?? [];
  const words = choice.get(name);
  if (isIndirect || GIVEN_BY_SHELL.test(name) || operation.startsWith('/')) return [UNKNOWN];
  const otherwise = DEFAULT.exec(operation)?.[1];
  if (otherwise) return [...(words ?? []), withoutOutput(otherwise.replace(/["']/g, ''))];
  if (!words || operation === '') return words;
  // What is cut off at the end, or written in other letters, makes no option of another word.
  return /^[%^,]/.test(operation) && !words.some((word) => /^-|^\$|^delete/i.test(word)) ? words : [UNKNOWN];
}

/** One variable may hold another: only what is certain is followed. */
function withoutReferences(values: Values): Values {
  const certain = new Map([...values].map(([name, all]) => [name, all.length === 1 ? (all[0] ?? []) : [UNKNOWN]]));
  const filled = (word: string): string => {
    if (!word.includes('$')) return word;
    if (word.length > MAX_LENGTH) return UNKNOWN;
    return word.replace(VARIABLES, (reference) => wordsOf(reference, certain)?.join(' ') ?? reference);
  };
  return new Map([...values].map(([name, all]) => [name, all.map((words) => words.map(filled))]));
}

function put(text: string, choice: Choice): string {
  const inQuotes = (reference: string) =>
    wordsOf(reference, choice)
      ?.join(' ')
      .replace(/["\\`]/g, '\\$&') ?? reference;
  return text.replace(PARTS, (part, body?: string) => {
    if (body !== undefined && !GIVES_WORDS.test(body)) return `"${body.replace(VARIABLES, inQuotes)}"`;
    if (body === undefined && !part.startsWith('$')) return part;
    const words = wordsOf(body ?? part, choice)?.flatMap((word) => word.split(/\s+/));
    return words?.map(quoteArg).join(' ') ?? part;
  });
}

function choicesFor(references: readonly string[], values: Values | undefined): readonly Choice[] {
  const names = [...new Set(references.map(nameIn))];
  const unknown = new Map(names.map((name) => [name, [UNKNOWN]]));
  if (!values || references.length > MAX_USES) return [unknown];
  let choices: readonly Choice[] = [new Map()];
  for (const name of names) {
    const known = values.get(name) ?? [];
    if (known.length > 0)
      choices = choices.flatMap((chosen) => known.map((words) => new Map([...chosen, [name, words]])));
    if (choices.length > MAX_TEXTS) return [unknown];
  }
  return choices;
}

/** The commands that use variables, as they are once the values stand in their places. */
export function commandsWithValues(command: string, segments: readonly CommandSegment[]): readonly string[] {
  const users = MAY_SET_VARIABLES.test(command) ? segments.filter(({ text }) => text.includes('$')) : [];
  if (users.length === 0) return [];
  let values = valuesGiven(command, segments);
  for (let round = 0; values && round < MAX_REFERENCES; round++) values = withoutReferences(values);
  return users.flatMap(({ text }) =>
    choicesFor(text.match(VARIABLES) ?? [], values)
      .map((choice) => put(text, choice))
      .filter((filled) => filled !== text),
  );
}
