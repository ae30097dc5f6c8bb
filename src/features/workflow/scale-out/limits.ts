// How many helpers may work and how much they may spend, and how texts are kept short enough for them.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';

export const SCALE_OUT_PERSONA_MAX = 32_000;
export const SCALE_OUT_TOKENS_PER_HELPER = 60_000;
/** Of one run of helpers. */
export const SCALE_OUT_RUN_TOKEN_CEILING = 2_000_000;
/** Into how many parts one task is split. */
export const SCALE_OUT_MAX_SPLIT_PARTS = 8;
/** Characters of all results together that the employee merges. */
export const SYNTH_INPUT_BUDGET = 120_000;
/** Characters of one text in a planner's question. */
export const COMPRESS_INPUT_MAX = 60_000;

const MAX_AGENTS = 200;
const MIN_ALLOWANCE = 1000;
/** What each helper reads beside its task. */
const BASE_TOKENS = 1500;
const CHARS_OF_UNREADABLE = 2000;

export interface Guardrails {
  /** Helpers at once. */
  readonly maxConcurrency: number;
  /** Helpers in all. */
  readonly maxAgents: number;
  readonly tokenCeiling: number;
}

export function scaleOutGuardrails(helpers: number, shards: number, stages: number, ceiling?: number): Guardrails {
  const isCeiling = ceiling !== undefined && Number.isFinite(ceiling) && ceiling > 0;
  return {
    maxConcurrency: Math.max(1, helpers),
    // A result of the wrong form is asked for once more.
    maxAgents: Math.min(MAX_AGENTS, Math.max(1, shards * stages * 2)),
    tokenCeiling: isCeiling ? Math.floor(ceiling) : SCALE_OUT_RUN_TOKEN_CEILING,
  };
}

export function estimateScaleOutTokens(
  shards: readonly { readonly data: unknown }[],
  taskLength: number,
  personaLength: number,
  stages: number,
): number {
  const ofShard = ({ data }: { readonly data: unknown }) =>
    Math.ceil(((taskLength + personaLength + jsonLength(data)) * 6) / 10) + BASE_TOKENS;
  return shards.reduce((sum, shard) => sum + ofShard(shard), 0) * Math.max(1, stages);
}

function jsonLength(value: unknown): number {
  try {
    return JSON.stringify(value)?.length ?? CHARS_OF_UNREADABLE;
  } catch {
    // It holds itself, or a number that JSON doesn't know.
    return CHARS_OF_UNREADABLE;
  }
}

/** How long each text may be, so that all fit: short ones stay whole, and the long ones share what those leave. */
export function fairAllowance(lengths: readonly number[], budget: number): number {
  let left = budget;
  for (const [at, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = Math.floor(left / (lengths.length - at));
    if (length > share) return Math.max(MIN_ALLOWANCE, share);
    left -= length;
  }
  return Number.MAX_SAFE_INTEGER;
}

export function clipWithNotice(text: string, max: number): string {
  if (text.length <= max) return text;
  return `${headOf(text, max)}\n${t('…（此处已截短，原文共 {p0} 字，完整内容不在这里）', { p0: text.length })}`;
}
