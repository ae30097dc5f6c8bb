// The skills that employees can read: folders with a `SKILL.md`, in the agent's home and wherever its settings point. What
// they are for is remembered in a file, since there may be thousands.

import { existsSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { parseSkillFrontmatter } from '../../src/base/documents/frontMatter.ts';
import { skillMetadataFromFrontmatter } from '../../src/base/documents/skillMetadata.ts';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, list, number, record, text } from '../../src/base/loose.ts';
import { mapLimit } from '../../src/base/mapLimit.ts';
import { type AgentHome, readAgentHome } from '../home/agentHome.ts';

export interface Skill {
  readonly name: string;
  readonly description: string;
  readonly category: string;
  /** Where it lies. */
  readonly folder: string;
  /** It is used when the user names it, and never offered. */
  readonly isOnRequest: boolean;
}

/**
 * A skill as it is kept in the notes file. `changedAt` is the file's modification time in
 * milliseconds, and `readSkill` trusts a note only while that time is exactly the same.
 */
interface Noted extends Skill {
  /** Of its `SKILL.md`. */
  readonly changedAt: number;
}

export const SKILL_FILE = 'SKILL.md';
export const MAX_SKILL_BYTES = 5 * 1024 * 1024;
const NOTES = 'skill-notes.json';
/**
 * Counted down from each root, which has 4. In `root/a/b/c/d` the folder `d` has 0: its own
 * `SKILL.md` is still found, but nothing below it.
 */
const MOST_LEVELS = 4;
const READ_AT_ONCE = 32;
/** An index for people, full of names of skills. */
const NO_SKILLS = 'quorvane-library';

type Home = Pick<AgentHome, 'folder' | 'config'>;

const foldersOf = ({ folder, config }: Home): readonly string[] => [
  join(folder, 'skills'),
  ...list(record(config.skills).external_dirs).map((path) => text(path)),
];

/**
 * Only asks whether one of the roots exists, so an empty `skills` folder counts too. It opens no
 * skill and is cheap enough to call without waiting.
 */
export const hasSkills = (home: Home): boolean => foldersOf(home).some((path) => path !== '' && existsSync(path));

/**
 * Walks the roots, then reads the header of only those skills whose notes are missing or out of
 * date. The notes are written again only if something differs from them.
 */
export async function readSkills(home: Home): Promise<readonly Skill[]> {
  const all = (await Promise.all(foldersOf(home).map((root) => skillsBelow(root, '', MOST_LEVELS)))).flat();
  // People have switched these off.
  const disabled = list(record(home.config.skills).disabled);
  // What counts is the name of the folder, not the name in the header. Filtering before the read
  // also drops a disabled skill from the notes.
  const found = all.filter(({ folder }) => !disabled.includes(basename(folder)));
  const notes = await readNotes(home.folder);
  const read = await mapLimit(found, READ_AT_ONCE, (place) => readSkill(place, notes));
  const skills = read.filter((skill) => skill !== undefined);
  // An unchanged skill is the very object from the notes, so comparing by identity finds all that
  // was read anew. The count finds what was removed: 3 notes and 2 skills differ. If one went and
  // another came, the count is equal, but the new one has no note.
  if (skills.length !== notes.size || skills.some((skill) => notes.get(skill.folder) !== skill)) {
    keepNotes(home.folder, skills);
  }
  return skills;
}

/** Ahead of the first question for them. */
export async function noteSkills(home: string): Promise<void> {
  // The list is dropped here. What remains is the notes file, with which later calls need no
  // header of an unchanged skill.
  await readSkills(readAgentHome(home));
}

interface Place {
  readonly folder: string;
  readonly category: string;
  readonly changedAt: number;
  readonly size: number;
}

/**
 * A folder with a `SKILL.md` is a skill, and the walk stops there: skills nested in it are not
 * found. `root/finance/invoices` gets the category `finance`, `root/poster` its own name, and a
 * root that is itself a skill gets none.
 */
async function skillsBelow(folder: string, category: string, levels: number): Promise<readonly Place[]> {
  const file = await stat(join(folder, SKILL_FILE)).catch(() => undefined);
  if (file) return [{ folder, category, changedAt: file.mtimeMs, size: file.size }];
  if (levels === 0) return [];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // Not the same as asking for directories: a symbolic link is neither file nor directory to
  // `readdir`, and linked folders shall be followed. Whatever can't be opened as a folder ends as
  // an empty list, and `levels` ends a circle of links.
  const folders = entries.filter((entry) => !entry.isFile() && !entry.name.startsWith('.') && entry.name !== NO_SKILLS);
  const below = folders.map(({ name }) =>
    // The folder right below the root is the category.
    skillsBelow(join(folder, name), levels === MOST_LEVELS ? name : category, levels - 1),
  );
  return (await Promise.all(below)).flat();
}

async function readSkill(place: Place, notes: ReadonlyMap<string, Noted>): Promise<Noted | undefined> {
  const { folder, category, changedAt, size } = place;
  const noted = notes.get(folder);
  // Returns the noted object itself, not a copy, since `readSkills` compares by identity.
  if (noted?.changedAt === changedAt) return noted;
  if (size > MAX_SKILL_BYTES) return undefined;
  try {
    const header = parseSkillFrontmatter(await readFile(join(folder, SKILL_FILE), 'utf8'));
    const { name, description } = skillMetadataFromFrontmatter(header, folder.split(/[\\/]/).at(-1) ?? '');
    const onRequest = header.fields.get('disable-model-invocation') ?? '';
    // The whole value has to match, in any case: `True` and `1` count, an absent field doesn't.
    return { name, description, category, folder, changedAt, isOnRequest: /^(?:true|yes|on|1)$/i.test(onRequest) };
  } catch {
    return undefined; // it has just gone, or can't be read
  }
}

/**
 * Each field is brought to its type again, because the file may hold anything. The folder is the
 * key, since two skills may share a name.
 */
async function readNotes(home: string): Promise<ReadonlyMap<string, Noted>> {
  const stored = list(jsonIn(await readFile(join(home, NOTES), 'utf8').catch(() => ''))).map(record);
  const notes = stored.map(({ name, description, category, folder, isOnRequest, changedAt }) => ({
    ...{ name: text(name), description: text(description), category: text(category), folder: text(folder) },
    ...{ isOnRequest: isOnRequest === true, changedAt: number(changedAt) },
  }));
  return new Map(notes.map((note) => [note.folder, note]));
}

/**
 * A failure is only reported: the skills are already read, and without notes the next call merely
 * takes longer.
 */
function keepNotes(home: string, skills: readonly Noted[]): void {
  try {
    writeJsonAtomic(join(home, NOTES), skills);
  } catch (error) {
    console.error(`The skills can't be noted: ${error}`);
  }
}
