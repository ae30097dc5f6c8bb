// Marks the skills of the market that everybody has already, in the library: nobody needs a second copy.

import { isOnDemandPath, type ListedSkill } from '../library/duplicates.ts';
import type { PackageCatalogItem } from './catalog.ts';

type Offered = Pick<PackageCatalogItem, 'description' | 'name' | 'path'> & { readonly status: string };

/**
 * Spelling that doesn't tell skills apart is removed: `Word-Count`, `word count` and `WORD_COUNT`
 * all become `wordcount`.
 */
const loosely = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_-]+/g, '');
/**
 * `.\Office\Docs\` becomes `office/docs`, so paths from the catalog and from the library can be
 * compared as plain strings.
 */
const normalPath = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^\.?\/|\/$/g, '')
    .toLowerCase();

/** The same for the same skill; nothing when there is too little to know it by. */
function dedupeKey(name: string, summary: string): string | undefined {
  // Both parts have lost their white space, so the line break between them can't occur inside
  // either, and two different pairs can't give the same key.
  const [title, text] = [loosely(name), loosely(summary)];
  return title === '' || text === '' ? undefined : `${title}\n${text}`;
}

export function markBundledSkills<Item extends Offered>(
  items: readonly Item[],
  library: readonly ListedSkill[],
): readonly (Item & { readonly bundled?: true })[] {
  // Skills at an on-demand path don't count as something that everybody has.
  const known = library.filter(({ absPath }) => !isOnDemandPath(absPath));
  const keys = new Set(known.map(({ name, summary, title }) => dedupeKey(title || name, summary)));
  const names = new Set(known.map(({ name, title }) => loosely(title || name)));
  const paths = new Set(known.map(({ category, name }) => normalPath(`${category}/${name}`)));

  const isMatch = (item: Item) => {
    const path = normalPath(item.path);
    if (paths.has(path)) return true;
    // A path inside a library skill isn't enough by itself, since a folder there may hold
    // something else; the name must agree as well.
    if (isWithin(path, paths) && names.has(loosely(item.name))) return true;
    const key = dedupeKey(item.name, item.description);
    return key !== undefined && keys.has(key);
  };
  // Items with another status are never marked and come back as they were.
  const open = items.filter(({ status }) => status === 'not-installed');
  const matches = new Set(open.filter(isMatch));
  // A second pass: when one item matched by its path, others with the same name and description at
  // other paths are marked too.
  const copies = new Set([...matches].map(({ description, name }) => dedupeKey(name, description)));
  // An item matched by its path may have no key. If undefined stayed in the set, every open item
  // without a description would be marked along with it.
  copies.delete(undefined);
  for (const item of open) if (copies.has(dedupeKey(item.name, item.description))) matches.add(item);
  return items.map((item) => (matches.has(item) ? { ...item, bundled: true } : item));
}

/** Below a skill of the library, at least "category/skill". */
function isWithin(path: string, paths: ReadonlySet<string>): boolean {
  const segments = path.split('/');
  // For `office/docs/sub` only `office/docs` is looked up. The whole path isn't tried here,
  // because isMatch has done that already.
  return segments.some((_, at) => at >= 2 && paths.has(segments.slice(0, at).join('/')));
}
