// What an account keeps often names files by their whole path: the demands of a task, the folder of a run, what an employee
// wrote. So an export notes where the application's folders lie, and on another computer the texts name its folders instead.

import { isUtf8 } from 'node:buffer';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { pipeline } from 'node:stream/promises';
import { setImmediate } from 'node:timers/promises';
import { renameWithRetry, temporaryBeside } from '../../../base/files/atomicWrite.ts';
import { literally } from '../../../base/literally.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';

export interface Places {
  /** The application's data. */
  readonly data: string;
  /** Where employees work when nobody chose a folder for them. Absent while nobody can tell. */
  readonly work?: string | undefined;
  /** The folder of whoever uses the computer. */
  readonly home: string;
}

/** Gives a text with the new places in it. `way` leads to its file from the account's home, with slashes. */
export type MovePlaces = (json: string, way: string) => string;

const IN_PIECES = { highWaterMark: 2 ** 20 };
/** Lies in a folder that never becomes part of a home. */
const NOTE = 'data-migration/places.json';
/** People's own files, and trails of what was done. */
const STAYS_AS_IT_IS =
  /^(attachments|audit|data-access-audit|user-skills|knowledge-base\/(documents|assets)|quorvane-agent\/skills)\//;

/** What people chose: whoever copies it to the new computer copies it to the same place. Elsewhere it may be only talk. */
const NAMES_CHOSEN_FILES = [
  'connectors/connectors.json',
  'hooks/hooks.json',
  'quorvane-agent/databases.json',
  'quorvane-agent/memories/imported/claude-code/projects.json',
  'work-folders.json',
];

export async function notePlaces(held: string, places: Places): Promise<void> {
  const path = join(held, NOTE);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, JSON.stringify(places));
}

/** Takes the note out of what was exported. Nothing when all texts may stay as they are. */
export async function takeNotedPlaces(staging: string, here: Places): Promise<MovePlaces | undefined> {
  const path = join(staging, NOTE);
  const { data, home, work } = record(jsonIn(await readFile(path, 'utf8').catch(() => '')));
  await rm(dirname(path), { recursive: true, force: true });
  return movePlaces({ data: text(data), work: text(work), home: text(home) }, here);
}

export function movePlaces(there: Places, here: Places): MovePlaces | undefined {
  const inTalk = moveFolders(['work', 'data'], there, here);
  const inChosen = moveFolders(['work', 'data', 'home'], there, here);
  if (!inTalk && !inChosen) return undefined;
  return (json, way) => {
    if (STAYS_AS_IT_IS.test(way)) return json;
    const move = NAMES_CHOSEN_FILES.includes(way) ? inChosen : inTalk;
    return move?.(json) ?? json;
  };
}

/** For a file with a JSON text on each line. It may be longer than any text can be. */
export async function movePlacesInLines(path: string, way: string, move: MovePlaces): Promise<void> {
  const unfinished = temporaryBeside(path, '.moved');
  let hasChanged = false;
  const moved = async function* (pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      const json = piece.toString();
      const changed = isUtf8(piece) ? move(json, way) : json;
      hasChanged ||= changed !== json;
      yield changed === json ? piece : changed;
    }
  };
  const { mode } = await stat(path);
  await pipeline(createReadStream(path, IN_PIECES), wholeLines, moved, createWriteStream(unfinished, { mode }));
  await (hasChanged ? renameWithRetry(unfinished, path) : rm(unfinished));
}

async function* wholeLines(pieces: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let begun: readonly Buffer[] = [];
  for await (const piece of pieces) {
    const end = piece.lastIndexOf('\n') + 1;
    if (end > 0) yield Buffer.concat([...begun, piece.subarray(0, end)]);
    begun = end > 0 ? [piece.subarray(end)] : [...begun, piece];
  }
  yield Buffer.concat(begun);
}

/** For a database of the shared memory, which may be large: the application answers meanwhile. */
export async function movePlacesInMemory(path: string, move: MovePlaces): Promise<void> {
  using database = new DatabaseSync(path);
  const rows = database.prepare('SELECT rowid FROM memory_entries').all();
  const read = database.prepare('SELECT value FROM memory_entries WHERE rowid = ?');
  const write = database.prepare('UPDATE memory_entries SET value = ? WHERE rowid = ?');
  database.exec('BEGIN');
  for (const { rowid = null } of rows) {
    const value = text(read.get(rowid)?.value);
    const moved = move(value, basename(path));
    if (moved !== value) write.run(moved, rowid);
    await setImmediate();
  }
  database.exec('COMMIT');
}

const isWindows = (path: string) => /^([a-z]:|\\\\)/i.test(path);

/** Nothing for a root, which every path begins with, nor for names that would have to be written in another way. */
function namesIn(path = ''): readonly string[] | undefined {
  const names = path.split(isWindows(path) ? /[\\/]/ : '/');
  const whole = names.slice(0, names.findLastIndex((name) => name !== '') + 1);
  return whole.length < 2 || whole.some((name) => /["\\\p{Cc}]/u.test(name)) ? undefined : whole;
}

/**
 * Works on JSON as it is written, so that all else keeps its form. There a backslash stands twice, and four times in JSON
 * within JSON; slashes are understood everywhere. All folders move at once: what one becomes may look like another.
 */
function moveFolders(
  places: readonly (keyof Places)[],
  there: Places,
  here: Places,
): ((json: string) => string) | undefined {
  const moves = places
    .flatMap((place) => {
      const [from, to] = [namesIn(there[place]), namesIn(here[place])];
      return from && to ? { place, from, to } : [];
    })
    .toSorted((one, other) => other.from.length - one.from.length); // of two that lie in one another, the inner one counts
  if (moves.every(({ place }) => there[place] === here[place])) return undefined;

  const isFromWindows = moves.some(({ place }) => isWindows(there[place] ?? ''));
  const slash = isFromWindows ? String.raw`(?<slash>(?:\\\\)+|/)` : '(?<slash>/)';
  const folders = moves.map(({ place, from }) => {
    const [first = '', ...others] = from.map(literally);
    return `(?<${place}>${first}${slash}${others.join(String.raw`\k<slash>`)})`;
  });
  // Neither "/mnt/home/ann" nor "/home/anna" is "/home/ann", but "\n/home/ann" is.
  const begin = String.raw`(?<!(?:^|[^\\])[\w.-])`;
  const end = String.raw`(?![\p{L}\p{N}_-]|\.[\p{L}\p{N}])`;
  // Up to the next path on the same line.
  const below = String.raw`(?<below>(?:\k<slash>(?:(?!\b[a-z]:)[^\\/"'<>|*?:\p{Cc}])+)*)`;
  const named = new RegExp(
    `${begin}(?:${folders.join('|')})${end}${isFromWindows ? below : ''}`,
    isFromWindows ? 'giu' : 'gu',
  );
  return (json) =>
    json.replaceAll(named, (...found) => {
      const { slash = '/', below = '', ...moved }: Readonly<Record<string, string | undefined>> = found.at(-1);
      const { place, to } = moves.find((move) => moved[move.place] !== undefined) ?? { to: [] };
      const isToWindows = place && isWindows(here[place] ?? '');
      return isToWindows ? `${to.join(slash)}${below}` : `${to.join('/')}${below.replaceAll(slash, '/')}`;
    });
}
