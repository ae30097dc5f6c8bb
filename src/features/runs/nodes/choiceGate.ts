// When an employee lays out several ways, a person picks one before anybody goes on with all of them or with the first. What
// was picked stands in front of the step's result, and the steps behind it follow it.

import { matchChoiceReply } from '../../../base/choices/answers.ts';
import {
  type ChoiceCandidate,
  type ChoiceGate,
  detectChoiceGate,
  hasExplicitChoiceRequest,
} from '../../../base/choices/gate.ts';
import { userDelegatedChoice } from '../../../base/choices/wishes.ts';
import { t } from '../../../base/texts/translate.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import { isDataContractNode } from '../../workflow/contract/contract.ts';
import {
  type HumanDecision,
  rerunError,
  type StepContext,
  type WorkflowExecutors,
} from '../../workflow/engine/executors.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import { reusableSuccessor } from '../../workflow/turns/sessionCarry.ts';
import type { CardFace } from '../cards/cardIo.ts';
import { raiseCard } from '../cards/raise.ts';
import type { Attempt } from './attempt.ts';
import type { RunParameters } from './runParameters.ts';

/** So many known options make it the same question again. */
const KNOWN_OPTIONS = 2;

/**
 * Returns the output that later steps get: unchanged when there is nothing to pick, with the
 * choice in front when a candidate was picked. A refusal leaves through an error that makes the
 * step run again.
 */
export const choiceGates =
  (attempt: Attempt, parameters: RunParameters): NonNullable<WorkflowExecutors['choiceGate']> =>
  async (output, step, park) => {
    const { nodeId, nodeName, signal } = step;
    // An answer from before the restart goes ahead of the checks below: the person has already
    // decided, so neither the skip rules nor settled titles may discard it.
    const answered = attempt.takeResumeChoice(nodeId);
    // Deleting the mark while reading it makes it count for this output alone; a rerun of the step
    // starts without it.
    const hasAsked = attempt.askedPerson.delete(nodeId);
    if (!answered && (hasAsked || choiceGateSkipped(attempt, step))) return output;
    const gate = detectChoiceGate(output);
    if (!gate || (!answered && isDecided(attempt, gate))) return output;
    const decision = answered ?? (await ask(attempt, step, gate, park));
    // The wait for a person can be long. If the run was stopped meanwhile, the decision must not
    // be applied.
    if (signal.aborted) throw stoppedError();
    // Comes before applyChoice, which may throw: what the reply says is learned even when the step
    // is done again.
    if (decision.reply) parameters.learn(nodeId, decision.reply);
    return applyChoice(attempt, { nodeId, nodeName, gate, decision, output });
  };

/**
 * With A, B and C settled, a new list of A, B and D has two known titles and isn't asked about,
 * while A, D and E has one and is.
 */
const isDecided = ({ decidedTitles }: Attempt, { candidates }: ChoiceGate) =>
  candidates.filter(({ title }) => decidedTitles.has(title)).length >= KNOWN_OPTIONS;

/**
 * True when nobody needs to be asked: no step follows, a project manager is on either side, a
 * confirmation comes next anyway, or people left the choice to the employees.
 */
function choiceGateSkipped(attempt: Attempt, { next, nodeId, roleId }: StepContext): boolean {
  if (!next || [next.roleId, roleId].some((role) => role !== undefined && isPmRoleId(role))) return true;
  const following = attempt.node(nodeId)?.next.map((id) => attempt.node(id)?.type) ?? [];
  if (following.includes('human_confirm')) return true;
  // The wish may stand in the message that started the run or in anything said since, so both are
  // searched together.
  const said = attempt.saidByPeople().map(({ words }) => words);
  return userDelegatedChoice([attempt.options.triggerMessage, ...said].join('\n'));
}

/** The employee asks which way to go, and a card will. Nothing when its question is another one. */
export function explicitChoiceRequest(attempt: Attempt, step: StepContext, output: string): ChoiceGate | undefined {
  // Uses the same skip rules as the gate, but takes neither the stored answer nor the mark of
  // having asked, so both are still there when the gate runs.
  if (!hasExplicitChoiceRequest(output) || choiceGateSkipped(attempt, step)) return undefined;
  if (isDataContractNode(attempt.node(step.nodeId)?.config)) return undefined;
  const gate = detectChoiceGate(output);
  return gate && !isDecided(attempt, gate) ? gate : undefined;
}

async function ask(
  attempt: Attempt,
  { nodeId, nodeName, signal }: StepContext,
  gate: ChoiceGate,
  park: () => Promise<void>,
): Promise<HumanDecision> {
  const successor = reusableSuccessor(attempt.options.workflow, nodeId);
  // Happens just when a person is asked; an output that passes the gate without a card leaves the
  // carried session alone.
  if (successor) attempt.sessions.drop(successor);
  // Parking must be complete before the card opens, as the answer may be long in coming.
  await park();
  // The node id serves as card id, and takeResumeChoice compares that same id after a restart.
  const answer = await raiseCard(attempt.options, { cardId: nodeId, nodeName, card: cardFor(nodeName, gate), signal });
  return typeof answer === 'boolean' ? { approved: answer } : answer;
}

function cardFor(nodeName: string, { candidates, recommendedIndex }: ChoiceGate): CardFace {
  const recommended = recommendedIndex === undefined ? undefined : candidates[recommendedIndex];
  // What is taken when nobody answers. With candidates A and B and B recommended it is B; with no
  // recommendation it is A.
  const usual = recommended ?? candidates[0];
  const values = { p0: nodeName, p1: candidates.length, n: candidates.length };
  return {
    question: recommended
      ? t('「{p0}」给出了 {p1} 个候选，推荐「{p2}」。请选一个，后面的步骤都按你选的做。', {
          ...values,
          p2: recommended.label,
        })
      : t('「{p0}」给出了 {p1} 个候选。请选一个，后面的步骤都按你选的做。', values),
    options: candidates.map(({ label }) => label),
    choices: candidates.map(({ label, recommended: isBest, summary, title }) => ({
      ...{ label, title, summary, recommended: isBest },
    })),
    source: 'choice_gate',
    approveLabel: t('选定并继续'),
    rejectLabel: t('都不要，按我的要求重做'),
    approveEffect: t('后续步骤都按你选的这一个做'),
    rejectEffect: t('带着你的要求重做这一步，再请你选'),
    unattended: {
      approved: true,
      selectedOption: usual?.label ?? '',
      label: recommended
        ? t('按推荐的「{p0}」继续', { p0: recommended.label })
        : t('没有推荐项，按第一个候选「{p0}」继续', { p0: usual?.label }),
      action: t('选「{p0}」', { p0: usual?.label }),
    },
  };
}

interface Choice {
  readonly nodeId: string;
  readonly nodeName: string;
  readonly gate: ChoiceGate;
  readonly decision: HumanDecision;
  readonly output: string;
}

/**
 * Three ways out: a candidate was picked, the person approved but left the choice to the
 * employees, or the step is done again.
 */
function applyChoice(attempt: Attempt, choice: Choice): string {
  const { decision, gate, nodeId, output } = choice;
  const { approved, selectedOption = '', unattended } = decision;
  const reply = decision.reply?.trim() ?? '';
  // The selected option is tried first, then the free reply, so typing the name of a candidate
  // works too. Without approval nothing is matched.
  const index = approved ? (matchChoiceReply(gate, selectedOption) ?? matchChoiceReply(gate, reply)) : undefined;
  const picked = index === undefined ? undefined : gate.candidates[index];
  const isLeftToUs = approved && !picked && userDelegatedChoice(reply);
  // Approval alone isn't enough: a reply that neither fits a candidate nor hands over the choice
  // is taken as feedback for a new attempt.
  if (!picked && !isLeftToUs) {
    const feedback = reply || t('这几个候选都不合适，请换个思路重新给出候选。');
    // Recorded before the throw, so that the refusal is in the transcript when the step starts
    // over.
    recordDecision(attempt, nodeId, t('都不要，请重做这一步：{p0}', { p0: feedback }));
    throw rerunError('human_revision', feedback, t('人工退回修改：{reply}', { reply: feedback }));
  }
  // Candidates that were passed over are settled as well, otherwise a later step that repeats the
  // list would raise the same question.
  for (const { title } of gate.candidates) attempt.decidedTitles.add(title);
  // A reply that merely repeats the chosen option holds no further wishes.
  const wishes = reply === selectedOption ? '' : reply;
  const note = picked ? noteOf(choice, picked, wishes) : '';
  const said = [picked?.label, wishes].filter(Boolean).join('\n');
  // When nobody was there, no utterance is made in the person's name; saidByPeople would otherwise
  // count it as theirs.
  if (!unattended) recordDecision(attempt, nodeId, note || reply, said);
  // A choice left to the employees has no note, so the output goes on as it was.
  return note ? `${note}\n\n${output}` : output;
}

function noteOf({ decision, gate, nodeName }: Choice, picked: ChoiceCandidate, wishes: string): string {
  // Set just when the person picked something other than the recommendation, to tell later steps
  // that it is off.
  const recommended = gate.candidates.find((candidate) => candidate.recommended && candidate !== picked);
  const values = { p0: nodeName, p1: gate.candidates.length, p2: picked.label };
  const lines = [
    decision.unattended
      ? t('【无人选择，按默认】在「{p0}」给出的 {p1} 个候选里，没有人选，按默认取：{p2}。后续步骤以它为准。', values)
      : t('【用户选定】在「{p0}」给出的 {p1} 个候选里，用户选定：{p2}。后续步骤一律以它为准。', values),
    recommended && t('（节点原先推荐的「{p0}」不采用。）', { p0: recommended.label }),
    wishes && t('补充要求：{p0}', { p0: wishes }),
    t('—— 选定内容原文 ——'),
    picked.raw,
  ];
  return lines.filter(Boolean).join('\n');
}

/** Every later step of the run hears it. `said`: the person's own words in it. */
function recordDecision(attempt: Attempt, nodeId: string, content: string, said = content): void {
  // `content` can hold the whole text of a candidate. `meta.said` keeps the person's part apart,
  // and saidByPeople prefers it.
  attempt.say(nodeId, { speakerId: 'user', speakerName: t('我'), kind: 'interjection', content, meta: { said } });
}
