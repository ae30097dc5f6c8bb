// Every skill that could be recommended: those that employees can read already, and those of the market that people could
// install.

import type { LibrarySkill } from '../library/installed.ts';
import type { IsExcluded } from '../routing/libraryIndex.ts';
import { docFromFrontmatter, docFromMeta, type RoutingDoc, type RoutingMetaRow } from '../routing/metadata.ts';
import { isGenerationTemplateSkill } from '../routing/templates.ts';
import type { UserSkill } from './ownSkills.ts';

/**
 * Brings skills from three places into one shape, so that search and ranking needn't know where a
 * skill came from. The user's own come first, then the library's, then those of the market that
 * aren't there yet. Exclusions are applied on the way in. Each item carries the document that gets
 * indexed, and the key of that document leads from a search result back to the item.
 */
export type SkillSource = 'bundled' | 'user' | 'on-demand' | 'library' | 'market';

export interface SkillPoolItem {
  /** In the market, or else its name. */
  readonly id: string;
  readonly name: string;
  readonly title: string;
  readonly summary: string;
  readonly source: SkillSource;
  readonly status: 'installed' | 'marketplace_needs_install';
  readonly installed: boolean;
  readonly category?: string;
  /** Of its `SKILL.md`. */
  readonly skillPath?: string;
  readonly version?: string;
  readonly doc: RoutingDoc;
}

/** A skill that people could install. */
export interface MarketSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly category?: string;
  readonly version?: string;
}

export interface PoolSources {
  readonly library: readonly LibrarySkill[];
  /** What the library's source says of them, by "category/skill" or by name. */
  readonly rows: ReadonlyMap<string, RoutingMetaRow>;
  /** Leaves out those that have such a row. */
  readonly skipMetaLibrary?: boolean;
  readonly own: readonly UserSkill[];
  readonly market: readonly MarketSkill[];
  readonly isExcluded: IsExcluded;
}

const installedItem = { status: 'installed', installed: true } as const;

/** What is installed stands for its twin in the market. */
export function buildSkillPool({
  library,
  rows,
  skipMetaLibrary,
  own,
  market,
  isExcluded,
}: PoolSources): SkillPoolItem[] {
  // The path is tried first because two categories can hold skills of the same name; a row without
  // a path is found by name.
  const rowOf = ({ category, name }: LibrarySkill) => rows.get(`${category}/${name}`) ?? rows.get(name);
  const offered = library.filter((skill) => {
    const { category, name, title, summary, userNamedOnly } = skill;
    const path = `${category}/${name}`;
    // `skipMetaLibrary` drops only the skills that have a row. One without a row stays in the
    // pool.
    if (userNamedOnly || isExcluded(name, path) || (skipMetaLibrary && rowOf(skill))) return false;
    return !isGenerationTemplateSkill({ name, category, path, title, summary });
  });
  const installed = [
    ...own.filter(({ name }) => !isExcluded(name, undefined)).map(ownItem),
    ...offered.map((skill) => libraryItem(skill, rowOf(skill))),
  ];
  // Made from the whole library, not from `offered`. A skill that was left out above still hides
  // its twin in the market, so nobody is told to install what is there.
  const known = new Set([...library, ...own].map(({ name }) => name));
  const installable = market.filter(({ id, name }) => !known.has(id) && !known.has(name) && !isExcluded(id, undefined));
  return [...installed, ...installable.map(marketItem)];
}

function ownItem({ name, description, path, terms }: UserSkill): SkillPoolItem {
  // The prefix keeps an own skill apart from a library or market one of the same name; with equal
  // keys, the later would replace the earlier in the lookup by key. It comes after the spread in
  // order to override the document's own key.
  const doc = { ...docFromFrontmatter({ name, description, tags: terms }), key: `user:${path}` };
  const { title } = doc;
  return { ...installedItem, id: name, name, title, summary: description, source: 'user', skillPath: path, doc };
}

function libraryItem(skill: LibrarySkill, row: RoutingMetaRow | undefined): SkillPoolItem {
  const { name, category, title, summary, absPath } = skill;
  const path = `${category}/${name}`;
  // A row is preferred as the source of the document. Without one it's made from the library's
  // fields, and the library's title replaces the derived one.
  const doc = row ? docFromMeta(row) : { ...docFromFrontmatter({ name, path, description: summary }), title };
  const source = category === 'on-demand' ? 'on-demand' : 'library';
  const skillPath = `${absPath}/SKILL.md`;
  // The key is set to the path in both cases, whatever key the document came with, so the lookup
  // doesn't depend on whether there was a row.
  return { ...installedItem, id: name, name, title, summary, source, category, skillPath, doc: { ...doc, key: path } };
}

function marketItem({ id, name, description, category, version }: MarketSkill): SkillPoolItem {
  return {
    id,
    name,
    title: name,
    summary: description,
    source: 'market',
    status: 'marketplace_needs_install',
    installed: false,
    ...(category && { category }),
    ...(version && { version }),
    doc: { ...docFromFrontmatter({ name, description }), key: `market:${id}` },
  };
}
