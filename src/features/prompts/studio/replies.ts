// Reads what the panel answered. Models keep to the form they were asked for more or less: each field has several names,
// lists may come as texts, and a reply without any JSON is advice all the same.

import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import type { Opinion, SectionKey, Sections, StudioRole, Suggestion } from '../../../bridge/requests/promptStudio.ts';
import { SECTION_KEYS } from '../../../bridge/vocabulary/promptSections.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import { withoutThoughts } from '../../../core/models/replyJson/thoughts.ts';
import { normalizeSections, toSectionKey } from './draft.ts';

/**
 * Holds only for a reply without JSON, where the whole text becomes one suggestion; texts inside
 * JSON fields are not shortened by it.
 */
const MAX_ADVICE = 1200;
const MAX_SUGGESTIONS = 12;
const MAX_ROLE_QUESTIONS = 5;
const MAX_CHANGES = 10;
export const MAX_QUESTIONS = 3;

type Said = Pick<Opinion, 'suggestions' | 'revised' | 'questions'>;

/** The first field that is there. */
const firstOf = (fields: Loose, ...names: readonly string[]): unknown =>
  names.map((name) => fields[name]).find((value) => value !== undefined && value !== null);

/**
 * An array gives one entry per item, taken from the item itself or from its text or question
 * field. Anything else is read as text and split at line breaks, and only there are leading
 * bullets and numbers removed: "- a\n2. b" gives a and b.
 */
export function toStringList(value: unknown): readonly string[] {
  const lines = Array.isArray(value)
    ? value.map((one) => text(one) || text(record(one).text) || text(record(one).question))
    : text(value)
        .split(/[\r\n]+/)
        .map((line) => line.replace(/^[-*•\d.\s]+/, ''));
  // Items that yielded no text fall out here, so callers never meet a blank entry.
  return lines.map((line) => line.trim()).filter(Boolean);
}

export function parseRoleOutput(reply: string): Said {
  const fields = objectInReply(reply);
  // The whole reply, freed of the model's thoughts, becomes a single general suggestion. A blank
  // one gives no suggestion, and the role still counts as having spoken.
  if (!fields) {
    const advice = headOf(withoutThoughts(reply).trim(), MAX_ADVICE);
    return { suggestions: advice ? [{ section: 'general', text: advice }] : [], revised: {}, questions: [] };
  }
  // The limits cut after blank entries have been dropped, so those don't use up places.
  return {
    suggestions: suggestionsIn(firstOf(fields, 'suggestions', 'advice', '建议')).slice(0, MAX_SUGGESTIONS),
    revised: sectionsIn(record(firstOf(fields, 'revised', 'sections', 'revisions', '修改后'))),
    questions: toStringList(firstOf(fields, 'questions', '问题', 'ask')).slice(0, MAX_ROLE_QUESTIONS),
  };
}

function suggestionsIn(value: unknown): readonly Suggestion[] {
  if (!Array.isArray(value)) return toStringList(value).map((advice) => ({ section: 'general', text: advice }));
  return list(value)
    .map((one): Suggestion => {
      // An item may be a plain text or an object. `target` is looked at only when `section` is
      // null or undefined.
      const { text: advice, suggestion, content, section, target } = record(one);
      const said = text(one) || text(advice) || text(suggestion) || text(content);
      return { section: toSectionKey(section ?? target), text: said.trim() };
    })
    .filter((one) => one.text !== '');
}

/** Only what is written there. */
function sectionsIn(fields: Loose): Partial<Sections> {
  // Blank texts are dropped, so a role can't empty a section, whereas the host can. Names that map
  // to general are dropped too, and of two names for the same section the later one wins.
  const written = Object.entries(fields).flatMap(([name, value]) => {
    const said = Array.isArray(value) ? toStringList(value).join('\n') : text(value).trim();
    const key = toSectionKey(name);
    return said && key !== 'general' ? [[key, said]] : [];
  });
  return Object.fromEntries(written);
}

export interface HostOutput {
  readonly sections: Sections;
  readonly summary: string;
  readonly changes: readonly string[];
  readonly questions: readonly string[];
}

/** Nothing when the reply holds no sections. */
export function parseHostOutput(reply: string, base: Sections): HostOutput | undefined {
  const fields = objectInReply(reply);
  const given = fields && firstOf(fields, 'sections', 'revised', 'prompt');
  // This undefined is what sends the runner to mergeOpinionsFallback. Only the first of the three
  // names that is present counts: a text under `sections` is not made up for by an object under
  // `prompt`.
  if (!fields || !isRecord(given)) return undefined;
  // The values stay raw for normalizeSections, which takes them together with the base: an empty
  // text clears a section, while a number leaves the base text standing.
  const byKey = Object.entries(given).map(([name, value]) => [toSectionKey(name), value] as const);
  return {
    sections: normalizeSections(Object.fromEntries(byKey.filter(([key]) => key !== 'general')), base),
    summary: text(firstOf(fields, 'summary', '总结')).trim(),
    changes: toStringList(firstOf(fields, 'changes', '改动', 'diff')).slice(0, MAX_CHANGES),
    questions: toStringList(firstOf(fields, 'questions', '问题')).slice(0, MAX_QUESTIONS),
  };
}

/** Who is heard first where several have rewritten a section. */
const MERGE_PRIORITY: Readonly<Partial<Record<StudioRole['kind'], number>>> = {
  engineer: 1,
  expert: 2,
  analyst: 3,
  qa: 4,
};

export interface Merged {
  readonly sections: Sections;
  /** What was taken from whom. */
  readonly taken: readonly { readonly section: SectionKey; readonly role: string }[];
}

/** In place of the host: each section as the best placed role has rewritten it. */
export function mergeOpinionsFallback(opinions: readonly Opinion[], base: Sections): Merged {
  // Kinds missing from the table get 9 and so come after the four that are listed.
  const priority = ({ role }: Opinion) => MERGE_PRIORITY[role.kind] ?? 9;
  // The sort is stable, so several experts, who share priority 2, keep their order in the panel.
  const heard = opinions
    .filter(({ status }) => status === 'done')
    .toSorted((one, other) => priority(one) - priority(other));
  // Each section is decided on its own. The first role in line with a rewriting that isn't blank
  // settles it; if that text equals the base, the section counts as unchanged and nobody further
  // down is looked at.
  const taken = SECTION_KEYS.flatMap((section) => {
    const best = heard.find(({ revised }) => revised[section]?.trim());
    const rewritten = best?.revised[section]?.trim() ?? '';
    return best && rewritten !== base[section].trim() ? [{ section, role: best.role.name, rewritten }] : [];
  });
  const changed = Object.fromEntries(taken.map(({ section, rewritten }) => [section, rewritten]));
  return { sections: { ...base, ...changed }, taken };
}

/** Each once, and none of those that were asked before. */
export function collectQuestions(
  speakers: readonly { readonly questions: readonly string[] }[],
  max: number = MAX_QUESTIONS,
  asked: readonly string[] = [],
): readonly string[] {
  // Two questions are the same when they differ only in white space, case or these marks: "A?" and
  // "a ？" both become "a".
  const keyOf = (question: string) => question.replace(/[\s？?。.!！]/g, '').toLowerCase();
  // The empty key counts as seen from the start, so a question made of nothing but marks is
  // dropped.
  const seen = new Set(['', ...asked.map(keyOf)]);
  const fresh = speakers
    .flatMap(({ questions }) => questions)
    .filter((question) => {
      const key = keyOf(question);
      const isNew = !seen.has(key);
      // Added while filtering, so that a repetition later in the same pass is caught as well.
      seen.add(key);
      return isNew;
    });
  return fresh.slice(0, max);
}
