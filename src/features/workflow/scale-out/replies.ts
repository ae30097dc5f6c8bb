// Reads what models answer while a step's work is shared. A reply that can't be read says nothing; who asked decides then.

import { isRecord, jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { listInReply, objectInReply } from '../../../core/models/replyJson/extract.ts';
import { resultText } from './outcomes.ts';

const MAX_FINDINGS = 20;
const MAX_FINDING = 500;
const MAX_INSTRUCTION = 1000;
const PLAN_LISTS = ['tasks', 'subtasks', 'sub_tasks', 'items', 'plan'] as const;

const unfenced = (reply: string): string => reply.replace(/```\w*\s*/g, '').trim();

/** The list of a plan, whether it stands alone, within an object or among words. */
export function extractPlanItems(reply: string): readonly unknown[] | undefined {
  const pick = (value: unknown): readonly unknown[] | undefined => {
    if (Array.isArray(value)) return value;
    const name = PLAN_LISTS.find((field) => Array.isArray(record(value)[field]));
    return name && list(record(value)[name]);
  };
  return pick(jsonIn(unfenced(reply))) ?? listInReply(reply);
}

/** A part of the work as a model names it. */
export interface NamedTask {
  readonly label: string;
  readonly task: string;
}

/** Each task once, in order, until there are `most`. */
function namedTasks(entries: unknown, most: number, maxLabel: number, labelOf: (number: number) => string) {
  const taken = new Map<string, NamedTask>();
  for (const entry of list(entries)) {
    const task = text(isRecord(entry) ? entry.task : entry).trim();
    if (task === '' || taken.has(task)) continue;
    const label = headOf(text(record(entry).label).trim(), maxLabel) || labelOf(taken.size + 1);
    taken.set(task, { label, task });
    if (taken.size >= most) break;
  }
  return [...taken.values()];
}

const findings = (entries: unknown): string[] =>
  list(entries)
    .map((entry) => headOf(resultText(entry).trim(), MAX_FINDING))
    .filter((finding) => finding !== '')
    .slice(0, MAX_FINDINGS);

export interface Review {
  readonly conflicts: readonly string[];
  readonly followups: readonly NamedTask[];
}

export function parseReview(reply: string, mostFollowups: number): Review {
  const { conflicts, followups } = objectInReply(reply) ?? {};
  const labelOf = (p0: number) => t('补充 {p0}', { p0 });
  return { conflicts: findings(conflicts), followups: namedTasks(followups, mostFollowups, 40, labelOf) };
}

/** A helper's result that asks for more helpers and is nothing else. */
export function parseSplit(result: unknown, mostParts: number): readonly NamedTask[] | undefined {
  const { split } = record(typeof result === 'string' ? wholeObject(result) : result);
  const parts = namedTasks(split, Math.max(2, mostParts), 30, String);
  return parts.length >= 2 ? parts : undefined;
}

function wholeObject(reply: string): Loose | undefined {
  const written = unfenced(reply);
  return written.startsWith('{') && written.endsWith('}') ? record(jsonIn(written)) : undefined;
}

/** What is wrong with a merged answer. */
export const parseVerify = (reply: string): string[] => findings(objectInReply(reply)?.issues);

/** Blank when there is nothing to say. */
export const parseLeadInstruction = (reply: string): string =>
  headOf(text(objectInReply(reply)?.instruction).trim(), MAX_INSTRUCTION);
