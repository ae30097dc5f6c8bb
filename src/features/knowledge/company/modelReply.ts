// Reads what a model found in a paper. Models invent: only what the paper really says is kept.

import { list, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import { fieldDef } from './fields.ts';
import { cleanValue, plausibleValue } from './values.ts';

export interface ModelFact {
  /** A field's key, or "memo" for anything else worth remembering. */
  readonly field: string;
  /** What a memo is about. */
  readonly label?: string;
  readonly value: string;
  readonly evidence: string;
  readonly confidence: number;
}

export interface ModelExtraction {
  readonly facts: readonly ModelFact[];
  readonly summary?: string;
}

const MOST_MEMORIES = 20;
const LONGEST = { value: 200, longValue: 1200, evidence: 300, label: 20, summary: 200 };
const STATED = 0.85;
/** The passage is there, its wording is the model's. */
const REWORDED = 0.7;

export function parseLlmExtraction(reply: string, documentText: string): ModelExtraction {
  const answer = objectInReply(reply);
  if (!answer) return { facts: [] };
  const paper = squash(documentText);
  const isInPaper = (quote: string): boolean => squash(quote).length >= 2 && paper.includes(squash(quote));
  const summary = clip(answer.summary, LONGEST.summary);
  return {
    facts: [
      ...list(answer.facts).flatMap((item) => factIn(item, isInPaper)),
      ...list(answer.memories)
        .slice(0, MOST_MEMORIES)
        .flatMap((item) => memoIn(item, isInPaper)),
    ],
    ...(summary && { summary }),
  };
}

function factIn(item: unknown, isInPaper: (quote: string) => boolean): readonly ModelFact[] {
  const fact = record(item);
  const field = fieldDef(text(fact.field));
  if (!field || field.kind === 'image') return [];
  const isLong = field.kind === 'long';
  const written = clip(fact.value, isLong ? LONGEST.longValue : LONGEST.value);
  const value = isLong ? written : cleanValue(field.key, written);
  const evidence = clip(fact.evidence, LONGEST.evidence);
  const isStated = isInPaper(written);
  if (!plausibleValue(field.key, value) || !(isStated || (isLong && isInPaper(evidence)))) return [];
  return [{ field: field.key, value, evidence: evidence || written, confidence: isStated ? STATED : REWORDED }];
}

function memoIn(item: unknown, isInPaper: (quote: string) => boolean): readonly ModelFact[] {
  const memory = record(item);
  const label = clip(memory.label, LONGEST.label);
  const value = tightenMemoValue(label, clip(memory.value, LONGEST.value));
  const evidence = clip(memory.evidence, LONGEST.evidence);
  if (!label || !value || !(isInPaper(value) || isInPaper(evidence))) return [];
  return [{ field: 'memo', label, value, evidence: evidence || value, confidence: REWORDED }];
}

const DATE_RE = /(?:19|20)\d{2}\s*年(?:\s*\d{1,2}\s*月(?:\s*\d{1,2}\s*日)?)?/g;
const HEADCOUNT_RE = /\d[\d,，.]*[余多]?[人名]/g;

/** Of a sentence about a founding or a size, the date or the number, if it has just one. */
export function tightenMemoValue(label: string, value: string): string {
  if (value.length <= 8) return value;
  const dates = /年份|成立|创立|创办|建厂/.test(label) ? (value.match(DATE_RE) ?? []) : [];
  const sizes = /规模|人数|员工|人员/.test(label) ? (value.match(HEADCOUNT_RE) ?? []) : [];
  const [found = value] = [dates, sizes].find(({ length }) => length === 1) ?? [];
  return found;
}

/** For comparing: models change blanks, letter case and the width of marks. */
const squash = (written: string): string =>
  written
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{Cf}]+/gu, '');

const clip = (value: unknown, longest: number): string =>
  headOf((typeof value === 'number' ? String(value) : text(value)).trim(), longest).trim();
