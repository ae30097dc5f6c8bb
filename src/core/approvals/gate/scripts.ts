// The scripts that a call's commands run, and the project's tasks that they start, as they lie on the disk now: judged
// like commands, and part of what a person allows.

import { dirname, isAbsolute, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { analyzeCommand, type CommandSegment } from '../command/analyze.ts';
import { isInterpreter } from '../command/code.ts';
import { commandOfScript, readScript, type ScriptRun, scriptsOnDisk } from '../command/scripts.ts';
import { commandsInCode } from '../command/taskCode.ts';
import { tasksWritten } from '../command/tasks.ts';
import type { Look } from './look.ts';
import { commandOf, findTasks, type ScriptCommand } from './tasks.ts';

export interface FoundScripts {
  /** Changes with every script. */
  readonly digest: string;
  readonly commands: readonly ScriptCommand[];
  /** A script is there, but too large or no text. */
  readonly isUnreadable: boolean;
}

interface OpenCommand {
  readonly command: string;
  /** Where the script lies that it stands in; empty for what was given. */
  readonly folder: string;
  readonly isTask: boolean;
}

/** Also of those that scripts run. */
const MAX_SCRIPTS = 20;
const MAX_TASKS = 50;
const MAX_BYTES = 64 * 1024;
const MAX_PLACES = 2000;
/** These bring files that the command may run afterwards, and that can't be seen yet. */
const BRINGS_FILES = /^(?:cp|mv|ln|install|tar|unzip|7z|git|gh|copy|move|base64|gunzip|expand-archive)$/;
/** Through these a plain path may lead anywhere once the command runs. */
const MAKES_LINKS = /^(?:ln|mklink|new-item|ni)$/;

/** `pathOf` gives nothing for what may not be looked at. */
export async function findScripts(
  given: readonly string[],
  look: Look,
  pathOf: (name: string) => string | undefined,
): Promise<FoundScripts> {
  const search = new Search(look, pathOf);
  for (const command of given) search.open.push({ command, folder: '', isTask: false });
  for (let next = search.open.shift(); next !== undefined; next = search.open.shift()) {
    const { segments } = analyzeCommand(next.command);
    await search.readTasks(next, segments);
    await search.readScripts(next, segments);
    if (search.looked > MAX_PLACES) return { digest: '', commands: search.commands, isUnreadable: true };
  }
  const { digests, commands, isUnreadable } = search;
  return { digest: [...digests.values()].join(), commands, isUnreadable };
}

class Search {
  /** Commands whose scripts are still to be found. */
  readonly open: OpenCommand[] = [];
  readonly digests = new Map<string, string>();
  readonly commands: ScriptCommand[] = [];
  isUnreadable = false;
  looked = 0;
  readonly #look: Look;
  readonly #pathOf: (name: string) => string | undefined;
  readonly #scripts = new Set<string>();
  readonly #tasks = new Set<string>();
  #bytes = 0;
  #makesLinks = false;

  constructor(look: Look, pathOf: (name: string) => string | undefined) {
    this.#look = look;
    this.#pathOf = pathOf;
  }

  async readTasks(from: OpenCommand, segments: readonly CommandSegment[]): Promise<void> {
    this.#makesLinks ||= segments.some(({ program }) => MAKES_LINKS.test(program));
    const pathsOf = (place: string) => placesFrom(from, place).flatMap((name) => this.#pathOf(name) ?? []);
    for (const { path, digest, commands } of await findTasks(segments, this.#look, pathsOf)) {
      this.digests.set(path, digest);
      this.isUnreadable ||= commands === undefined;
      for (const command of commands ?? []) {
        const key = JSON.stringify([path, command.text]);
        if (this.#tasks.has(key)) continue;
        this.#tasks.add(key);
        this.commands.push(this.#makesLinks ? { ...command, rest: command.text } : command);
        if (this.#tasks.size > MAX_TASKS) this.isUnreadable = true;
        else this.open.push({ command: command.text, folder: dirname(path), isTask: true });
      }
    }
    for (const line of tasksWritten(from.command, segments))
      this.commands.push(await this.#cleaned(line, [line], from));
  }

  async readScripts(from: OpenCommand, segments: readonly CommandSegment[]): Promise<void> {
    const bringsFiles = segments.some(({ program }) => BRINGS_FILES.test(program));
    const makesPrograms = segments.some(({ program }) => program === 'chmod');
    for (const run of scriptsOnDisk(segments)) {
      const places = run.places.flatMap((place) => placesFrom(from, place));
      this.looked += places.length;
      if (this.looked > MAX_PLACES) return;
      const paths = await allThere(places.map(this.#pathOf), this.#look);
      // Tasks often name the project's own programs by patterns, such as all tests.
      const isOwn = run.isModule || (from.isTask && isInterpreter(run.runner));
      if (paths.length === 0 && !isOwn) this.isUnreadable ||= bringsFiles || run.mayLieElsewhere;
      for (const path of paths) {
        const mayStart = run.runner !== '' || !run.isGuess || makesPrograms || (await this.#look.isExecutable(path));
        if (mayStart) await this.#readScript(run, path, from);
      }
    }
  }

  async #readScript(run: ScriptRun, path: string, from: OpenCommand): Promise<void> {
    const key = JSON.stringify([path, run.runner, run.args]);
    if (this.#scripts.has(key)) return;
    this.#scripts.add(key);
    const content = this.#scripts.size <= MAX_SCRIPTS ? await this.#look.content(path) : undefined;
    this.#bytes += content?.length ?? 0;
    this.digests.set(path, content ? sha256Hex(content) : await this.#look.stamp(path));
    const text = content && this.#bytes <= MAX_BYTES ? commandOfScript(run, content.toString()) : undefined;
    if (text === undefined) {
      // Programs aren't read.
      this.isUnreadable ||= run.runner !== '' || (await this.#look.isText(path));
      return;
    }
    this.open.push({ command: text, folder: dirname(path), isTask: from.isTask });
    const lines = from.isTask ? linesOf(run, String(content), text) : undefined;
    this.commands.push(lines ? await this.#cleaned(text, lines, from) : { text, rest: text });
  }

  async #cleaned(text: string, lines: readonly string[], { folder }: OpenCommand): Promise<ScriptCommand> {
    const start = this.#pathOf('.');
    if (start === undefined || this.#makesLinks) return { text, rest: text };
    return commandOf(text, lines, folder || start, start, this.#look);
  }
}

/** Scripts often name others from where they lie themselves. */
const placesFrom = ({ folder }: OpenCommand, place: string): readonly string[] =>
  folder === '' || isAbsolute(place) ? [place] : [place, join(folder, place)];

/** What a script does for a task; nothing when it must be judged as a whole. */
function linesOf({ runner }: ScriptRun, given: string, command: string): readonly string[] | undefined {
  const { interpreter, content } = readScript(given, runner);
  return isInterpreter(interpreter) ? commandsInCode(interpreter, content) : [command];
}

/** Which of them runs may only show then. */
async function allThere(paths: readonly (string | undefined)[], look: Look): Promise<readonly string[]> {
  const found: string[] = [];
  for (const path of new Set(paths)) if (path !== undefined && (await look.isThere(path))) found.push(path);
  return found;
}
