// The project's own tasks that a command starts: `npm run build`, `make all`. What they do is read like the command.

import { posix } from 'node:path';
import { record, text } from '../../../base/loose.ts';
import { hiddenCommands } from './hiddenCommands.ts';
import { readMakefile } from './makefile.ts';
import { quoteArg } from './normalize.ts';
import { ABSOLUTE, foldersEntered } from './scripts.ts';
import { withoutInput } from './tokens.ts';
import { type CommandSegment, stripWrappers } from './words.ts';

export interface TaskStart {
  /** Where the file with the task may lie, seen from the folder that the command starts in. */
  readonly places: readonly string[];
  /** The file may also lie in a folder above. */
  readonly mayLieAbove: boolean;
  readonly program: string;
  readonly args: readonly string[];
}

/** Programs that start several tasks take no words for them. */
const STARTS_SEVERAL = /^(?:npm-run-all2?|run-[sp]|concurrently)$/;
const TASK_FILES = new Map<string, readonly string[]>([
  ...['npm', 'pnpm', 'yarn', 'bun', 'npm-run-all', 'npm-run-all2', 'run-s', 'run-p', 'concurrently'].map(
    (program): [string, string[]] => [program, ['package.json']],
  ),
  ...['make', 'gmake'].map((program): [string, string[]] => [program, ['GNUmakefile', 'makefile', 'Makefile']]),
  ['just', ['justfile']],
]);
const WRITES_TASKS = /(?:>|\btee\b)[^;&|\n]{0,200}(?:package\.json|makefile)/i;
const MAKEFILE_OPTION = /^(?:-\w*f|--(?:make)?file)(?:=?(.+))?$/s;

const INSTALLS = /^(?:i|in|ins\w*|isn\w*|ci|ic|clean-install|add|it|cit|link|rebuild|up|update|upgrade)$/;
const RUN_BY_INSTALLING = [
  'preinstall',
  'install',
  'postinstall',
  'prepublish',
  'preprepare',
  'prepare',
  'postprepare',
];
/** Also options, whose value may come next. */
const OWN_WORD = /^(?:-.*|run|run-script|rum|urn|workspaces?|recursive|exec)$/s;
const OTHER_NAMES: ReadonlyMap<string, readonly string[]> = new Map([
  ['t', ['test']],
  ['tst', ['test']],
  ['it', ['test']],
  ['cit', ['test']],
  ['restart', ['stop', 'start', 'restart']],
]);

export function tasksStarted(segments: readonly CommandSegment[]): readonly TaskStart[] {
  const commands = segments.flatMap(({ tokenVariants }) => tokenVariants);
  const starts = new Map<string, Omit<TaskStart, 'places'> & { readonly names: readonly string[] }>();
  for (const { program, args: given } of commands.map(stripWrappers)) {
    const args = withoutInput(given);
    const isNode = program === 'node' && args.some((arg) => /^--run(?:=|$)/.test(arg));
    const names = isNode ? ['package.json'] : TASK_FILES.get(program);
    if (names === undefined) continue;
    const named = /^g?make$/.test(program) ? args.flatMap((arg, at) => makefileNamed(arg, args[at + 1])) : [];
    const start = { program, args, names: [...names, ...named], mayLieAbove: names.includes('package.json') };
    starts.set(JSON.stringify(start), start);
  }
  if (starts.size === 0) return [];
  const folders = foldersEntered(commands);
  return [...starts.values()].map(({ names, ...start }) => {
    return { ...start, places: folders.flatMap((folder) => names.map((name) => placeIn(folder, name))) };
  });
}

const placeIn = (folder: string, name: string): string => (ABSOLUTE.test(name) ? name : posix.join(folder, name));

function makefileNamed(option: string, next = ''): readonly string[] {
  const found = MAKEFILE_OPTION.exec(option);
  return found ? [found[1] ?? next] : [];
}

/** Commands that stand in a file with tasks which the command writes before it starts one. */
export function tasksWritten(command: string, segments: readonly CommandSegment[]): readonly string[] {
  if (!WRITES_TASKS.test(command) || tasksStarted(segments).length === 0) return [];
  return command.split(/["'\n\t]/).flatMap((piece) => (/\s/.test(piece.trim()) ? hiddenCommands('', [piece]) : []));
}

/** What tells whether the tasks are still the same: other entries of a package change with every library. */
export const tasksIn = (path: string, content: string): string =>
  path.endsWith('.json') ? (JSON.stringify(scriptsOf(content)) ?? content) : content;

function scriptsOf(content: string): unknown {
  try {
    return record(JSON.parse(content.replace(/^\ufeff/, ''))).scripts ?? {};
  } catch {
    return undefined;
  }
}

/** Each task that is started, as the command lines that it runs one by one. */
export function commandsOfTasks(path: string, content: string, start: TaskStart): readonly (readonly string[])[] {
  if (path.endsWith('.json')) return packageScripts(record(scriptsOf(content)), start).map((script) => [script]);
  return start.program === 'just' ? [] : readMakefile(content, start.args);
}

function packageScripts(scripts: Readonly<Record<string, unknown>>, { program, args }: TaskStart): readonly string[] {
  const end = args.indexOf('--');
  const own = (end < 0 ? args : args.slice(0, end)).map((word) => word.replace(/^(?:npm:|--run=)/, ''));
  const isNamed = (word: string) => namesMeant(word, scripts).some((name) => text(scripts[name]) !== '');
  // Behind the first word that is neither an option's value nor the runner's own, others belong to a program.
  const last = own.findIndex((word, at) => isNamed(word) || !(OWN_WORD.test(word) || OWN_WORD.test(own[at - 1] ?? '')));
  const startsSeveral = STARTS_SEVERAL.test(program);
  const words = startsSeveral ? own : own.slice(last, last + 1);
  const behind =
    startsSeveral || last < 0 ? [] : [...own.slice(last + 1).filter(passedOn(program)), ...args.slice(own.length + 1)];
  const found = words
    .flatMap((word) => namesMeant(word, scripts))
    .flatMap((name) => {
      const script = text(scripts[name]);
      return [
        text(scripts[`pre${name}`]),
        script && [script, ...behind.map(quoteArg)].join(' '),
        text(scripts[`post${name}`]),
      ];
    });
  const installs = own.some((word) => INSTALLS.test(word)) || (program === 'yarn' && own.length === 0);
  if (installs) found.push(...RUN_BY_INSTALLING.map((name) => text(scripts[name])));
  return [...new Set(found)].filter((script) => script !== '');
}

/** npm keeps the options for itself. */
const passedOn = (program: string) => (word: string) => program !== 'npm' || !word.startsWith('-');

function namesMeant(word: string, scripts: Readonly<Record<string, unknown>>): readonly string[] {
  const [start = '', ...rest] = word.split('*');
  if (rest.length > 0) return Object.keys(scripts).filter((name) => name.startsWith(start));
  return OTHER_NAMES.get(word) ?? [word];
}
