// Skills say how things are done in this company. The model looks for one, reads it, then works as it says.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { resolveWithinRoot } from '../../src/base/files/insideRoot.ts';
import { text } from '../../src/base/loose.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { fitting, lineOf, wordsOf } from '../tools/fit.ts';
import { fields, type Tool, type ToolContext } from '../tools/tool.ts';
import { MAX_SKILL_BYTES, readSkills, SKILL_FILE, type Skill } from './library.ts';

const MOST_FOUND = 20;
const MOST_LISTED = 200;
const MOST_FILES = 50;

/**
 * Every call of a tool looks at the disk again, so a skill that was added, changed or removed
 * counts from the next call on.
 */
const skillsOf = ({ home }: ToolContext): Promise<readonly Skill[]> => readSkills(readAgentHome(home));
/**
 * Used for the list and the search, but not by `skillView`: a skill on request stays readable for
 * whoever knows its name.
 */
const isOfferedToAll = ({ isOnRequest }: Skill) => !isOnRequest;

export const skillsList: Tool<'skills_list'> = {
  name: 'skills_list',
  description: 'Lists skills: instructions for certain kinds of work. Without a category it lists the categories.',
  parameters: fields({ 'category?': ['string', 'One of the categories'] }),
  async run(input, context) {
    const category = text(input.category);
    const offered = (await skillsOf(context)).filter(isOfferedToAll);
    const skills = offered.filter((skill) => skill.category === category);
    const categories = [...Map.groupBy(offered, (skill) => skill.category)];
    // An unknown category has no skills and so leads to the categories as well, from which the
    // model can choose again. The group without a name, from a root that is itself a skill, shows
    // as `others`.
    const listed =
      category !== '' && skills.length > 0
        ? skills.map(lineOf)
        : categories.map(([name, all]) => `${name || 'others'} (${all.length})`);
    // With 250 entries, 200 are shown and the last line says `[50 more: use skills_search]`.
    const rest = listed.length > MOST_LISTED ? [`[${listed.length - MOST_LISTED} more: use skills_search]`] : [];
    return [...listed.slice(0, MOST_LISTED), ...rest].join('\n') || 'There are no skills.';
  },
};

export const skillSearch: Tool<'skills_search'> = {
  name: 'skills_search',
  description: 'Finds skills, which are instructions for certain kinds of work, by a few words on the task.',
  parameters: fields({ query: ['string', 'What is to be done, in a few words'] }),
  async run(input, context) {
    const skills = (await skillsOf(context)).filter(isOfferedToAll);
    const found = fitting(skills, wordsOf(text(input.query))).slice(0, MOST_FOUND);
    return found.map(lineOf).join('\n') || 'No skill fits. Do the task in your own way.';
  },
};

export const skillView: Tool<'skill_view'> = {
  name: 'skill_view',
  description: 'Reads a skill, or one of its files. Read it whole before you work by it.',
  parameters: fields({
    name: ['string', "The skill's name"],
    'file?': ['string', `A file of the skill, from its folder on; ${SKILL_FILE} when absent`],
  }),
  async run(input, context) {
    const [name, file] = [text(input.name).trim(), text(input.file) || SKILL_FILE];
    // Takes `invoices`, `finance/invoices` or the full folder. The first match wins, so where two
    // skills share a name, the longer forms tell them apart.
    const skill = (await skillsOf(context)).find(
      (one) => one.name === name || `${one.category}/${one.name}` === name || one.folder === name,
    );
    if (!skill) throw new Error(`There is no skill "${name}". Find its exact name with skills_search.`);
    const { folder } = skill;
    // The file's name comes from the model and may climb out with `..`. From here on only
    // `realPath` is used, so that what was checked is also what gets read.
    const found = resolveWithinRoot(folder, join(folder, file));
    if (!found.ok) throw new Error(`${file} lies outside the skill's folder.`);
    // Asked before the read, so that a huge file is never loaded. The library's limit holds here
    // for the skill's other files too.
    if ((await stat(found.realPath)).size > MAX_SKILL_BYTES) throw new Error(`${file} is too large.`);
    const content = await readFile(found.realPath, 'utf8');
    // Only the main file gets the list of the others; any other file comes back exactly as it is,
    // fit for use as a script or data.
    return file === SKILL_FILE ? `${content.trimEnd()}\n\n${await surroundings(folder)}` : content;
  },
};

/** Skills name their files and scripts by where they lie in the folder. */
async function surroundings(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // Cuts the folder and the separator after it: with the folder `/x/invoices`, 11 characters long,
  // `/x/invoices/scripts/sum.py` is cut at 12 and leaves `scripts/sum.py`. A `SKILL.md` is left
  // out at any depth.
  const files = entries
    .filter((entry) => entry.isFile() && entry.name !== SKILL_FILE)
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .slice(0, MOST_FILES);
  return [`[The skill's folder: ${folder}]`, ...(files.length > 0 ? [`[Its files: ${files.join(', ')}]`] : [])].join(
    '\n',
  );
}
