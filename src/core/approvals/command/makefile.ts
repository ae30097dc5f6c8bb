// What `make` runs for the targets that it is given, with the values of the file's variables put in.

import { UNKNOWN } from './outputs.ts';

interface Rule {
  readonly needs: string;
  readonly recipe: readonly string[];
}

interface Makefile {
  readonly rules: ReadonlyMap<string, readonly Rule[]>;
  readonly variables: Variables;
  /** Commands that run as make reads the file. */
  readonly atOnce: readonly string[];
}

const ASSIGNMENT = /^\s*(?:(?:export|override|private)\s+)*([\w.-]+)\s*(::?:?|[?+!])?=\s*(.*)$/s;
const RULE = /^([^\s#:=][^:=#]*)::?(?!=)([^;]*)(?:;(.*))?$/s;
/** $$, $@, $(NAME) or $(shell …), with brackets in brackets. */
const REFERENCE = /\$(?:\$|[({]((?:[^(){}]|[({](?:[^(){}]|[({][^(){}]{0,200}[)}]){0,200}[)}]){0,500})[)}]|(.))/g;
const WITH_OTHER_END = /^([\w.-]+):([^%=]*)=([^%]*)$/;
const BUILT_IN = Object.entries({
  MAKE: 'make',
  RM: 'rm -f',
  CC: 'cc',
  CXX: 'c++',
  AR: 'ar',
  CURDIR: '.',
  PWD: '.',
  'shell pwd': '.',
});
/** Stands for what only the environment may give, or else nothing. */
const NOT_SET = '$not_set';
/** Programs that the file doesn't name are those of the system. */
const PROGRAM_NOT_SET = /((?:^|[;&|({]|\b(?:then|do|else)\b)\s*["']?)\$not_set(?=["'\s]|$)/g;
const PLAIN_VALUE = /^[\w. -]*$/;
const PLAIN_TARGET = /^\w[\w.-]*(?:\/\w[\w.-]*)*$/;
const MAX_DEPTH = 10;
/** Of all values that are put in. */
const MAX_CHARACTERS = 1_000_000;

/** For each target that is made, the command lines that run one by one. */
export function readMakefile(content: string, args: readonly string[]): readonly (readonly string[])[] {
  const { rules, variables, atOnce } = parse(content);
  for (const arg of args) {
    const [, name = '', , value = ''] = ASSIGNMENT.exec(arg) ?? [];
    if (name) variables.set(name, value);
  }
  const rulesFor = (target: string) => rules.get(target) ?? patternsFor(target, rules);
  const named = args.filter((arg) => rulesFor(arg).length > 0);
  const first = variables.get('.DEFAULT_GOAL') ?? [...rules.keys()].find((name) => !/^\.\w|%/.test(name));
  const targets = new Set(named.length > 0 ? named : [first ?? '']);
  const found = new Map([['', atOnce]]);
  // A set also gives what is added on the way.
  for (const target of targets) {
    for (const { needs, recipe } of rulesFor(target)) {
      for (const need of variables.fill(needs).split(/[\s|]+/)) targets.add(need);
      // Hundreds of files are mostly made in the same way.
      const name = PLAIN_TARGET.test(target) ? 'target' : target;
      const lines = recipe.map((line) => variables.fill(line, name).replace(/^[\s@+-]+/, ''));
      const commands = lines.map((line) => line.replace(PROGRAM_NOT_SET, '$1program'));
      found.set(commands.join('\n') || target, commands);
    }
  }
  return [...found.values()].filter(({ length }) => length > 0);
}

/** What their files need in turn lies there already. */
function patternsFor(target: string, rules: Makefile['rules']): readonly Rule[] {
  return [...rules].flatMap(([name, found]) => {
    const [start = '', end] = name.split('%');
    const fits = target !== '' && end !== undefined && target.startsWith(start) && target.endsWith(end);
    return fits ? found.map((rule) => ({ ...rule, needs: '' })) : [];
  });
}

function parse(content: string): Makefile {
  const rules = new Map<string, Rule[]>();
  const variables = new Variables();
  const atOnce: string[] = [];
  let recipe: string[] = [];
  for (const line of content.replace(/\\\r?\n\t?/g, ' ').split(/\r?\n/)) {
    if (line.startsWith('\t')) {
      recipe.push(line);
      continue;
    }
    for (const [, inner = ''] of line.matchAll(REFERENCE)) {
      if (inner.startsWith('shell ')) atOnce.push(variables.fill(inner.slice(6)));
    }
    const [, variable = '', operator = '', value = ''] = ASSIGNMENT.exec(line) ?? [];
    if (variable) {
      variables.assign(variable, operator, value.replace(/\s#.*/s, '').trim());
      continue;
    }
    const [, targets = '', needs = '', command] = RULE.exec(line) ?? [];
    if (targets === '') continue;
    recipe = command === undefined ? [] : [command];
    const rule = { needs: needs.replace(/#.*/s, '').trim(), recipe };
    for (const target of variables.fill(targets).split(/[\s&]+/)) {
      if (target !== '') rules.set(target, [...(rules.get(target) ?? []), rule]);
    }
  }
  return { rules, variables, atOnce };
}

class Variables {
  readonly #values = new Map(BUILT_IN);
  readonly #assigned = new Set<string>();
  #charactersLeft = MAX_CHARACTERS;

  get(name: string): string | undefined {
    return this.#values.get(name);
  }

  set(name: string, value: string): void {
    this.#values.set(name, value);
  }

  assign(name: string, operator: string, value: string): void {
    const known = this.#assigned.has(name) ? this.#values.get(name) : undefined;
    this.#assigned.add(name);
    if (known !== undefined && operator === '+') this.set(name, `${known} ${value}`);
    // Which of several holds is only known as make runs: the one that may do more counts.
    else if (known === undefined || PLAIN_VALUE.test(known) || !PLAIN_VALUE.test(value)) this.set(name, value);
  }

  fill(text: string, target = '', depth = 0): string {
    if (!text.includes('$')) return text;
    return text.replace(REFERENCE, (reference, inner?: string, sign?: string) => {
      const value = reference === '$$' ? '$' : this.#valueOf(inner ?? sign ?? '', target, depth + 1);
      this.#charactersLeft -= value.length + 1;
      return this.#charactersLeft > 0 ? value : UNKNOWN;
    });
  }

  #valueOf(name: string, target: string, depth: number): string {
    if (depth > MAX_DEPTH || this.#charactersLeft <= 0) return UNKNOWN;
    const value = this.#values.get(name);
    if (value !== undefined) return this.fill(value, target, depth);
    if (/^[@*][DF]?$/.test(name)) return target;
    if (/^[<^+?|][DF]?$/.test(name)) return 'source';
    if (name.startsWith('shell ')) return `$(${this.fill(name.slice(6), target, depth)})`;
    const [, list = '', end = '', other = ''] = WITH_OTHER_END.exec(name) ?? [];
    if (!this.#values.has(list)) return /^[\w.]+$/.test(name) ? NOT_SET : UNKNOWN;
    const words = this.#valueOf(list, target, depth).split(/\s+/);
    return words.map((word) => (word.endsWith(end) ? word.slice(0, word.length - end.length) + other : word)).join(' ');
  }
}
