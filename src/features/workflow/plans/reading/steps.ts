// The steps of a task, from a table, from a list, or from a section that each of them has.

import { numeralValue } from '../../../../base/texts/numerals.ts';
import { t } from '../../../../base/texts/translate.ts';
import { clausesIn } from './clauses.ts';
import type { PlanHeading, PlanLine } from './document.ts';
import { type PlanExecutor, parseExecutor } from './executor.ts';
import { fieldIn, fieldKind, keysFor, type PlanField } from './fields.ts';
import { clean, plain, safe, sectionNumberOf, splitItems, withoutSectionNumber } from './markup.ts';
import { isTableLine, type PlanTable, tablesIn } from './tables.ts';

/**
 * makeNode works out the executor, tools, inputs, deliverable and acceptance from `fields`, which
 * still hold the text they came from.
 */
export interface PlanNode {
  /** As written: "1", "2.1". */
  readonly num: string;
  /**
   * For a step from a list this is cut short; the full line is then its first field.
   */
  readonly name: string;
  readonly fields: readonly PlanField[];
  readonly notes: readonly string[];
  readonly executor: PlanExecutor;
  readonly tools: readonly string[];
  /** What the customer must provide. */
  readonly customerInputs: readonly string[];
  readonly deliverable: string;
  readonly acceptance: string;
  /** Numbers of the steps that it names; absent when it says nothing of it. */
  readonly dependsOn?: readonly string[];
}

/** `executorHint` counts where no field says who does it. */
export function makeNode(
  num: string,
  name: string,
  fields: readonly PlanField[],
  notes: readonly string[] = [],
  executorHint = '',
): PlanNode {
  // The first field of a kind wins, so the order in which callers put the fields together decides.
  const said = (kind: string) => fields.find(({ key }) => fieldKind(key) === kind)?.value;
  // A field that names no number gives an empty list, which is not the same as no field at all:
  // "1.1, 2" gives ["1.1", "2"], "none" gives [].
  const depends = said('depends');
  return {
    ...{ num, name, fields, notes },
    executor: parseExecutor(said('executor') ?? executorHint),
    tools: splitItems(said('tools') ?? ''),
    customerInputs: splitItems(said('inputs') ?? ''),
    deliverable: plain(said('deliverable')),
    acceptance: plain(said('acceptance')),
    ...(depends !== undefined && { dependsOn: depends.match(/\d+(?:\.\d+)*/g) ?? [] }),
  };
}

/**
 * What nodeBody sorts out of a section: pairs of key and value, quoted lines, and the remaining
 * text.
 */
export interface NodeBody {
  readonly fields: readonly PlanField[];
  readonly notes: readonly string[];
  readonly prose: readonly string[];
}

/** What stands below a step's heading. */
export function nodeBody(lines: readonly PlanLine[], from: number, to: number): NodeBody {
  // A table below a step is read as pairs: the first cell is the key, and the others are joined as
  // its value.
  const fields = tablesIn(lines, from, to).flatMap(({ rows }) =>
    rows.flatMap(([first, ...others]): PlanField[] => {
      const key = plain(first);
      // Skips rows without a key or a value, and header rows that hold just words such as "字段" or
      // "key".
      if (others.length === 0 || /^(?:项|字段|key|item)?$/i.test(key)) return [];
      return [{ key, value: safe(others.join(' | ').trim()) }];
    }),
  );
  const notes: string[] = [];
  const prose: string[] = [];
  for (const line of lines.slice(from, to)) {
    const { text, fence } = line;
    const isMark = /^\s*(?:```|~~~)/.test(text) || /^\s*-{3,}\s*$/.test(text);
    // Table lines were read above and would otherwise come back as prose.
    if (isMark || isTableLine(line) || text.trim() === '') continue;
    // Inside a fence neither quote marks nor colons mean anything, so such lines go to the prose.
    const quoted = fence ? undefined : /^\s*>\s?(.*)$/.exec(text)?.[1];
    const field = fence ? undefined : fieldIn(text);
    if (quoted?.trim()) notes.push(clean(quoted));
    else if (field) fields.push(field);
    else if (quoted === undefined) prose.push(safe(text.trim()));
  }
  return { fields, notes, prose };
}

/** The texts that no field has, as one. */
const remark = (texts: readonly string[]): PlanField[] =>
  texts.length > 0 ? [{ key: keysFor(texts.join('')).remark, value: texts.join('\n') }] : [];

const NAME_COLUMN =
  /^(?:步骤|节点|事项|工作|工作项|工作内容|任务|任务项|活动|内容)(?:名称?)?$|^(?:steps?|tasks?|activity|action|item|name|what)(?: name)?$/i;
const NUMBER_COLUMN = /^(?:序号|编号|步骤号|节点号|#|no\.?|nr\.?|id|number|步骤编号)$/i;
/**
 * Besides a name column, a table needs one of these kinds to count as steps; otherwise any table
 * of items would pass.
 */
const SAYS_MUCH: ReadonlySet<unknown> = new Set(['executor', 'goal', 'deliverable']);

/** Says what stands below it, and nothing of a step. */
export const isStepColumn = (cell: string): boolean => NAME_COLUMN.test(cell) || NUMBER_COLUMN.test(cell);

/** From the first table that lists steps. */
export function tableNodes(lines: readonly PlanLine[], fewest = 2): readonly PlanNode[] | undefined {
  // Tables are not merged: the first with at least `fewest` steps gives them all.
  return tablesIn(lines)
    .map(rowNodes)
    .find((nodes) => nodes.length >= fewest);
}

function rowNodes({ header, rows }: PlanTable): PlanNode[] {
  const nameAt = header.findIndex((cell) => NAME_COLUMN.test(cell));
  if (nameAt < 0 || !header.some((cell) => SAYS_MUCH.has(fieldKind(cell)))) return [];
  // May be -1; row[-1] is then undefined, and the steps are numbered by place.
  const numberAt = header.findIndex((cell, at) => at !== nameAt && NUMBER_COLUMN.test(cell));
  // Rows without a name go before the numbering, so they leave no gap.
  return rows
    .filter((row) => plain(row[nameAt]) !== '')
    .map((row, place) => {
      // Each remaining filled cell becomes a field under its column's header, including columns of
      // no known kind.
      const fields = header.flatMap((key, at): PlanField[] => {
        const value = safe((row[at] ?? '').trim());
        return at === nameAt || at === numberAt || value === '' ? [] : [{ key, value }];
      });
      return makeNode(plain(row[numberAt]) || String(place + 1), clean(row[nameAt]), fields);
    });
}

/** Who does it: "【AI】", "[AI + review]". */
const TAG = /【([^【】]*)】|\[((?:AI|human|person|review)\b[^\]]*)\]/gi;
/**
 * Joins all tags, so "【AI】【人工确认】" is judged as a whole, and puts the English form into the same
 * brackets.
 */
const tagIn = (text: string): string | undefined => {
  const tags = [...text.matchAll(TAG)].map(([, chinese, english]) => `【${chinese ?? english}】`);
  return tags.length > 0 ? tags.join('') : undefined;
};

/**
 * One alternative for each way of numbering, each with its own group; the text of the step is the
 * last group. A plain number needs a mark behind it, while a dotted one such as 2.1 does not.
 */
const STEP =
  /^\s{0,3}(?:[-*]\s+)?(?:\*\*)?(?:(\d{1,2}(?:\.\d{1,2})+)[.、)）]?|(\d{1,2})\s*[.、)）．]|[（(](\d{1,2}|[一二三四五六七八九十]{1,3})[)）]|([①-⑳])|([一二三四五六七八九十]{1,3})、|(?:第\s*([一二三四五六七八九十\d]{1,3})\s*步|步骤\s*([一二三四五六七八九十\d]{1,3})|step\s*(\d{1,2}))\s*[:：.、—–-]?)\s*(\S.*)$/i;
/**
 * Allows no blanks in front, so an indented bullet falls to the step above it.
 */
const BULLET = /^(?:[-*•]|☐)\s+(\S.*)$/;
const MOST_NAME_CHARS = 40;
/**
 * Tested before PERSON, which also matches "人工审核".
 */
const REVIEW = /^(?:人工|由人)?(?:审核|审批|把关)/;
const PERSON = /^(?:人工|由人|人来)/;

interface ListItem {
  readonly num: string;
  readonly text: string;
  readonly body: string[];
}

/** "二" is 2, "③" is 3, "1.2" stays. */
function toNum(numeral: string): string {
  if (/^[①-⑳]$/.test(numeral)) return String(numeral.charCodeAt(0) - '①'.charCodeAt(0) + 1);
  return String(numeralValue(numeral) ?? numeral);
}

/**
 * Cuts lines into items, with `begins` deciding what starts one. Lines before the first item, and
 * later ones without indent that start none, are passed over.
 */
function itemsOf(lines: readonly PlanLine[], begins: (text: string) => Omit<ListItem, 'body'> | undefined): ListItem[] {
  const items: ListItem[] = [];
  // Infinity lets the first item stand at any depth; its own indent then sets the limit. With the
  // first at 0, a "1." three blanks in goes to the body.
  let indent = Number.POSITIVE_INFINITY;
  for (const { text, fence, heading } of lines) {
    if (fence || heading) continue;
    // What stands further in belongs to the step above it.
    const own = text.length - text.trimStart().length;
    const item = own <= indent + 1 ? begins(text) : undefined;
    if (item && items.length === 0) indent = own;
    if (item) items.push({ ...item, body: [] });
    else if (/^\s+\S/.test(text)) items.at(-1)?.body.push(text.trim());
  }
  return items;
}

/** Steps numbered in order from 1, or with numbers such as 2.1. */
export function listNodes(lines: readonly PlanLine[]): readonly PlanNode[] | undefined {
  const items = itemsOf(lines, (line) => {
    // Numbers such as 2.1 say their place themselves.
    const [, ...found] = STEP.exec(/^\s+\d{1,2}\.\d/.test(line) ? line.trimStart() : line) ?? [];
    // Takes the text off the end, which leaves only the numeral groups, of which one is filled.
    const text = found.pop();
    const numeral = found.find((part) => part !== undefined);
    return text === undefined || numeral === undefined ? undefined : { num: toNum(numeral), text: text.trim() };
  });
  const dotted = items.filter(({ num }) => num.includes('.'));
  const isInOrder = items.every(({ num }, at) => num === String(at + 1));
  // With two or more dotted numbers, plain ones are dropped. Otherwise the list must count 1, 2, 3
  // without a gap; 1, 2, 1 gives no steps.
  const steps = dotted.length > 1 ? dotted : isInOrder ? items : [];
  return steps.length > 1 ? steps.map(itemNode) : undefined;
}

/** Only where it is known that the lines are a task: anything may stand in such a list. */
export function bulletNodes(lines: readonly PlanLine[]): readonly PlanNode[] {
  const items = itemsOf(lines, (line) => {
    // A bullet such as "负责人：文案" is a field, not a step.
    const text = fieldIn(line) ? undefined : BULLET.exec(line)?.[1];
    return text === undefined ? undefined : { num: '', text: plain(text) };
  });
  return items.map((item, at) => itemNode({ ...item, num: String(at + 1) }));
}

/**
 * Shared by numbered and bulleted lists. The text up to the first comma or full stop becomes the
 * name.
 */
function itemNode({ num, text, body }: ListItem): PlanNode {
  const tag = tagIn(text);
  const bare = clean(text.replace(TAG, ''));
  const { name: said, fields: inline } = clausesIn(bare);
  const [short = ''] = said.split(/[，,。；;]/, 1);
  // A comma within brackets leaves one open.
  const name = (short.replace(/\s*[（(][^）)]*$/, '').trim() || bare).slice(0, MOST_NAME_CHARS);
  const { remark: key } = keysFor(bare);
  // The whole text comes first whenever the name is shorter, so nothing that was cut off is lost.
  const fields = [
    ...(bare.length > name.length ? [{ key, value: bare }] : []),
    ...inline,
    ...body.map((line) => fieldIn(line) ?? { key, value: clean(line.replace(/^[-*•]\s+/, '')) }),
  ];
  // A tag goes before the opening words, and makeNode uses either one only if no field names an
  // executor.
  const hint = tag ?? (REVIEW.test(bare) ? '人工审核' : PERSON.test(bare) ? '人工' : '');
  return makeNode(num, name, fields, [], hint);
}

/** A step that has a section of its own. */
export function sectionNode(lines: readonly PlanLine[], heading: PlanHeading, place: number): PlanNode {
  const tag = tagIn(heading.text);
  const title = clean(heading.text.replace(TAG, ''));
  const said = clausesIn(withoutSectionNumber(title));
  // Removes a label such as "步骤3：" or "Step 2 -" from the name.
  const name = said.name.replace(
    /^(?:步骤|任务|第|step|task)\s*[一二三四五六七八九十\d]{1,3}\s*步?\s*[:：.、—–-]?\s*/i,
    '',
  );
  const { fields, notes, prose } = nodeBody(lines, heading.at + 1, heading.end);
  // `place` counts from 0 and serves only if the heading has no number.
  const num = sectionNumberOf(title) ?? String(place + 1);
  const inline = said.fields.length > 0 ? [...remark([title]), ...said.fields] : [];
  // Fields from the heading stand before those of the body, so they win in makeNode if both name
  // the same thing.
  const all = [...inline, ...fields, ...remark(prose)];
  return makeNode(num, name || title || t('第 {n} 步', { n: num }), all, notes, tag);
}

/** A task that the plan doesn't cut into steps is one itself. */
export function wholeNode(lines: readonly PlanLine[], name: string): PlanNode {
  // Reads all the lines given, so callers must pass those of one task alone.
  const { fields, notes, prose } = nodeBody(lines, 0, lines.length);
  return makeNode('1', name, [...fields, ...remark(prose)], notes);
}
