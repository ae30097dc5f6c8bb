// Reads the options out of a reply that lays out several and asks for one of them, or recommends one. Pages and the main
// process find the same ones.

import { plainText } from '../documents/skillSummary.ts';
import { headOf } from '../texts/clip.ts';
import { cleanTitle, familyOf, type Header, MAX_CANDIDATES } from './headers.ts';
import { NOUN, ORDINAL, ORDINAL_END, ordinalValue } from './ordinals.ts';
import { asksToChoose, needsAll } from './wishes.ts';

export interface ChoiceGate {
  /** Two at least. */
  readonly candidates: readonly ChoiceCandidate[];
  readonly recommendedIndex: number | undefined;
}

export interface ChoiceCandidate {
  readonly index: number;
  /** What people see, and answer with: "方案一 · 稳健型". */
  readonly label: string;
  readonly title: string;
  readonly summary: string;
  /** All that the reply says of it. */
  readonly raw: string;
  /** True of one at most. */
  readonly recommended: boolean;
}

const RAW_CAP = 1500;
const MAX_SUMMARY = 120;

/** Employees may put their options between these marks, one a line. */
const BRAINSTORM_RE = /===BRAINSTORM_OPTIONS===([\s\S]*?)===END_BRAINSTORM_OPTIONS===/i;
const ITEM_MARK = /^(?:[-*•]\s+)?(?:\(\d{1,2}\)|\d{1,2}[.)、])?\s*/;

const STAR_MARK = /★|⭐|首选|主推|推荐|最佳|\brecommended\b|top pick/i;
const NOT_RECOMMENDED = /不推荐|不建议|not recommended/i;
const REC_RE = new RegExp(
  `(?<!不)(?:主推|首选|最?推荐|建议(?:优先)?(?:选|采用|用))\\s*(?:的是\\s*)?(?:${NOUN}\\s*|(?=第))${ORDINAL}${ORDINAL_END}`,
  'i',
);
const CLOSER_RE =
  /^[\s>]*(?:#{1,6}\s*)?(?:\*\*)?(?:综上|总结|结论|小结|推荐(?:理由|结论)?[:：]|我的推荐|最终推荐|建议[:：]|下一步|注意|说明|备注|以上)/;
const HR_RE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const FENCE = /^\s*(?:```|~~~)/;
const LINE_MARK = /^[\s>]*(?:#{1,6}\s+|[-*+•]\s+|\d{1,2}[.)、]\s*)?/;

export function detectChoiceGate(text: string): ChoiceGate | undefined {
  const marked = markedOptions(text);
  if (marked) return marked;
  const lines = text.split(/\r?\n/);
  const family = familyOf(withoutCode(lines));
  if (family.length < 2) return undefined;
  const gate = buildGate(lines, family, text);
  if (asksToChoose(text)) return gate;
  return gate.recommendedIndex === undefined || needsAll(text) ? undefined : gate;
}

/** Whether a person is asked, and not only told what else there was. */
export const hasExplicitChoiceRequest = (text: string): boolean =>
  asksToChoose(withoutCode(text.split(/\r?\n/)).join('\n')) || markedOptions(text) !== undefined;

function markedOptions(text: string): ChoiceGate | undefined {
  const [block = '', written = ''] = BRAINSTORM_RE.exec(text) ?? [];
  const items = written
    .split('\n')
    .map((line) => line.trim().replace(ITEM_MARK, ''))
    .filter((item) => item !== '')
    .slice(0, MAX_CANDIDATES);
  if (items.length < 2) return undefined;
  const recommendedIndex = recommendedFromText(text.replace(block, ''), items.length);
  const candidates = items.map((item, index): ChoiceCandidate => {
    const [before = ''] = item.split(/[:：]/);
    const title = cleanTitle(before) || cleanTitle(item);
    return {
      index,
      label: `${index + 1}. ${title}`,
      title,
      summary: item.slice(before.length + 1).trim(),
      raw: capped(item),
      recommended: index === recommendedIndex,
    };
  });
  return { candidates, recommendedIndex };
}

/** Code keeps its lines, but they are empty. */
function withoutCode(lines: readonly string[]): readonly string[] {
  let isCode = false;
  return lines.map((line) => {
    const isFence = FENCE.test(line);
    if (isFence) isCode = !isCode;
    return isCode || isFence ? '' : line;
  });
}

function buildGate(lines: readonly string[], family: readonly Header[], text: string): ChoiceGate {
  const isStarred = ({ line }: Header) => {
    const header = lines[line] ?? '';
    return STAR_MARK.test(header) && !NOT_RECOMMENDED.test(header);
  };
  const starred = family.findIndex(isStarred);
  const recommendedIndex = starred < 0 ? recommendedFromText(text, family.length) : starred;
  const candidates = family.map(({ line, name, title: named }, index): ChoiceCandidate => {
    const section = lines.slice(line, family[index + 1]?.line ?? endOfLast(lines, line));
    const body = section.slice(1);
    const title = named || cleanTitle(summarize(body.filter((said) => said.trim() !== '').slice(0, 1)));
    return {
      index,
      label: title === '' ? name : `${name} · ${title}`,
      title,
      summary: summarize(body),
      raw: capped(section.join('\n').trim()),
      recommended: index === recommendedIndex,
    };
  });
  return { candidates, recommendedIndex };
}

/** Where what is said of the last option ends. */
function endOfLast(lines: readonly string[], start: number): number {
  const end = lines.findIndex((line, at) => at > start && (HR_RE.test(line) || CLOSER_RE.test(line)));
  return end < 0 ? lines.length : end;
}

/** The first one that a sentence recommends. */
function recommendedFromText(text: string, count: number): number | undefined {
  const ordinal = REC_RE.exec(text)?.[1];
  const value = ordinal === undefined ? 0 : ordinalValue(ordinal);
  return value >= 1 && value <= count ? value - 1 : undefined;
}

/** In a line; the question to the person belongs to no option. */
function summarize(lines: readonly string[]): string {
  const said = lines.filter((line) => !asksToChoose(line)).map((line) => plainText(line.replace(LINE_MARK, '')));
  const summary = said.filter((line) => line !== '').join(' ');
  return summary.length > MAX_SUMMARY ? `${headOf(summary, MAX_SUMMARY - 1)}…` : summary;
}

const capped = (raw: string): string => (raw.length > RAW_CAP ? `${headOf(raw, RAW_CAP - 1)}…` : raw);
