// Whether what a step hands in is what was asked of it: a model judges, and no failure stands before it was judged twice.
// `judge.ts` does all of it in order.

import { setTimeout as wait } from 'node:timers/promises';
import { isRecord, list, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { type I18nMsg, i18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import { t } from '../../../base/texts/translate.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import { isTransientChannelError } from '../../../core/models/calls/channelError.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { descendantsOf, graphOf } from '../../workflow/document/graph.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';
import { HUMAN_ACTION_MAX_CHARS } from '../../workflow/outcomes.ts';
import { type AcceptanceEvidence, acceptancePrompt } from './evidence.ts';
import { DELIVERABLE_FILE } from './fileNames.ts';

type Criterion = NodeVerdict['criteria'][number];

/** What the model found. */
export interface ParsedAcceptance
  extends Pick<NodeVerdict, 'criteria' | 'coveredItems' | 'missing' | 'offScope' | 'drift' | 'unusedInputs'> {
  readonly verdict: 'pass' | 'fail';
  /** Empty when there is nothing to mend. */
  readonly fixAdvice: string;
  readonly notes: readonly I18nMsg[];
  /** It failed, but nobody could look a second time: whether it is right isn't known. */
  readonly isUnconfirmed?: true;
}

const MAX_CRITERIA = 50;
const MAX_COVERED = 200;
const MAX_FINDINGS = 50;
const MAX_FINDING_CHARS = 500;
const MAX_EVIDENCE_CHARS = 1000;
const MAX_ADVICE_CHARS = 2000;
const MAX_REASON_CHARS = 400;
const MAX_NOTES = 30;
const FILES_AS_EVIDENCE = 5;

/**
 * Whether a model looks at the step's result. Only what people get to see is worth that: files, and the last step of work.
 * What another step goes on with is judged there.
 */
export function modelAcceptanceEnabled(
  node: WorkflowNode,
  nodes: readonly WorkflowNode[],
  declaredDeliverables: readonly string[] = [],
): boolean {
  if (node.config?.acceptanceEnabled === false) return false;
  if (declaredDeliverables.length > 0 || DELIVERABLE_FILE.test(text(node.config?.deliverable))) return true;
  return !descendantsOf(graphOf(nodes), node.id).some(
    (after) => after.type === 'llm_call' && !isPmSummaryNode(after) && !isPmRoleId(text(after.config?.roleId)),
  );
}

export interface AcceptanceOptions {
  /** How often a call that failed on the way is tried again. */
  readonly retries?: number;
  readonly delayMs?: number;
  readonly sleep?: (ms: number) => Promise<unknown>;
  /** Ends the waiting, too. */
  readonly signal?: AbortSignal | undefined;
}

/** Nothing when no model could tell. */
export async function runAcceptance(
  chat: (prompt: string) => Promise<string>,
  evidence: AcceptanceEvidence,
  { retries = 2, delayMs = 15_000, signal, sleep = (ms) => wait(ms, undefined, { signal }) }: AcceptanceOptions = {},
): Promise<ParsedAcceptance | undefined> {
  const prompt = acceptancePrompt(evidence);
  let isAskedAgain = false;
  for (let calls = 0; ; calls++) {
    let reply: string;
    try {
      reply = await chat(prompt);
    } catch (error) {
      if (calls >= retries || !isTransientChannelError(error)) return undefined;
      // A stop ends it.
      await sleep(delayMs * (calls + 1)).catch(() => undefined);
      if (signal?.aborted) return undefined;
      continue;
    }
    const parsed = parseAcceptance(reply, evidence.onDisk);
    if (parsed || isAskedAgain) return parsed;
    isAskedAgain = true;
  }
}

/** `onDisk`: results that are there, whatever the model says of them. Nothing when the reply holds no verdict. */
export function parseAcceptance(reply: string, onDisk: readonly string[] = []): ParsedAcceptance | undefined {
  const found = objectInReply(reply);
  const verdict = found?.verdict;
  if (!found || (verdict !== 'pass' && verdict !== 'fail')) return undefined;
  const notes: I18nMsg[] = [];
  const criteria = list(found.criteria)
    .slice(0, MAX_CRITERIA)
    .flatMap((entry) => criterionIn(entry, onDisk, notes) ?? []);
  return {
    ...{ verdict, criteria, notes, drift: found.drift === true },
    coveredItems: findingsIn(found.coveredItems, MAX_COVERED),
    missing: findingsIn(found.missing),
    offScope: findingsIn(found.offScope),
    unusedInputs: findingsIn(found.unusedInputs),
    fixAdvice: headOf(text(found.fixAdvice).trim(), MAX_ADVICE_CHARS),
  };
}

/** What nobody can check, or nobody did, becomes a note. */
function criterionIn(entry: unknown, onDisk: readonly string[], notes: I18nMsg[]): Criterion | undefined {
  if (!isRecord(entry) || typeof entry.text !== 'string') return undefined;
  const about = headOf(entry.text, MAX_FINDING_CHARS);
  const given = headOf(text(entry.evidence).trim(), MAX_EVIDENCE_CHARS);
  if (entry.met === 'unknown' || entry.met === null) {
    notes.push(
      given ? i18nMsg('没法核实：{p0}（{p1}）', { p0: about, p1: given }) : i18nMsg('没法核实：{p0}', { p0: about }),
    );
    return undefined;
  }
  const met = entry.met === 'partial' ? 'partial' : entry.met === true;
  const ofFiles = met && onDisk.length > 0 ? onDisk.slice(0, FILES_AS_EVIDENCE).join('、') : '';
  const evidence = given || (ofFiles && t('文件在盘：{files}', { files: ofFiles }));
  if (evidence) return { text: about, met, evidence };
  notes.push(i18nMsg('验收没给出依据，不计入：{p0}', { p0: about }));
  return undefined;
}

const findingsIn = (value: unknown, max = MAX_FINDINGS): string[] =>
  list(value)
    .map((entry) => headOf(text(entry).trim(), MAX_FINDING_CHARS))
    .filter((entry) => entry !== '')
    .slice(0, max);

export const isUnmet = ({ met }: Criterion): boolean => met === false;

/** A "fail" that names no reason is none. */
export function statusOf(parsed: ParsedAcceptance): 'failed' | 'not_checked' | 'passed_with_notes' | 'passed' {
  const { verdict, criteria, missing, offScope, unusedInputs, notes, drift, isUnconfirmed } = parsed;
  if (isUnconfirmed) return 'not_checked';
  if (drift || criteria.some(isUnmet) || (verdict === 'fail' && missing.length > 0)) return 'failed';
  const isPartial = criteria.some(({ met }) => met === 'partial');
  return isPartial || [missing, offScope, unusedInputs, notes].some(({ length }) => length > 0)
    ? 'passed_with_notes'
    : 'passed';
}

/** Models err: what only one of two judgements says is a note. Without a second one the step counts as not checked. */
export async function confirmFailure(
  first: ParsedAcceptance,
  judgeAgain: () => Promise<ParsedAcceptance | undefined>,
): Promise<ParsedAcceptance> {
  if (statusOf(first) !== 'failed') return first;
  const second = await judgeAgain().catch(() => undefined);
  if (second && statusOf(second) === 'failed') return first;
  const reasons = reasonsOf(first).map((reason) => headOf(reason, MAX_REASON_CHARS));
  if (second) {
    const noLonger = reasons.map((p0) => i18nMsg('一次验收提到、复核时没再提（参考）：{p0}', { p0 }));
    return { ...second, notes: [...second.notes, ...noLonger] };
  }
  const unconfirmed = reasons.map((p0) => i18nMsg('一次验收提到，但没能复核：{p0}', { p0 }));
  return {
    ...first,
    ...{ verdict: 'pass', missing: [], drift: false, isUnconfirmed: true },
    criteria: first.criteria.filter((criterion) => !isUnmet(criterion)),
    notes: [...first.notes, ...unconfirmed],
  };
}

/** What a failed judgement found wrong. */
export const reasonsOf = ({ missing, criteria, drift }: ParsedAcceptance): string[] => [
  ...missing,
  ...criteria.filter(isUnmet).map(criterionText),
  ...(drift ? [t('偏离了总目标')] : []),
];

export const criterionText = ({ text, evidence }: Criterion): string => (evidence ? `${text}（${evidence}）` : text);

/** What a step's result is worth, for the record. `attempts`: how often it was judged. */
export function makeVerdict(
  nodeId: string,
  status: NodeVerdict['status'],
  attempts: number,
  checkedAt: number,
  parsed?: ParsedAcceptance,
  extra: { readonly missing?: readonly string[]; readonly humanAction?: string | undefined } = {},
): NodeVerdict {
  const { criteria = [], coveredItems = [], missing = [], offScope = [], unusedInputs = [] } = parsed ?? {};
  const notes = parsed?.notes.slice(0, MAX_NOTES) ?? [];
  const humanAction = headOf(extra.humanAction?.trim() ?? '', HUMAN_ACTION_MAX_CHARS);
  return {
    ...{ nodeId, status, attempts, checkedAt, criteria, coveredItems, offScope, unusedInputs },
    missing: [...missing, ...(extra.missing ?? [])],
    drift: parsed?.drift ?? false,
    ...(humanAction && { humanAction }),
    ...(notes.length > 0 && { notes: notes.map((note) => renderI18nMsg(note)), notesI18n: notes }),
  };
}
