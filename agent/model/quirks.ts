// What single models turned out to want, learnt from their refusals. No list of models stays right for long, so each
// refusal that names the reason leads to another try, and the rest of the process asks as the model likes it.

import { rejectedNoticeKind } from '../../src/base/billing/channelReply.ts';
import { isRecord, type Loose } from '../../src/base/loose.ts';
import type { Endpoint } from './endpoint.ts';

export interface Quirks {
  /** Names of optional parameters that it refuses. */
  readonly refused: Set<string>;
  /** Of each reply: its usual limit is shorter than its thoughts. */
  outputLimit?: number;
  /** It wants thoughts with every tool call, also where another model made the call. */
  wantsThoughts?: true;
  /** Tools go only through the form `/responses`. */
  wantsResponses?: true;
}

const ROOM_FOR_THOUGHTS = 32_000;

/** Those within others come first. */
const optional = [
  'display',
  'summary',
  'include',
  'reasoning_effort',
  'reasoning_content',
  'reasoning_details',
  'enable_thinking',
  'effort',
  'output_config',
  'thinking',
  'reasoning',
  'temperature',
  'response_format',
  'stream_options',
  'max_completion_tokens',
  'max_output_tokens',
  'max_tokens',
];

const known = new Map<string, Quirks>();

export function quirksOf({ baseUrl, model }: Pick<Endpoint, 'baseUrl' | 'model'>): Quirks {
  const key = `${baseUrl} ${model}`;
  const quirks = known.get(key) ?? { refused: new Set() };
  known.set(key, quirks);
  return quirks;
}

/** True when the refusal taught something, so that another try makes sense. `sent` is the refused request's body. */
export function learnFrom(refusal: string, sent: string, quirks: Quirks): boolean {
  if (/v1\/responses\b/.test(refusal) && !quirks.wantsResponses) {
    quirks.wantsResponses = true;
    return true;
  }
  if (rejectedNoticeKind(refusal) === 'rejected-thinking' && !quirks.outputLimit) {
    quirks.outputLimit = ROOM_FOR_THOUGHTS;
    return true;
  }
  if (/reasoning_content.{0,60}(missing|must|required|passed back)|missing.{0,40}reasoning_content/i.test(refusal)) {
    if (quirks.wantsThoughts) return false;
    quirks.wantsThoughts = true;
    return true;
  }
  const named = optional.find(
    (name) => !quirks.refused.has(name) && new RegExp(`\\b${name}\\b`).test(refusal) && sent.includes(`"${name}":`),
  );
  if (named) quirks.refused.add(named);
  return named !== undefined;
}

/** The optional parameters without those that the model refuses. */
export function tolerated(parameters: Loose, { refused }: Quirks): Loose {
  const entries = Object.entries(parameters)
    .filter(([name, value]) => value !== undefined && !refused.has(name))
    .map(([name, value]) => [name, isRecord(value) ? tolerated(value, { refused }) : value] as const);
  return Object.fromEntries(entries.filter(([, value]) => !isRecord(value) || Object.keys(value).length > 0));
}
