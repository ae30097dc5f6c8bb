// The lines of a written plan. Texts from Word, mails and chats have no marks for headings and tables: here they get them, so
// that everything behind it reads one form.

import { attachmentHeadingTest } from '../../../../base/documents/attachedText.ts';
import { annotateLines, type Heading } from '../../requirements/annotatedLines.ts';
import { splitSupplements } from '../../requirements/supplementedGoal.ts';
import { plain } from './markup.ts';

export interface PlanLine {
  readonly text: string;
  /** In a code block. */
  readonly fence: boolean;
  readonly heading?: Heading | undefined;
}

export interface PlanHeading extends Heading {
  /** The place of its line. */
  readonly at: number;
  /** Where its section ends: the place of the next heading that isn't below it. */
  readonly end: number;
}

export interface PlanDocument {
  readonly lines: readonly PlanLine[];
  readonly headings: readonly PlanHeading[];
  /** What people said apart from the plan. */
  readonly request: string;
  /** Empty when the plan was typed. */
  readonly attachmentName: string;
}

export function readDocument(given: string): PlanDocument {
  // Patterns for lines would take long over endless blanks.
  const text = given.replace(/[^\S\n]{40,}/g, ' '.repeat(8));
  const isAttachment = attachmentHeadingTest();
  const { raw, wrappers } = annotateLines(text);
  const [attached] = wrappers;
  const said = raw.slice(0, attached).join('\n');
  const { goal, supplements } = splitSupplements(said);
  const files = attached === undefined ? [] : raw.slice(attached);
  const lines = withMarks(annotateLines([goal, ...files].join('\n')).lines.filter(({ wrapper }) => !wrapper))
    // The heading above a file is none of the plan's.
    .map((line) => (isAttachment(line.text) ? { text: '', fence: false } : line));
  const firstHeading = lines.findIndex(({ heading }) => heading);
  const words = attached === undefined ? lines.slice(0, Math.max(1, firstHeading)).map((line) => line.text) : [goal];
  return {
    lines,
    headings: headingsOf(lines),
    request: [plain(words.join('\n')), supplements.trim()].filter(Boolean).join('\n'),
    attachmentName: (raw[attached ?? -1] ?? '').replace(/^.*?[：:]\s*/, '').trim(),
  };
}

function headingsOf(lines: readonly PlanLine[]): readonly PlanHeading[] {
  const found = lines.flatMap(({ heading }, at) => (heading ? { ...heading, at } : []));
  const ends = found.map(() => lines.length);
  const open: number[] = [];
  for (const [place, { level, at }] of found.entries()) {
    while ((found[open.at(-1) ?? -1]?.level ?? 0) >= level) ends[open.pop() ?? 0] = at;
    open.push(place);
  }
  return found.map((heading, place) => ({ ...heading, end: ends[place] ?? lines.length }));
}

const NUMERAL = '(?:[一二三四五六七八九十]{1,3}|\\d{1,2}|[A-Z])';
/** How people begin the parts of a text without marks, the larger ones first. */
const PARTS: readonly RegExp[] = [
  new RegExp(`^(?:第\\s*${NUMERAL}\\s*(?:阶段|部分|期|周|章)|[一二三四五六七八九十]{1,3}、)`),
  new RegExp(`^(?:超级任务|阶段|任务|里程碑)\\s*${NUMERAL}(?:[：:.、\\s—–-]|$)`),
  /^(?:phase|stage|sprint|milestone|part|week)\s+(?:\d{1,2}|[a-z])(?:[：:.\s—–-]|$)/i,
  /^(?:里程碑|定时任务|例行工作|周期性?任务|人员分工|分工|数据契约|milestones|recurring (?:jobs|tasks)|scheduled jobs|staffing|team)\s*[：:]?$/i,
  /^[（(][一二三四五六七八九十]{1,3}[)）]/,
];
const LOWER_PARTS = PARTS.slice(-1);
const MOST_HEADING_CHARS = 60;
const MARKED_LEVEL = 2;
/** "【目标】…" begins a part of a task, also in code blocks; other words in such brackets say who does something. */
const BLOCK = /^\s*【(目标|约束|要求|材料|资料|产出|交付物|上游|步骤|收尾)】\s*(.*)$/;
const BLOCK_LEVEL = 6;

function withMarks(lines: readonly PlanLine[]): readonly PlanLine[] {
  const hasBlocks = lines.filter(({ text }) => BLOCK.test(text)).length > 1;
  const isMarked = lines.some(({ heading }) => heading);
  const rows = tabRows(lines);
  return lines.flatMap((line, at): readonly PlanLine[] => {
    const [, block = '', rest = ''] = (hasBlocks && BLOCK.exec(line.text)) || [];
    if (block) return [headingLine(block, BLOCK_LEVEL), ...(rest ? [{ text: rest, fence: false }] : [])];
    if (hasBlocks && line.fence) return /^\s*(?:```|~~~)/.test(line.text) ? [] : [{ ...line, fence: false }];
    if (line.fence || line.heading) return [line];
    if (rows.has(at)) return tableRow(line, !rows.has(at - 1));
    if (isMarked) return [line];
    return [hasSubsteps(lines, at) ? headingLine(plain(line.text), MARKED_LEVEL) : headed(line)];
  });
}

/** "2. Design" above "2.1 Draft". */
function hasSubsteps(lines: readonly PlanLine[], at: number): boolean {
  const number = /^\s{0,3}(\d{1,2})[.、)]\s*(?!\d)\S/.exec(lines[at]?.text ?? '')?.[1];
  return number !== undefined && lines[at + 1]?.text.trimStart().startsWith(`${number}.1`) === true;
}

const headingLine = (text: string, level: number): PlanLine => ({ text, fence: false, heading: { level, text } });

function headed(line: PlanLine): PlanLine {
  const bold = /^\s*\*\*([^*]+)\*\*\s*[：:]?\s*$/.exec(line.text)?.[1];
  const text = plain(bold ?? line.text);
  const isPart = PARTS.some((part) => part.test(text)) && text.length <= MOST_HEADING_CHARS && !/[。；;]$/.test(text);
  if (!isPart && bold === undefined) return line;
  const isLower = LOWER_PARTS.some((part) => part.test(text));
  return headingLine(text.replace(/[：:]$/, ''), MARKED_LEVEL + (isLower ? 1 : 0));
}

/** The lines whose cells have tabs between them, as tables are copied. A tab before the first word alone is an indent. */
function tabRows(lines: readonly PlanLine[]): ReadonlySet<number> {
  const tabs = lines.map(({ text, fence }) => (fence ? 0 : text.split('\t').length - 1));
  const rows = new Set<number>();
  for (const [at, { text }] of lines.entries()) {
    if (tabs[at] && (/\S.*\t/.test(text) || (rows.has(at - 1) && tabs[at] === tabs[at - 1]))) rows.add(at);
  }
  return new Set([...rows].filter((at) => rows.has(at - 1) || rows.has(at + 1)));
}

function tableRow({ text }: PlanLine, isFirst: boolean): readonly PlanLine[] {
  const cells = text.split('\t').map((cell) => cell.trim().replaceAll('|', '\\|'));
  const row = { text: `| ${cells.join(' | ')} |`, fence: false };
  return isFirst ? [row, { text: `|${'---|'.repeat(cells.length)}`, fence: false }] : [row];
}
