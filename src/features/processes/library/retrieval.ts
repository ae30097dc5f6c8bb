// Finds the processes that suit what somebody asked for, by the words of their titles and of the phrases that people use.

import type { ProcessDefinition, ProcessTier } from '../definition/definition.ts';
import { pairsOf } from './requirements.ts';

const PROCESS_CANDIDATE_MIN_SCORE = 0.34;
const PROCESS_CONFIDENT_SCORE = 0.6;
const PROCESS_CONFIDENT_MARGIN = 0.15;
const PROCESS_CONFIDENT_QUERY_COVERAGE = 0.6;
/** The trace that binary fractions leave in differences. */
const ROUNDING = 1e-9;
const TITLE_WEIGHT = 0.9;
const DESCRIPTION_WEIGHT = 0.1;

const TIER_ORDER: Readonly<Record<ProcessTier, number>> = { L1: 0, L2: 1, L3: 2 };

/** They say nothing about what is wanted. */
const FILLER_WORD: ReadonlySet<string> = new Set(['please', 'help', 'me']);
const FILLER_CHAR: ReadonlySet<string> = new Set(
  '帮我请把一下这个的了吧呢啊给您你们做弄搞在里些么那上本今去明季度年月份周日天',
);

const WORD = /[a-z0-9]{2,}/g;
const CJK_RUN = /[\u3400-\u9FFF\uF900-\uFAFF]+/g;

export interface ProcessScore {
  /** From 0 to 1. */
  readonly score: number;
  readonly matchedIntent?: string;
  /** How much of what was asked the process speaks of at all, from 0 to 1. */
  readonly queryCoverage: number;
}

export interface RetrievalCandidate extends ProcessScore {
  readonly def: ProcessDefinition;
}

export function processTokens(text: string): ReadonlySet<string> {
  const lower = text.toLowerCase();
  const pairs = (lower.match(CJK_RUN) ?? []).flatMap((run) => (run.length === 1 ? run : pairsOf(run)));
  return new Set([...(lower.match(WORD) ?? []), ...pairs]);
}

/** The share of the query's words that the vocabulary has; 1 when the query says nothing. */
export function queryCoverageOf(query: string, vocabulary: ReadonlySet<string>): number {
  const lower = query.toLowerCase();
  const words = (lower.match(WORD) ?? []).filter((word) => !/^\d+$/.test(word) && !FILLER_WORD.has(word));
  const characters = (lower.match(CJK_RUN) ?? []).flatMap((run) => {
    // The pair before a character and the one after it; a character alone stands for itself.
    const units = run.length === 1 ? [run] : pairsOf(run);
    const isFound = (at: number) => units.slice(Math.max(0, at - 1), at + 1).some((unit) => vocabulary.has(unit));
    return [...run].flatMap((character, at) => (FILLER_CHAR.has(character) ? [] : isFound(at)));
  });
  const found = [...words.map((word) => vocabulary.has(word)), ...characters];
  return found.length === 0 ? 1 : found.filter(Boolean).length / found.length;
}

/** The share of the query's tokens that the text has. */
function coverage(query: ReadonlySet<string>, text: string): number {
  return query.size === 0 ? 0 : query.intersection(processTokens(text)).size / query.size;
}

export function scoreProcess(definition: ProcessDefinition, query: string): ProcessScore {
  const { title, description = '', intents } = definition;
  const wanted = processTokens(query);
  if (wanted.size === 0) return { score: 0, queryCoverage: 0 };
  const shares = intents.map((intent) => coverage(wanted, intent));
  const best = Math.max(0, ...shares);
  const named = Math.max(best, TITLE_WEIGHT * coverage(wanted, title));
  const score = Math.min(1, named + DESCRIPTION_WEIGHT * coverage(wanted, description));
  const matchedIntent = intents[shares.indexOf(best)];
  return {
    score: Math.round(score * 1000) / 1000,
    ...(matchedIntent !== undefined && { matchedIntent }),
    queryCoverage: queryCoverageOf(query, processTokens([title, ...intents, description].join(' '))),
  };
}

/** The best first. */
export function retrieveProcesses(
  definitions: readonly ProcessDefinition[],
  query: string,
  k = 3,
): RetrievalCandidate[] {
  if (!/[\u3400-\u9FFF\uF900-\uFAFF]|[a-z0-9]{2}/i.test(query)) return [];
  return definitions
    .map((def) => ({ def, ...scoreProcess(def, query) }))
    .filter(({ score }) => score >= PROCESS_CANDIDATE_MIN_SCORE)
    .toSorted(
      (one, other) =>
        other.score - one.score ||
        TIER_ORDER[one.def.tier] - TIER_ORDER[other.def.tier] ||
        (one.def.id < other.def.id ? -1 : 1),
    )
    .slice(0, Math.max(1, k));
}

/** The first one is meant, without asking. */
export function isConfidentMatch([best, next]: readonly ProcessScore[]): boolean {
  if (!best) return false;
  return (
    best.score >= PROCESS_CONFIDENT_SCORE &&
    best.score - (next?.score ?? 0) + ROUNDING >= PROCESS_CONFIDENT_MARGIN &&
    best.queryCoverage >= PROCESS_CONFIDENT_QUERY_COVERAGE
  );
}
