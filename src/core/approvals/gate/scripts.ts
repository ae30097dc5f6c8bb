// The scripts that a call's commands run, as they lie on the disk now: judged like commands, and part of what a person
// allows.

import { dirname, isAbsolute, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { analyzeCommand } from '../command/analyze.ts';
import { commandOfScript, scriptsOnDisk, taskFiles, tasksIn } from '../command/scripts.ts';
import type { Look } from './look.ts';

export interface FoundScripts {
  /** Changes with every script. */
  readonly digest: string;
  /** Command lines that do what the scripts do. */
  readonly commands: readonly string[];
  /** A script is there, but too large or no text. */
  readonly isUnreadable: boolean;
}

/** Also of those that scripts run. */
const MAX_SCRIPTS = 20;
const MAX_BYTES = 64 * 1024;
const MAX_PLACES = 2000;
/** These bring files that the command may run afterwards, and that can't be seen yet. */
const BRINGS_FILES = /^(?:cp|mv|ln|install|tar|unzip|7z|git|gh|copy|move|base64|gunzip|expand-archive)$/;

/** `pathOf` gives nothing for what may not be looked at. */
export async function findScripts(
  given: readonly string[],
  look: Look,
  pathOf: (name: string) => string | undefined,
): Promise<FoundScripts> {
  const digests = new Map<string, string>();
  const commands: string[] = [];
  const seen = new Set<string>();
  let [isUnreadable, bytes, looked] = [false, 0, 0];
  const open = given.map((command) => ({ command, folder: '' }));
  for (let next = open.shift(); next !== undefined; next = open.shift()) {
    const { segments } = analyzeCommand(next.command);
    const bringsFiles = segments.some(({ program }) => BRINGS_FILES.test(program));
    const makesPrograms = segments.some(({ program }) => program === 'chmod');
    for (const path of await allThere(taskFiles(segments).map(pathOf), look)) {
      const content = await look.content(path);
      digests.set(path, content ? sha256Hex(tasksIn(path, content.toString())) : await look.stamp(path));
    }
    for (const run of scriptsOnDisk(segments)) {
      // Scripts often name others from where they lie themselves.
      const besideIt = next.folder === '' ? [] : run.places.filter((place) => !isAbsolute(place));
      const places = [...run.places, ...besideIt.map((place) => join(next.folder, place))];
      looked += places.length;
      if (looked > MAX_PLACES) return { digest: '', commands, isUnreadable: true };
      const paths = await allThere(places.map(pathOf), look);
      if (paths.length === 0) isUnreadable ||= (bringsFiles || run.mayLieElsewhere) && !run.isModule;
      for (const path of paths) {
        const key = JSON.stringify([path, run.runner, run.args]);
        if (seen.has(key)) continue;
        const mayStart = run.runner !== '' || !run.isGuess || makesPrograms || (await look.isExecutable(path));
        if (!mayStart) continue;
        seen.add(key);
        const content = seen.size <= MAX_SCRIPTS ? await look.content(path) : undefined;
        bytes += content?.length ?? 0;
        const within = content && bytes <= MAX_BYTES ? commandOfScript(run, content.toString()) : undefined;
        digests.set(path, content ? sha256Hex(content) : await look.stamp(path));
        if (within !== undefined) {
          open.push({ command: within, folder: dirname(path) });
          commands.push(within);
        }
        // Programs aren't read.
        else isUnreadable ||= run.runner !== '' || (await look.isText(path));
      }
    }
  }
  return { digest: [...digests.values()].join(), commands, isUnreadable };
}

/** Which of them runs may only show then. */
async function allThere(paths: readonly (string | undefined)[], look: Look): Promise<readonly string[]> {
  const found: string[] = [];
  for (const path of new Set(paths)) if (path !== undefined && (await look.isThere(path))) found.push(path);
  return found;
}
