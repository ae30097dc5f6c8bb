// Reads a checklist's items, whether from a file or from a page: each is built anew, field by field. One that makes no sense
// refuses the whole list, since nobody should lose an item unseen.

import { isRecord, list, record, text } from '../../../base/loose.ts';
import {
  REQUIREMENT_KINDS,
  type RequirementItem,
  type RequirementSource,
} from '../../../bridge/requests/taskRequirements.ts';

const ITEMS_MAX = 2000;
const ITEM_TEXT_MAX = 2000;
const SOURCES_MAX = 50;
const NODES_MAX = 50;
const NODE_ID_MAX = 120;
const CONFLICTS_MAX = 20;
const PHASE_MAX = 80;
const FILE_MAX = 1024;
const SECTION_MAX = 300;
const ID_RE = /^R\d{3,6}$/;

/** The items, or why the list is refused. With `nodeIds`, only these steps can see to an item. */
export function sanitizeItems(raw: unknown, nodeIds?: ReadonlySet<string>): RequirementItem[] | string {
  if (!Array.isArray(raw)) return 'items must be an array';
  if (raw.length > ITEMS_MAX) return `too many items (${raw.length}>${ITEMS_MAX})`;
  const items: RequirementItem[] = [];
  const ids = new Set<string>();
  for (const entry of raw) {
    if (!isRecord(entry)) return 'item must be an object';
    const id = text(entry.id).trim();
    if (!ID_RE.test(id) || ids.has(id)) return `bad or duplicate item id: ${String(entry.id).slice(0, 20)}`;
    ids.add(id);
    const kind = REQUIREMENT_KINDS.find((one) => one === entry.kind);
    if (!kind) return `bad kind for ${id}`;
    const said = text(entry.text).trim().slice(0, ITEM_TEXT_MAX);
    if (said === '') return `empty text for ${id}`;
    const phase = text(entry.phase).trim().slice(0, PHASE_MAX);
    items.push({
      id,
      kind,
      text: said,
      priority: entry.priority === 'should' ? 'should' : 'must',
      source: list(entry.source)
        .slice(0, SOURCES_MAX)
        .flatMap((source) => cleanSource(source) ?? []),
      nodeIds: texts(entry.nodeIds)
        .filter((node) => node.length <= NODE_ID_MAX && (nodeIds?.has(node) ?? true))
        .slice(0, NODES_MAX),
      ...(entry.presumed === true && { presumed: true }),
      ...(phase && { phase }),
      conflictsWith: texts(entry.conflictsWith)
        .filter((other) => ID_RE.test(other) && other !== id)
        .slice(0, CONFLICTS_MAX),
    });
  }
  return items.map(({ conflictsWith = [], ...item }) => {
    const known = conflictsWith.filter((other) => ids.has(other));
    return { ...item, ...(known.length > 0 && { conflictsWith: known }) };
  });
}

const texts = (value: unknown): string[] => [
  ...new Set(list(value).filter((one): one is string => typeof one === 'string')),
];

export function cleanSource(raw: unknown): RequirementSource | undefined {
  if (!isRecord(raw)) return undefined;
  const { doc, lineFrom, lineTo, paragraph } = raw;
  const file = text(raw.file).trim().slice(0, FILE_MAX);
  const section = text(raw.section).trim().slice(0, SECTION_MAX);
  const from = positive(lineFrom);
  const to = positive(lineTo);
  const within = positive(paragraph);
  return {
    doc: doc === 'attachment' || doc === 'plan' ? doc : 'trigger',
    ...(file && { file }),
    ...(section && { section }),
    ...(from && { lineFrom: from }),
    ...(to && to >= (from ?? 0) && { lineTo: to }),
    ...(within && { paragraph: within }),
  };
}

const positive = (value: unknown): number | undefined =>
  Number.isInteger(value) && Number(value) > 0 ? Number(value) : undefined;

/** Ids of the items that no step sees to. */
export const uncoveredOf = (items: readonly RequirementItem[]): string[] =>
  items.flatMap(({ id, nodeIds }) => (nodeIds.length === 0 ? [id] : []));

/** Whether a file holds a checklist at all; its items are read apart. */
export const isRequirementChecklist = (value: unknown): boolean => {
  const { version, items } = record(value);
  return Number.isInteger(version) && Array.isArray(items);
};
