// The user's own skills. Their headers say which words call for them; a request with one of these words gets the skill named
// at once.

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapLimit } from '../../../base/mapLimit.ts';
import { t } from '../../../base/texts/translate.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import { readSkillMdFrontmatter } from '../routing/skillHeader.ts';
import { termInQuery } from './exactTerms.ts';

/**
 * Reads the user's own skills from a tree of category folders and finds the one that a text calls
 * for. Each skill's terms are drawn from its name and description when its header is read, and
 * matching then compares only these terms with the text. The list is kept together with a stamp of
 * paths and change times, so the folders are walked on each call but the headers are read again
 * only after a change.
 */
export interface UserSkill {
  readonly name: string;
  readonly description: string;
  /** Of its `SKILL.md`. */
  readonly path: string;
  /** In lower case. */
  readonly terms: readonly string[];
}

const READ_AT_ONCE = 16;
const SHORTEST_TERM = 2;
const SHORTEST_LATIN_TERM = 3;
const LONGEST_TERM = 24;
const HINT_DESCRIPTION_LENGTH = 300;
/**
 * The marks needn't form a pair: any opening one goes with any closing one.
 */
const quotedPhrase = /[「『“"]([^「『“"」』”\r\n]{2,24})[」』”"]/g;
/**
 * The list runs to the next full stop or semicolon of the kinds named here, or to the end of the
 * line. From "Keywords: resize, crop photo; for images" it takes "resize, crop photo".
 */
const labelledList = /(?:触发(?:词|场景)?|关键词|keywords?|triggers?)\s*[:：]([^。；;\r\n]+)/gi;
const generatedName = /^skill-[a-z0-9]{4,8}$/;

export function skillTriggerTerms(name: string, description: string): readonly string[] {
  // The name `pdf-tools` yields both "pdf-tools" and "pdf tools". One such as `skill-a1b2c3`
  // yields nothing, as nobody would type it.
  const names = generatedName.test(name) ? [] : [name, name.replaceAll('-', ' ')];
  const phrases = [...description.matchAll(quotedPhrase)].map(([, phrase = '']) => phrase);
  const lists = [...description.matchAll(labelledList)].flatMap(([, items = '']) => items.split(/[、,，/|]|\s{2,}/));
  // Duplicates are dropped after the terms are normalized, so spellings that differ only in case
  // or quotes count once.
  return [...new Set([...names, ...phrases, ...lists].map(termOf))].filter((term) => term !== '');
}

function termOf(written: string): string {
  const bare = written.trim().replace(/^[「『“"'`]+|[」』”"'`]+$/g, '');
  const term = bare.trim().toLowerCase();
  // Two plain ASCII characters turn up in too many texts, while two Chinese ones can be a whole
  // word: "ab" is dropped, "配音" stays.
  const shortest = /^[ -~]+$/.test(term) ? SHORTEST_LATIN_TERM : SHORTEST_TERM;
  return term.length >= shortest && term.length <= LONGEST_TERM ? term : '';
}

export class OwnSkills {
  readonly #root: () => string;
  #listed: { readonly stamp: string; readonly skills: readonly UserSkill[] } | undefined;

  /** `root` holds a folder for each category, with the skills in it. */
  constructor(root: () => string) {
    this.#root = root;
  }

  /** The same list as long as nothing has changed. */
  async listUserSkills(): Promise<readonly UserSkill[]> {
    const root = this.#root();
    const categories = await foldersIn(root);
    const folders = (await Promise.all(categories.map(foldersIn))).flat();
    const found = (await mapLimit(folders, READ_AT_ONCE, changedAt)).filter((file) => file !== undefined);
    // The root is part of the stamp, so a switch to another root is noticed even when both are
    // empty.
    const stamp = [root, ...found.map(({ path, mtimeMs }) => `${path}:${mtimeMs}`)].join('|');
    // Handing back the same array matters: the live index compares its sources by identity and
    // would be rebuilt for an equal copy.
    if (this.#listed?.stamp === stamp) return this.#listed.skills;
    const read = await mapLimit(found, READ_AT_ONCE, ({ path }) => readUserSkill(path));
    const skills = read.filter((skill) => skill !== undefined);
    this.#listed = { stamp, skills };
    return skills;
  }

  /** The one with the longest word in the text. */
  async matchUserSkill(text: string): Promise<UserSkill | undefined> {
    const said = text.toLowerCase();
    let best: { readonly skill: UserSkill; readonly length: number } | undefined;
    // Blank text is settled without touching the disk.
    for (const skill of said.trim() === '' ? [] : await this.listUserSkills()) {
      const length = Math.max(0, ...skill.terms.filter((term) => termInQuery(term, said)).map((term) => term.length));
      // Strictly longer, so the earlier skill wins a tie, and a length of 0 never counts as a
      // match.
      if (length > (best?.length ?? 0)) best = { skill, length };
    }
    return best?.skill;
  }
}

/** Stands behind the user's message as it is. */
export const userSkillHint = ({ name, description, path }: UserSkill): string =>
  [
    '\n\n---',
    t('[系统提示] 用户需求命中他自己安装的技能 `{p0}`：{p1}', {
      p0: name,
      p1: neutralLine(description, HINT_DESCRIPTION_LENGTH),
    }),
    t('请先 read_file `{p0}` 读 SKILL.md 全文，再按里面的步骤做，不要先去搜文件或查别的技能。', { p0: path }),
  ].join('\n');

async function foldersIn(folder: string): Promise<string[]> {
  // A folder that can't be read counts as empty, so a missing root gives an empty list.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, name));
}

async function changedAt(folder: string) {
  const path = join(folder, 'SKILL.md');
  return stat(path).then(
    ({ mtimeMs }) => ({ path, mtimeMs }),
    () => undefined,
  );
}

async function readUserSkill(path: string): Promise<UserSkill | undefined> {
  const header = await readSkillMdFrontmatter(path, '');
  if (!header) return undefined;
  const { name, description } = header;
  return { name, description, path, terms: skillTriggerTerms(name, description) };
}
