// The skills that AI employees can read: the account's library, and what people have installed one by one on this device.
// Listing reads every `SKILL.md`, so the list is kept until somebody says that it has changed.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseSkillFrontmatter } from '../../../base/documents/frontMatter.ts';
import { skillMetadataFromFrontmatter } from '../../../base/documents/skillMetadata.ts';
import { capDescription } from '../../../base/documents/skillSummary.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import type { RegistryRef, SkillContent } from '../../../bridge/requests/skills.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { competitorSkillFindingAt } from '../audit/competitors.ts';
import { type DigestCache, ReviewedSkills } from '../audit/reviewed.ts';
import { isUserNamedOnly } from '../routing/templates.ts';
import { clawHubSkillRef, hasSkillUsageInstructions, skillContentUpdatedAt } from './described.ts';
import type { ListedSkill } from './duplicates.ts';
import { type SummaryI18n, summaryI18nFromFields } from './summaryTranslations.ts';

/**
 * Optional fields are left out altogether when there is nothing to say, rather than set to
 * undefined.
 */
export interface LibrarySkill extends ListedSkill {
  readonly titleI18n?: SummaryI18n;
  readonly summaryI18n?: SummaryI18n;
  /** It is only used when people name it. */
  readonly userNamedOnly?: true;
  readonly clawhub?: RegistryRef;
  /**
   * In milliseconds since 1970. The file's own time stands in for a header without a date.
   */
  readonly updatedAt?: number;
  readonly hasInstructions: boolean;
}

/**
 * Where a skill folder was found, before anything in it has been read.
 */
interface Place {
  readonly name: string;
  readonly category: string;
  readonly absPath: string;
}

/**
 * Bounds the listing of category folders, and after it the reading of skill files.
 */
const READ_AT_ONCE = 32;
const LIBRARY = 'skill-library';
const ON_DEMAND = 'on-demand';
const SKILL_FILE = 'SKILL.md';

type Scope = Pick<AccountScope, 'accountPath' | 'devicePath'>;

export const libraryFolder = (scope: Pick<Scope, 'accountPath'>): string => scope.accountPath(LIBRARY);
export const onDemandFolder = (scope: Pick<Scope, 'devicePath'>): string => scope.devicePath(LIBRARY, ON_DEMAND);
/** What people have written themselves lies apart: the library is built anew again and again. */
export const ownSkillsFolder = (scope: Pick<Scope, 'accountPath'>): string => scope.accountPath('user-skills');

/**
 * Listing and reading go separate ways: the list is cached as a whole, while a skill's content is
 * read from disk and checked on every request.
 */
export class SkillLibrary {
  readonly #scope: Scope;
  readonly #reviewed: ReviewedSkills;
  /**
   * Lives as long as the library object and is handed to each check of reviewed skills, so that
   * they share it.
   */
  readonly #digests: DigestCache = new Map();
  /**
   * Holds the promise, not the result, so callers who come during a scan share it. The library's
   * path tells whether the list still belongs to the current account folder.
   */
  #listed: { readonly library: string; readonly skills: Promise<readonly LibrarySkill[]> } | undefined;

  constructor(scope: Scope, reviewed = new ReviewedSkills()) {
    this.#scope = scope;
    this.#reviewed = reviewed;
  }

  listInstalledSkills(): Promise<readonly LibrarySkill[]> {
    const library = libraryFolder(this.#scope);
    if (this.#listed?.library === library) return this.#listed.skills;
    const skills = scan(library, onDemandFolder(this.#scope));
    this.#listed = { library, skills };
    // A failed scan must not stay cached, or every later call would get the same rejection. The
    // caller still sees the failure, since the original promise is returned.
    skills.catch(() => this.invalidateListCache());
    return skills;
  }

  /** After skills have come or gone. */
  invalidateListCache(): void {
    // Whoever already holds the promise still gets the old list; only the next call scans again.
    this.#listed = undefined;
  }

  /** By "category/name", or by its name with the category apart. Nothing for a skill that is barred. */
  async readSkillContent(
    nameOrPath: string,
    { category: given }: { readonly category?: string } = {},
  ): Promise<SkillContent | undefined> {
    // A path with a slash overrides the category given apart. A bare name without one gets an
    // empty category, which is refused below.
    const parts = nameOrPath.includes('/') ? nameOrPath.split('/') : [given ?? '', nameOrPath];
    const [category = '', name = ''] = parts;
    // Both parts go into file paths, so this check has to come before any `join`.
    if (parts.length !== 2 || !isPlainName(category) || !isPlainName(name)) return undefined;
    const path = `${category}/${name}`;
    // The library comes first. On-demand skills lie directly under their folder, so there the
    // category plays no part: "single" is found with any plain category, and that category is
    // handed back as given.
    for (const folder of [join(libraryFolder(this.#scope), path), join(onDemandFolder(this.#scope), name)]) {
      const content = await readFile(join(folder, SKILL_FILE), 'utf8').catch(() => undefined);
      if (content === undefined) continue;
      // The second check runs only if the first finds nothing.
      const isBarred =
        (await this.#reviewed.reviewedSkillFinding(path, folder, { cache: this.#digests })) ??
        (await competitorSkillFindingAt(path, folder, content));
      // A barred skill ends the search; one of the same name in the on-demand folder is not tried
      // instead.
      return isBarred ? undefined : { name, category, content };
    }
    return undefined;
  }
}

/**
 * Refuses an empty name, a leading dot, separators of both kinds, ".." anywhere and a NUL, so a
 * name stays one step below its folder. That also keeps ".routing" out of reach.
 */
const isPlainName = (name: string) => /^[^./\\][^/\\]*$/.test(name) && !name.includes('..') && !name.includes('\0');

async function scan(library: string, onDemand: string): Promise<readonly LibrarySkill[]> {
  // Until somebody signs in, the one lies within the other.
  const categories = (await foldersIn(library)).filter((name) => name !== ON_DEMAND);
  // Every folder two levels down is a candidate; whether it holds a skill shows only when its file
  // is read.
  const inLibrary = await mapLimit(categories, READ_AT_ONCE, async (category) =>
    (await foldersIn(join(library, category))).map((name) => ({
      name,
      category,
      absPath: join(library, category, name),
    })),
  );
  const single = (await foldersIn(onDemand)).map((name) => ({
    name,
    category: ON_DEMAND,
    absPath: join(onDemand, name),
  }));
  const skills = await mapLimit([...inLibrary.flat(), ...single], READ_AT_ONCE, readSkill);
  return skills.filter((skill) => skill !== undefined);
}

/**
 * A folder that doesn't exist counts as empty, so a new account gets an empty list and no error.
 * Symbolic links are not directories here and are passed over, as are names with a leading dot,
 * such as ".routing".
 */
async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name);
}

async function readSkill(place: Place): Promise<LibrarySkill | undefined> {
  const file = join(place.absPath, SKILL_FILE);
  const text = await readFile(file, 'utf8').catch(() => undefined);
  const changedAt = (await stat(file).catch(() => undefined))?.mtimeMs;
  // A folder without a readable `SKILL.md` is no skill. It is dropped from the list without
  // failing the others.
  if (text === undefined || changedAt === undefined) return undefined;
  const header = parseSkillFrontmatter(text);
  const { name, description } = skillMetadataFromFrontmatter(header, place.name);
  const fields = Object.fromEntries(header.fields);
  // The same fields are searched twice: once for translated titles, once with the default for
  // translated summaries.
  const [titleI18n, summaryI18n] = [summaryI18nFromFields(fields, 'title'), summaryI18nFromFields(fields)];
  const clawhub = clawHubSkillRef(fields);
  const updatedAt = skillContentUpdatedAt(header.block, changedAt);
  return {
    ...place,
    title: header.fields.get('title') || name,
    summary: capDescription(description),
    ...(titleI18n && { titleI18n }),
    ...(summaryI18n && { summaryI18n }),
    ...(isUserNamedOnly(header) && { userNamedOnly: true }),
    ...(clawhub && { clawhub }),
    ...(updatedAt !== undefined && { updatedAt }),
    hasInstructions: hasSkillUsageInstructions(header.body),
  };
}
