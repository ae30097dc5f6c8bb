// Code reviews: what the user wants reviewed on the way to the agent, and its findings on the way back.

import { finiteNumber, isRecord, type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import type { ReviewRequest, ReviewTarget } from '../../../bridge/requests/conversations.ts';
import { cut } from './fields.ts';
import { REVIEW_MAX_FINDINGS } from './frames.ts';

export type { ReviewRequest };

export interface ReviewFinding {
  readonly title: string;
  readonly body: string;
  readonly file: string;
  readonly lineStart?: number;
  readonly lineEnd?: number;
  /** 0 is the most urgent, 3 the least. */
  readonly priority: number;
  /** 0 to 1. */
  readonly confidence: number;
  /** Whether it concerns the reviewed change itself. */
  readonly inDiff: boolean;
}

export interface ReviewResult {
  readonly verdict: 'looks_good' | 'needs_changes';
  readonly summary: string;
  readonly findings: readonly ReviewFinding[];
  /** How many findings aren't in the list. */
  readonly dropped: number;
}

const TARGET_VALUES: Readonly<Record<string, RegExp>> = {
  branch: /./,
  commit: /^[0-9a-f]{7,64}$/i,
  custom: /./,
};

function reviewTarget({ kind, value }: Loose): ReviewTarget | undefined {
  if (kind === 'uncommitted') return { kind };
  const wanted = text(value).trim().slice(0, 4000);
  const isUsable = Object.hasOwn(TARGET_VALUES, text(kind)) && TARGET_VALUES[text(kind)]?.test(wanted);
  return isUsable ? { kind: kind as 'branch' | 'commit' | 'custom', value: wanted } : undefined;
}

/** Nothing for a request whose target can't be reviewed. */
export function reviewRequestToWire(request: unknown): Partial<ReviewRequest> | undefined {
  if (!isRecord(request)) return undefined;
  const target = isRecord(request.target) ? reviewTarget(request.target) : undefined;
  if (isRecord(request.target) && !target) return undefined;
  return present({ target, cwd: text(request.cwd).trim() || undefined });
}

/** A request as a page sends it; without a target it means what isn't committed yet. */
export function parseReviewRequest(value: unknown): ReviewRequest | undefined {
  const request = reviewRequestToWire(value);
  return request && present({ target: request.target ?? { kind: 'uncommitted' }, cwd: request.cwd?.slice(0, 1024) });
}

/** Takes the agent's frame as well as a result that was read before. */
export function mapReviewResult(value: unknown): ReviewResult | undefined {
  if (!isRecord(value)) return undefined;
  const reported = list(value.findings);
  const findings = reported.flatMap((entry) => mapFinding(record(entry)) ?? []).slice(0, REVIEW_MAX_FINDINGS);
  const isUrgent = findings.some(({ priority }) => priority <= 1);
  const { verdict } = value;
  return {
    verdict:
      verdict === 'looks_good' || verdict === 'needs_changes' ? verdict : isUrgent ? 'needs_changes' : 'looks_good',
    summary: text(value.summary).trim().slice(0, 2000),
    findings,
    dropped: Math.max(Math.floor(number(value.dropped)), 0) + Math.max(reported.length - REVIEW_MAX_FINDINGS, 0),
  };
}

function mapFinding(entry: Loose): ReviewFinding | undefined {
  const title = text(entry.title).trim().slice(0, 200);
  if (!title) return undefined;
  return present({
    title,
    body: text(entry.body).trim().slice(0, 4000),
    file: cut(entry.file, 1024),
    lineStart: line(entry.line_start ?? entry.lineStart),
    lineEnd: line(entry.line_end ?? entry.lineEnd),
    priority: Math.floor(clamp(number(entry.priority, 2), 0, 3)),
    confidence: clamp(number(entry.confidence, 0.5), 0, 1),
    inDiff: (entry.in_diff ?? entry.inDiff) !== false,
  });
}

const line = (value: unknown): number | undefined => {
  const whole = Math.floor(finiteNumber(value) ?? 0);
  return whole > 0 ? whole : undefined;
};

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);
