// Looks at what a step hands in. What plainly lacks is pointed out once, what a judge misses is revised twice; then a person
// decides.

import { join } from 'node:path';
import { text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { i18nMsg } from '../../../base/texts/messages.ts';
import { t } from '../../../base/texts/translate.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import { rerunError } from '../../workflow/engine/executors.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import type { DeliveryDecision } from '../../workflow/turns/turnHooks.ts';
import { type AbnormalReason, detectAbnormal } from '../acceptance/abnormal.ts';
import {
  makeVerdict,
  modelAcceptanceEnabled,
  type ParsedAcceptance,
  reasonsOf,
  statusOf,
} from '../acceptance/acceptance.ts';
import { judgeStep } from '../acceptance/judge.ts';
import { inOne, joined, LONG_TASK_NOTE_KEYS, listed } from '../acceptance/notes.ts';
import { askCard } from '../cards/ask.ts';
import type { NodeAttempt } from './attempt.ts';
import { VERDICT_FILES_MAX } from './limits.ts';
import type { RunGovernance } from './runGovernance.ts';
import type { FailedAcceptance } from './state.ts';
import { filesElsewhere, ownChanges, upstreamFiles, writtenBy } from './stepFiles.ts';
import { takeBackAttempt } from './takeBack.ts';

/**
 * Turns what a step said into a decision: continue with another turn, deliver, or fail. The path
 * runs from the mechanical gap check to the judge; a result that gets through ends in handOn, a
 * failed one goes to revise and, once its rounds are used up, to askWhetherToAccept. A 'continue'
 * ends the call, and the next turn enters accept anew, so what must last is kept outside: the
 * round count and the last judgement in the governance state, the gap reminder on the attempt.
 */
const REVISION_ROUNDS = 2;
const MAX_MISSING = 20;

/** What the last judgement of this step missed, also in the run before. */
export const lackingBefore = ({ state }: RunGovernance, nodeId: string): readonly string[] =>
  (state.priorAcceptance?.[nodeId] ?? state.lastAcceptance[nodeId])?.missing ?? [];

export async function accept(governance: RunGovernance, attempt: NodeAttempt, said: string): Promise<DeliveryDecision> {
  const { needs, state } = governance;
  const { node } = attempt;
  // Worked out once, because the gap check, the judge and handOn all build on the same list.
  const changed = await ownChanges(governance, attempt, said);
  const gaps = await detectAbnormal(said, {
    requiresDeliverable: text(node.config?.deliverable).trim() !== '',
    producedFiles: changed,
    written: [...writtenBy(attempt), ...attempt.declared],
    deliverable: node.config?.deliverable,
    runDir: needs.runDir(),
    searchDirs: [...needs.sharedDataDirs, ...needs.requestedOutput.dirs],
  });
  // The mark is set before the return, so a second turn with gaps falls through to the judge
  // instead of looping here. This turn doesn't count as a revision round.
  if (gaps.length > 0 && needs.autoHealHardGaps && !attempt.hasMendedGaps) {
    attempt.hasMendedGaps = true;
    const reasons = inOne(joined(gaps.map(({ reasonMsg }) => reasonMsg)));
    governance.say(node.id, i18nMsg(LONG_TASK_NOTE_KEYS.autoHeal, { p0: nameOf(node), p1: reasons }));
    return { action: 'continue', message: mendMessage(gaps) };
  }
  // What a machine doubts, a judge looks at in any case.
  const isDue = gaps.length > 0 || modelAcceptanceEnabled(node, needs.workflow.nodes, attempt.declared);
  // Undefined has two causes: no judgement was due, or no model could tell. Both go on as
  // 'not_checked', never as failed.
  const parsed = isDue ? await judgement(governance, attempt, said, changed) : undefined;
  const rounds = state.acceptanceReruns[node.id] ?? 0;
  const status = parsed ? statusOf(parsed) : 'not_checked';
  if (parsed && status === 'failed') return revise(governance, attempt, said, parsed, rounds);

  // The step is no longer held to earlier complaints, so lackingBefore returns an empty list for
  // it from here on.
  delete state.lastAcceptance[node.id];
  delete state.priorAcceptance?.[node.id];
  const missing = gaps.map(({ reason }) => reason);
  // Gaps lower what the result is worth but don't stop it here. With one gap and a judge who lets
  // it through, the verdict is 'passed_with_notes'; with one gap and no judgement it is
  // 'failed_advisory'; without gaps the status stands as it is.
  const doubted = parsed ? 'passed_with_notes' : 'failed_advisory';
  const worth = gaps.length > 0 ? doubted : status;
  // Counts judgements, not revisions: a step that gets through after one revision has rounds 1 and
  // is recorded with 2. Without a judgement it is 0.
  const verdict = makeVerdict(node.id, worth, parsed ? rounds + 1 : 0, Date.now(), parsed, { missing });
  return handOn(governance, attempt, verdict, said, changed);
}

/** Nothing when no model could tell. */
async function judgement(
  governance: RunGovernance,
  attempt: NodeAttempt,
  output: string,
  changed: readonly string[],
): Promise<ParsedAcceptance | undefined> {
  const { needs } = governance;
  const { declared, node, signal, toolCalls } = attempt;
  const elsewhere = await filesElsewhere(governance, attempt, changed);
  // missingBefore is read while the state still holds the previous judgement; revise overwrites it
  // only after this one is back. The changed paths are joined to the run folder, those from
  // elsewhere are passed as they come.
  return judgeStep(
    (prompt) => needs.chat(prompt, signal),
    {
      ...{ node, output, toolCalls },
      request: needs.originalRequest,
      checklist: needs.checklist(),
      files: [...changed.map((path) => join(needs.runDir(), path)), ...elsewhere],
      declaredDeliverables: declared,
      runDir: needs.runDir(),
      upstreamFiles: upstreamFiles(governance, node.id),
      facts: needs.customerInputFacts(node),
      missingBefore: lackingBefore(governance, node.id),
    },
    { signal },
  );
}

/**
 * Stores the failure, then either sends the employee back or asks a person. With REVISION_ROUNDS
 * at 2, rounds 0 and 1 announce 1/2 and 2/2, and the third failed judgement finds rounds 2 and
 * opens the card.
 */
async function revise(
  governance: RunGovernance,
  attempt: NodeAttempt,
  said: string,
  parsed: ParsedAcceptance,
  rounds: number,
): Promise<DeliveryDecision> {
  const { state } = governance;
  const { id } = attempt.node;
  const failed = { missing: reasonsOf(parsed).slice(0, MAX_MISSING), advice: parsed.fixAdvice, at: Date.now() };
  state.lastAcceptance[id] = failed;
  // lackingBefore prefers the prior entry, so one left here would hide the failure just stored.
  delete state.priorAcceptance?.[id];
  if (rounds < REVISION_ROUNDS) {
    // Raised before persist, so that the saved state already includes this round.
    state.acceptanceReruns[id] = rounds + 1;
    governance.persist(true);
    const values = { p0: nameOf(attempt.node), n: rounds + 1, max: REVISION_ROUNDS, p1: listed(failed.missing) };
    governance.say(id, i18nMsg('「{p0}」没有通过验收，正在修改（{n}/{max}）：{p1}', values));
    return { action: 'continue', message: reviseMessage(failed) };
  }
  governance.persist(true);
  return askWhetherToAccept(governance, attempt, said, parsed, failed);
}

async function askWhetherToAccept(
  governance: RunGovernance,
  attempt: NodeAttempt,
  said: string,
  parsed: ParsedAcceptance,
  failed: FailedAcceptance,
): Promise<DeliveryDecision> {
  const { needs, state } = governance;
  const { node, signal } = attempt;
  const { choice, reply, unattended } = await askCard(needs, {
    ...{ cardId: node.id, nodeName: nameOf(node), source: 'acceptance_failed', signal },
    question: t('「{node}」改了 {n} 次，仍然没有通过验收。怎么处理？', { node: nameOf(node), n: REVISION_ROUNDS }),
    detail: lackingText(failed),
    options: GOVERNANCE_CONFIRM_OPTIONS.acceptance_failed,
    ...{ approveChoice: 'accept', rejectChoice: 'stop', textChoice: 'revise', textWhenApproved: false },
    unattended: { choice: 'accept', label: t('先按现有结果继续，留给你确认'), action: t('先按现有结果继续') },
  });
  // Comes before any choice is acted on: once the run has ended, the card's answer must neither
  // deliver nor redo anything.
  if (signal.aborted) return { action: 'fail', error: stoppedError() };
  if (choice === 'accept') {
    // To a person who says so, nothing is lacking.
    if (!unattended) delete state.lastAcceptance[node.id];
    // The first judgement and two revisions make 3.
    const verdict = makeVerdict(node.id, 'accepted_by_human', REVISION_ROUNDS + 1, Date.now(), parsed);
    return handOn(governance, attempt, unattended ? { ...verdict, unattended } : verdict, said);
  }
  // The round count stays at its limit, so if the next judgement fails too, the card comes back at
  // once without further automatic revisions.
  if (choice === 'revise') return { action: 'continue', message: reviseMessage(failed, reply) };
  if (choice === 'retry_node') {
    // A redo starts with a fresh count and so gets both revisions again. The last acceptance
    // stays, and its gaps go along in the feedback together with the person's reply.
    delete state.acceptanceReruns[node.id];
    await takeBackAttempt(governance, attempt);
    const feedback = [reply, lackingText(failed)].filter(Boolean).join('\n');
    return {
      action: 'fail',
      error: rerunError('redo', feedback, t('按你的选择重做「{node}」', { node: nameOf(node) })),
    };
  }
  // Reached by 'stop' and by any choice not handled above; it cancels the whole run, not just this
  // step.
  needs.cancelRun();
  return { action: 'fail', error: stoppedError() };
}

/** The result goes to the next steps, with what it is worth. */
export async function handOn(
  governance: RunGovernance,
  attempt: NodeAttempt,
  verdict: NodeVerdict,
  said: string,
  changed?: readonly string[],
): Promise<DeliveryDecision> {
  // accept passes the files it has already worked out; callers that leave them out have them
  // determined here.
  const files = changed ?? (await ownChanges(governance, attempt, said));
  // The same object, with its file list cut to the maximum, is both recorded and delivered, so the
  // two can't differ.
  const whole = files.length > 0 ? { ...verdict, files: files.slice(0, VERDICT_FILES_MAX) } : verdict;
  governance.recordVerdict(whole);
  return { action: 'deliver', meta: { verdict: whole } };
}

const mendMessage = (gaps: readonly AbnormalReason[]): string =>
  [
    t('交付之前还有几处要补。补好后重新给出这一步的完整交付：'),
    ...gaps.map(({ fix, reason }) => `- ${reason}\n  ${fix}`),
  ].join('\n');

/**
 * Without a remark or anything lacking, those parts are empty and filtered out, leaving only the
 * instruction.
 */
const reviseMessage = (failed: FailedAcceptance, remark = ''): string =>
  [
    t('这一步的结果还没有通过验收。在现有结果上修改，不要从头重做；改完后给出完整的交付。'),
    remark && t('按这条意见改：{remark}', { remark }),
    lackingText(failed),
  ]
    .filter(Boolean)
    .join('\n');

/**
 * Also serves as the card's detail and as redo feedback. Empty when there are neither gaps nor
 * advice.
 */
export const lackingText = ({ advice, missing }: Pick<FailedAcceptance, 'advice' | 'missing'>): string =>
  [
    missing.length > 0 && t('还缺：{p0}', { p0: missing.join('；') }),
    advice && t('建议：{advice}', { advice: headOf(advice, 1000) }),
  ]
    .filter(Boolean)
    .join('\n');
