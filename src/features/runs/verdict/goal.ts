// Whether a run reached what was asked for: each demand has a step that did its work, and a model that sees the whole agrees.

import { list, text } from '../../../base/loose.ts';
import { clipMiddle, headOf } from '../../../base/texts/clip.ts';
import { type I18nMsg, i18nMsg } from '../../../base/texts/messages.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import { nodeOutcome } from '../../workflow/outcomes.ts';
import { externalDataRule, wrapExternalData } from '../../workflow/outsideData.ts';
import { criterionText, isUnmet } from '../acceptance/acceptance.ts';
import { section } from '../acceptance/excerpts.ts';
import { isHandoffCopy } from '../acceptance/fileNames.ts';
import { asWritten, inOne, joined } from '../acceptance/notes.ts';
import { ACCEPTANCE_REQUEST_MAX_CHARS } from '../governance/limits.ts';
import { detailOf, gateOf, isReady, type JudgedGate, nameIn, type VerdictInput } from './gate.ts';

const MAX_STEPS_CHARS = 24_000;
const MAX_FILES = 60;
const MAX_REASON = 500;

/**
 * Goes from what can be counted to what needs a judgement: open demands, then failed steps, then
 * the model. The first two return at once, so the model is asked only when neither found anything.
 */
export async function goalGate(input: VerdictInput, verdicts: readonly NodeVerdict[]): Promise<JudgedGate> {
  // Demands that were merely presumed can't fail a run, nor can those of a lower priority. Without
  // a checklist the list is empty, and the steps' verdicts count instead.
  const demands = (input.checklist?.items ?? []).filter(({ priority, presumed }) => priority === 'must' && !presumed);
  const open = demands.filter((item) => isOpen(input, verdicts, item));
  if (open.length > 0) {
    const details = open.map((item) => detailOf([i18nMsg('{p0} 没有做到：{p1}', { p0: item.id, p1: item.text })]));
    const summary = i18nMsg('{p0} 条必须做到的要求里，有 {p1} 条没有做到', { p0: demands.length, p1: open.length });
    // A step that serves two open demands stands here twice, and a demand without steps adds none.
    return { gate: gateOf(false, [summary], details), redo: open.flatMap(({ nodeIds }) => nodeIds) };
  }
  // Only a run without binding demands is measured by its steps. Where there are some, a failed
  // step doesn't close the gate here, but the model still reads its verdict.
  const failed = demands.length > 0 ? [] : verdicts.filter((verdict) => isBad(verdict));
  if (failed.length > 0) {
    const details = failed.map(({ nodeId, missing }) => {
      const values = { p0: nameIn(input, nodeId), p1: inOne(joined(missing.map(asWritten))) };
      return detailOf([i18nMsg('「{p0}」没有通过验收：{p1}', values)], nodeId);
    });
    const summary = i18nMsg('{n} 个步骤没有通过验收', { n: failed.length });
    return { gate: gateOf(false, [summary], details), redo: failed.map(({ nodeId }) => nodeId) };
  }
  // The same sentence serves an old run, a run without an opinion and one that the model approves.
  const reached =
    demands.length > 0 ? i18nMsg('{n} 条必须做到的要求都做到了', { n: demands.length }) : i18nMsg('每个步骤都完成了');
  // Nothing is known of an old run's steps: there is nothing to ask about.
  if (input.legacy) return { gate: gateOf(true, [reached], []), redo: [] };
  return judged(input, verdicts, demands, reached);
}

/**
 * Goes by the verdict alone, whereas `isReady` also looks at the state of the step.
 */
const isBad = (verdict: NodeVerdict) => ['failed', 'blocked'].includes(nodeOutcome(verdict));

/** A demand for which nobody looked for steps is left to the model. */
function isOpen(input: VerdictInput, verdicts: readonly NodeVerdict[], { id, nodeIds }: RequirementItem): boolean {
  // No steps and not listed in `uncovered` means that nobody looked. If the id is listed, somebody
  // looked in vain, and the demand is open unless a ready step claims it.
  const isUnplanned = nodeIds.length === 0 && !input.checklist?.uncovered?.includes(id);
  const isClaimed = verdicts.some(
    ({ nodeId, coveredItems }) => coveredItems.some((item) => item.includes(id)) && isReady(input, nodeId),
  );
  // One ready step is enough: a demand planned for steps a and b, with a failed and b ready, isn't
  // open.
  return !isUnplanned && !isClaimed && !nodeIds.some((nodeId) => isReady(input, nodeId));
}

async function judged(
  input: VerdictInput,
  verdicts: readonly NodeVerdict[],
  demands: readonly RequirementItem[],
  reached: I18nMsg,
): Promise<JudgedGate> {
  const prompt = goalPrompt(input, verdicts, demands);
  // A call that fails is caught here and ends as a reply without an opinion does, so the gate
  // never throws because of the model.
  const ask = async () => opinionIn(await input.judgeGoal(prompt).catch(() => ''));
  // The second question is put only when the first gave no opinion, with the same prompt. A clear
  // "not met" is an opinion and isn't asked again.
  const opinion = (await ask()) ?? (await ask());
  if (!opinion) {
    // What could be counted has passed by now, so a silent model doesn't fail the run. The summary
    // says that its judgement is lacking.
    return { gate: gateOf(true, [reached, i18nMsg('（这次没能请模型总评）')], []), redo: [] };
  }
  const { met, reason, unmet, redo } = opinion;
  // The reason is kept for a passed gate too, after whatever is unmet.
  const details = [...unmet, reason].filter((said) => said !== '').map((said) => detailOf([asWritten(said)]));
  // Steps that the model names although it is content are dropped; nothing is done again for a
  // goal that was reached.
  return { gate: gateOf(met, [met ? reached : i18nMsg('总评认为还没有达到目标')], details), redo: met ? [] : redo };
}

function opinionIn(reply: string) {
  const found = objectInReply(reply);
  // `met` is the one field that must be there, as a real boolean. {"met": "true"} counts as no
  // opinion and leads to the second question; missing texts don't.
  if (typeof found?.met !== 'boolean') return undefined;
  const texts = (value: unknown) => list(value).map((entry) => headOf(text(entry).trim(), MAX_REASON));
  return {
    met: found.met,
    reason: headOf(text(found.reason).trim(), MAX_REASON),
    unmet: texts(found.unmet),
    redo: texts(found.redo),
  };
}

function goalPrompt(
  input: VerdictInput,
  verdicts: readonly NodeVerdict[],
  demands: readonly RequirementItem[],
): string {
  const { workflow, request, deliverables, humanDecisions } = input;
  // `||` and not `??`: a request of mere spaces also falls back to the name of the workflow.
  const asked = clipMiddle(request?.trim() || workflow.name, ACCEPTANCE_REQUEST_MAX_CHARS);
  const steps = verdicts.map((verdict) => stepText(verdict, nameIn(input, verdict.nodeId))).join('\n');
  // Copies for handing over are taken out before the cut, so they don't use up the 60 places.
  const results = deliverables.filter((path) => !isHandoffCopy(path)).slice(0, MAX_FILES);
  const material = [
    section('request', asked),
    section('demands', demands.map(({ id, text }) => `${id} ${text}`).join('\n')),
    section('decisions', humanDecisions.join('\n')),
    section('steps', clipMiddle(steps, MAX_STEPS_CHARS)),
    section('results', results.join('\n')),
  ];
  // The rule about outside data and the instructions precede the wrapped material, because
  // requests, decisions and findings are texts of others and could read like orders. The field
  // names in the reply format are those that `opinionIn` reads: change both together.
  return [
    '[task:goal-judge]',
    'Several employees worked on a request, step by step, and all steps are done. Judge whether the whole reached what was asked for.',
    externalDataRule(),
    '',
    'Reply with one JSON object and nothing else:',
    '{"met": boolean, "reason": string, "unmet": [string], "redo": [step id]}',
    '- "met": false only when something that was asked for is plainly missing or wrong. Each step was judged on its own: trust those judgements unless they contradict the request.',
    '- What people decided meanwhile changes the request.',
    '- "reason": one sentence. "unmet": what is lacking, one sentence each. "redo": the steps that would have to be done again for it, as few as possible.',
    '- Write all texts in the language of the request.',
    '',
    wrapExternalData(material.filter(Boolean).join('\n'), 'run'),
  ].join('\n');
}

/**
 * The id leads the line because `redo` in the reply has to name steps by it. A skipped step may
 * read "n2 | Draft | skipped", then "  missing: report.docx" on a line of its own.
 */
const stepText = ({ nodeId, status, criteria, missing, notes = [] }: NodeVerdict, name: string): string =>
  [
    `${nodeId} | ${name} | ${status}`,
    ...criteria.map((criterion) => `  ${isUnmet(criterion) ? 'not met' : 'met'}: ${criterionText(criterion)}`),
    ...missing.map((finding) => `  missing: ${finding}`),
    ...notes.map((note) => `  note: ${note}`),
  ].join('\n');
