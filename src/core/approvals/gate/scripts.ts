// The scripts that a call's commands run, as they lie on the disk now: judged like commands, and part of what a person
// allows.

import { sha256Hex } from '../../../base/digest.ts';
import { analyzeCommand } from '../command/analyze.ts';
import { commandOfScript, scriptsOnDisk } from '../command/scripts.ts';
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
  let [isUnreadable, bytes] = [false, 0];
  const open = [...given];
  for (let command = open.shift(); command !== undefined; command = open.shift()) {
    const { segments } = analyzeCommand(command);
    const bringsFiles = segments.some(({ program }) => BRINGS_FILES.test(program));
    for (const run of scriptsOnDisk(segments)) {
      const path = await firstThere(run.places.map(pathOf), look);
      if (path === undefined) isUnreadable ||= (bringsFiles || run.mayLieElsewhere) && !run.isModule;
      if (path === undefined || digests.has(path)) continue;
      const content = digests.size < MAX_SCRIPTS ? await look.content(path) : undefined;
      bytes += content?.length ?? 0;
      const within = content && bytes <= MAX_BYTES ? commandOfScript(run, content.toString()) : undefined;
      digests.set(path, content ? sha256Hex(content) : '');
      if (within !== undefined) {
        open.push(within);
        commands.push(within);
      }
      // Programs aren't read.
      else isUnreadable ||= run.runner !== '' || (await look.isText(path));
    }
  }
  return { digest: [...digests.values()].join(), commands, isUnreadable };
}

async function firstThere(paths: readonly (string | undefined)[], look: Look): Promise<string | undefined> {
  for (const path of paths) if (path !== undefined && (await look.isThere(path))) return path;
  return undefined;
}
