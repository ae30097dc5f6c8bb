// The draft of a prompt: five sections, and its numbered versions, of which none is ever changed or removed.

import { type Loose, list, text } from '../../../base/loose.ts';
import { i18nKey, localeForms, t } from '../../../base/texts/translate.ts';
import type {
  DraftVersion,
  PromptStudioSession,
  SectionKey,
  Sections,
  Suggestion,
} from '../../../bridge/requests/promptStudio.ts';
import { SECTION_KEYS, SECTION_NAMES } from '../../../bridge/vocabulary/promptSections.ts';

/** What models write for a section besides its key and its label. */
const aliases: Readonly<Record<SectionKey, readonly string[]>> = {
  goal: ['objective', 'goals', 'task', '任务', '任务目标'],
  background: ['context', '上下文', '背景信息'],
  constraints: ['constraint', 'requirements', 'limits', '限制', '约束条件', '要求'],
  deliverables: ['deliverable', 'output', 'outputs', '产出', '输出'],
  acceptance: ['acceptancecriteria', 'criteria', 'quality', '验收', '标准'],
};

/**
 * A new object on each call, so no two drafts share one.
 */
export const emptySections = (): Sections => ({
  goal: '',
  background: '',
  constraints: '',
  deliverables: '',
  acceptance: '',
});

/**
 * Looks at own properties only: a word such as "toString" would otherwise pass as a section.
 */
const isSectionKey = (key: string): key is SectionKey => Object.hasOwn(SECTION_NAMES, key);

/**
 * A key that isn't a section, such as "general", is shown as it is.
 */
export const sectionLabel = (key: string): string => (isSectionKey(key) ? t(SECTION_NAMES[key]) : key);

/** The section that a model means; "general" for whatever isn't one. */
export function toSectionKey(key: unknown): Suggestion['section'] {
  // Case, blanks, underscores and hyphens don't count: "Acceptance_Criteria" becomes
  // "acceptancecriteria", which is among the aliases.
  const plain = (name: string) => name.toLowerCase().replace(/[\s_-]/g, '');
  const wanted = plain(text(key));
  const isMeant = (section: SectionKey) =>
    [section, ...aliases[section], ...localeForms(SECTION_NAMES[section])].some((name) => plain(name) === wanted);
  // The first match in the order of SECTION_KEYS wins, so an alias shouldn't stand under two
  // sections.
  return SECTION_KEYS.find(isMeant) ?? 'general';
}

export const seedSections = (goal: string): Sections => ({ ...emptySections(), goal: goal.trim() });

/**
 * Blanks around a section are no difference, so adding a line break at the end makes no new
 * version.
 */
export const sectionsEqual = (one: Sections, other: Sections): boolean =>
  SECTION_KEYS.every((key) => one[key].trim() === other[key].trim());

/** The base with what is given for each section laid over it. */
export function normalizeSections(given: Loose, base: Sections): Sections {
  // An empty string or an empty list clears the section; a missing value, or one of another type,
  // keeps the base. A list becomes lines without the blank ones: ["a", " ", "b"] gives "a" and "b"
  // on two lines.
  const textOf = (key: SectionKey) => {
    const value = given[key];
    if (Array.isArray(value)) {
      return list(value)
        .map((line) => text(line).trim())
        .filter(Boolean)
        .join('\n');
    }
    return typeof value === 'string' ? value.trim() : base[key];
  };
  return Object.fromEntries(SECTION_KEYS.map((key) => [key, textOf(key)])) as unknown as Sections;
}

export const NOTE_SEED = i18nKey('用户原话');
export const NOTE_MANUAL = i18nKey('手动修改');
export const NOTE_REVERT = i18nKey('恢复到第 {p0} 版');
export const NOTE_ROUND_MERGE = i18nKey('第 {p0} 轮合并各方意见');

export type NewVersion = Pick<DraftVersion, 'sections' | 'by' | 'note' | 'round' | 'basedOn'>;

/**
 * Only builds the version; withVersion adds it to the session. The sections are copied, so that a
 * later change to the object passed in can't reach a version.
 */
export function nextVersion(
  versions: readonly DraftVersion[],
  { sections, by, note, round, basedOn }: NewVersion,
  at: number,
): DraftVersion {
  // One more than the highest number, not the count. The 0 makes the first version 1 when there
  // are none.
  const index = Math.max(0, ...versions.map((version) => version.index)) + 1;
  // The number is part of the id, so two versions made in the same millisecond still differ.
  return {
    id: `v${index}-${at.toString(36)}`,
    index,
    sections: { ...sections },
    by,
    note,
    at,
    ...(round !== undefined && { round }),
    ...(basedOn && { basedOn }),
  };
}

type Versioned = Pick<PromptStudioSession, 'versions' | 'currentVersionId'>;

/** When a session was changed. It grows with each change, whatever the clock does: pages know by it which state is newer. */
export const momentAfter = ({ updatedAt }: Pick<PromptStudioSession, 'updatedAt'>, now: number): number =>
  Math.max(now, updatedAt + 1);

/**
 * Falls back to the last version when the current id isn't found, and to empty sections when there
 * are no versions.
 */
export const currentSections = ({ versions, currentVersionId }: Versioned): Sections =>
  (versions.find(({ id }) => id === currentVersionId) ?? versions.at(-1))?.sections ?? emptySections();

/** The new version is the current one. */
export function withVersion(session: PromptStudioSession, added: NewVersion, at: number): PromptStudioSession {
  const version = nextVersion(session.versions, added, at);
  const versions = [...session.versions, version];
  // The version keeps the time it was given, while `updatedAt` may run ahead of it: with 1000
  // stored and a clock at 900, the version says 900 and the session 1001.
  return { ...session, versions, currentVersionId: version.id, updatedAt: momentAfter(session, at) };
}

/** The same session when nothing is different. */
export function applyUserEdit(
  session: PromptStudioSession,
  sections: Sections,
  note: string,
  at: number,
): PromptStudioSession {
  // Compared with the current version, which after a change of `currentVersionId` need not be the
  // last.
  const before = currentSections(session);
  if (sectionsEqual(before, sections)) return session;
  const summary = summarizeSectionChanges(before, sections).join('; ');
  // The user's own note comes first, then the summary of what changed.
  return withVersion(session, { sections, by: 'user', note: note.trim() || summary || t(NOTE_MANUAL) }, at);
}

/**
 * One phrase for each section that differs, in the order of SECTION_KEYS. A section of blanks
 * counts as empty, so filling it is told as added, not as changed.
 */
export function summarizeSectionChanges(before: Sections, after: Sections): readonly string[] {
  return SECTION_KEYS.flatMap((key) => {
    const [was, is] = [before[key].trim(), after[key].trim()];
    const p0 = sectionLabel(key);
    if (was === is) return [];
    if (was === '') return [t('补充了「{p0}」', { p0 })];
    return [is === '' ? t('清空了「{p0}」', { p0 }) : t('修改了「{p0}」', { p0 })];
  });
}

/** Nothing when there is no such version. */
export function revertTo(session: PromptStudioSession, versionId: string, at: number): PromptStudioSession | undefined {
  const version = session.versions.find(({ id }) => id === versionId);
  if (!version) return undefined;
  const note = t(NOTE_REVERT, { p0: version.index });
  // Going back moves forward: from version 5 back to 2 makes version 6 with the sections of 2, and
  // `basedOn` holds the id of 2. Going back to the current version adds one too.
  return withVersion(session, { sections: version.sections, by: 'revert', note, basedOn: version.id }, at);
}
