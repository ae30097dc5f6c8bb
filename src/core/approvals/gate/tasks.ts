// The project's tasks that a command starts, as they lie on the disk now.

import { basename, dirname, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import type { CommandSegment } from '../command/analyze.ts';
import { withoutCleaning } from '../command/cleaning.ts';
import { commandsOfTasks, tasksIn, tasksStarted } from '../command/tasks.ts';
import type { Look } from './look.ts';

/** Command lines that do what a script does. */
export interface ScriptCommand {
  readonly text: string;
  /** Without the deletions by which a task cleans up in the folder that the call starts in. */
  readonly rest: string;
}

export interface TaskFile {
  readonly path: string;
  /** Changes with every task in it. */
  readonly digest: string;
  /** Those that are started; nothing when the file can't be read. */
  readonly commands: readonly ScriptCommand[] | undefined;
}

/** `placesOf` gives where a file may lie that a command names. */
export async function findTasks(
  segments: readonly CommandSegment[],
  look: Look,
  placesOf: (place: string) => readonly string[],
): Promise<readonly TaskFile[]> {
  const found: TaskFile[] = [];
  for (const start of tasksStarted(segments)) {
    const paths = new Set<string>();
    for (const place of start.places.flatMap(placesOf)) {
      const path = await nearest(place, start.mayLieAbove, look);
      if (path !== undefined) paths.add(path);
    }
    for (const path of paths) {
      const content = (await look.content(path))?.toString();
      if (content === undefined) found.push({ path, digest: await look.stamp(path), commands: undefined });
      else {
        const [root] = placesOf('.');
        const tasks = commandsOfTasks(path, content, start);
        const commands = await Promise.all(
          tasks.map((lines) => commandOf(lines.join('\n'), lines, dirname(path), root, look)),
        );
        found.push({ path, digest: sha256Hex(tasksIn(path, content)), commands });
      }
    }
  }
  return found;
}

async function nearest(path: string, mayLieAbove: boolean, look: Look): Promise<string | undefined> {
  if (await look.isThere(path)) return path;
  const above = dirname(dirname(path));
  return mayLieAbove && above !== dirname(path) ? nearest(join(above, basename(path)), true, look) : undefined;
}

/** For a script with this text, whose lines run in a folder; `root` is where the call starts. */
export async function commandOf(
  text: string,
  lines: readonly string[],
  folder: string,
  root: string | undefined,
  look: Look,
): Promise<ScriptCommand> {
  if (root === undefined) return { text, rest: text };
  const start = await look.realPath(root);
  const cleaned = lines.map(withoutCleaning);
  for (const name of ['.', ...cleaned.flatMap(({ folders }) => folders)]) {
    if (!isPathInside(start, await look.realPath(join(folder, name)))) return { text, rest: text };
  }
  return { text, rest: cleaned.map(({ rest }) => rest).join('\n') };
}
