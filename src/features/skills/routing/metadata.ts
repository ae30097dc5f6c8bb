// What skills are found by. A library's source tells it in `.routing/meta.jsonl`, a line for each skill; of others only the
// header of their `SKILL.md` is known. Lines that say nothing of use are left out.

import { isRecord, jsonIn, list, text } from '../../../base/loose.ts';
import { normalizeMetaPath } from './metaPath.ts';

/** The suggested figures are for whoever writes such lines. */
export const ROUTING_META_LIMITS = {
  nameChars: 200,
  pathChars: 512,
  titleChars: 80,
  summaryChars: 300,
  suggestedSummaryChars: 80,
  triggers: 20,
  suggestedTriggers: [5, 10],
  notFor: 10,
  suggestedNotFor: [3, 5],
  tags: 20,
  ioItems: 8,
  itemChars: 160,
  categoryDepth: 2,
  categoryChars: 40,
} as const;

const consequences = ['read', 'local_write', 'external', 'destructive'] as const;

export interface RoutingMetaRow {
  readonly name: string;
  /** "category/skill" in the library. */
  readonly path?: string;
  readonly contentHash: string;
  readonly title_zh: string;
  readonly title_en: string;
  readonly summary: string;
  /** Requests that call for the skill. */
  readonly triggers: readonly string[];
  /** Requests for which it must not be chosen. */
  readonly not_for: readonly string[];
  readonly category_path: readonly string[];
  readonly tags: readonly string[];
  readonly inputs: readonly string[];
  readonly outputs: readonly string[];
  readonly consequence?: (typeof consequences)[number];
  readonly description?: string;
}

/** A skill as the search sees it. */
export interface RoutingDoc {
  /** Unique in an index. */
  readonly key: string;
  readonly name: string;
  /** Of its folder in the library. */
  readonly path?: string;
  readonly title: string;
  readonly summary: string;
  readonly description: string;
  readonly triggers: readonly string[];
  readonly notFor: readonly string[];
  readonly tags: readonly string[];
  readonly categoryPath: readonly string[];
  /** Its source describes it. */
  readonly hasMeta: boolean;
}

/** One after the other, since there may be thousands. Of two lines for the same skill the first counts. */
export function* parseMetaJsonl(content: string): Generator<RoutingMetaRow> {
  const seen = new Set<string>();
  for (const line of content.replace(/^\ufeff/, '').split('\n')) {
    const row = normalizeMetaRow(jsonIn(line));
    if (!row || seen.has(metaKey(row))) continue;
    seen.add(metaKey(row));
    yield row;
  }
}

const metaKey = ({ path, name }: RoutingMetaRow): string => path ?? name;

export function normalizeMetaRow(value: unknown): RoutingMetaRow | undefined {
  if (!isRecord(value)) return undefined;
  const limits = ROUTING_META_LIMITS;
  const name = cleanText(value.name, limits.nameChars);
  if (name === '') return undefined;
  const path = normalizeMetaPath(value.path);
  const contentHash = cleanText(value.contentHash, limits.nameChars);
  const description = cleanText(value.description, limits.summaryChars);
  const consequence = consequences.find((known) => known === value.consequence);
  const row: RoutingMetaRow = {
    name,
    ...(path !== undefined && { path }),
    contentHash: /^[!-~]+$/.test(contentHash) ? contentHash : '',
    title_zh: cleanText(value.title_zh, limits.titleChars),
    title_en: cleanText(value.title_en, limits.titleChars),
    summary: cleanText(value.summary, limits.summaryChars),
    triggers: cleanList(value.triggers, limits.triggers),
    not_for: cleanList(value.not_for, limits.notFor),
    category_path: cleanList(value.category_path, limits.categoryDepth, limits.categoryChars),
    tags: cleanList(value.tags, limits.tags),
    inputs: cleanList(value.inputs, limits.ioItems),
    outputs: cleanList(value.outputs, limits.ioItems),
    ...(consequence && { consequence }),
    ...(description && { description }),
  };
  const texts = [row.title_zh, row.title_en, row.summary, ...row.triggers, ...row.not_for];
  return [...texts, ...row.category_path, ...row.tags].some(Boolean) ? row : undefined;
}

const cleanText = (value: unknown, longest: number): string =>
  text(value)
    .replace(/[\s\p{Cc}\u2028\u2029]+/gu, ' ')
    .trim()
    .slice(0, longest);

/** One text is a list of one. Of items that only differ in case the first stays. */
function cleanList(value: unknown, most: number, longest: number = ROUTING_META_LIMITS.itemChars): readonly string[] {
  const items = new Map<string, string>();
  for (const given of typeof value === 'string' ? [value] : list(value)) {
    const item = cleanText(given, longest);
    if (item !== '' && !items.has(item.toLowerCase())) items.set(item.toLowerCase(), item);
    if (items.size === most) break;
  }
  return [...items.values()];
}

export function docFromMeta(row: RoutingMetaRow): RoutingDoc {
  const { name, path, summary, description = '', triggers, tags } = row;
  return {
    key: metaKey(row),
    name,
    ...(path !== undefined && { path }),
    title: [row.title_zh, row.title_en].filter(Boolean).join(' / ') || name,
    summary,
    description,
    triggers,
    notFor: row.not_for,
    tags,
    categoryPath: row.category_path,
    hasMeta: true,
  };
}

export interface SkillHeader {
  readonly name: string;
  readonly path?: string;
  readonly description: string;
  readonly tags?: readonly string[];
}

export const docFromFrontmatter = ({ name, path, description, tags = [] }: SkillHeader): RoutingDoc => ({
  key: path ?? name,
  name,
  ...(path !== undefined && { path }),
  title: name.replace(/[-_]+/g, ' '),
  summary: description,
  description: '',
  triggers: [],
  notFor: [],
  tags,
  categoryPath: path === undefined ? [] : path.split('/').slice(0, 1),
  hasMeta: false,
});
