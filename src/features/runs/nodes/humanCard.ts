// Puts a step's question before a person: whether it is right, or what its employee needs to know.

import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import type { ConfirmContext, WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import { humanConfirmUnattended } from '../../workflow/turns/unattended.ts';
import type { CardFace } from '../cards/cardIo.ts';
import { raiseCard } from '../cards/raise.ts';
import type { Attempt } from './attempt.ts';
import type { RunParameters } from './runParameters.ts';

export const humanCards =
  (attempt: Attempt, parameters: RunParameters): WorkflowExecutors['humanConfirm'] =>
  async (question, context) => {
    const { nodeId, nodeName, signal } = context;
    // The card is put together only when it is really raised, so the list of missing parameters is
    // as fresh as it can be.
    const ask = () => {
      const card = cardFor(attempt.node(nodeId), question, context, parameters.lackingAfter(nodeId));
      return raiseCard(attempt.options, { cardId: nodeId, nodeName, card, signal });
    };
    // An answer from before a restart is used up first, and then no card is raised. Only without
    // one does the step wait for a person.
    const decision = attempt.takeResumeChoice(nodeId) ?? (await ask());
    // A stop wins over a decision that came at the same time: it is neither learned from nor
    // returned.
    if (signal.aborted) throw stoppedError();
    // Only a person's own words may fill parameters. What was settled unattended is returned, but
    // nothing is learned from it.
    if (typeof decision === 'object' && !decision.unattended) {
      // The line break keeps option and reply apart, because a named value ends at the end of its
      // line. Option "A" with reply "城市：北京" gives two lines, and 北京 is read for 城市. A missing part
      // leaves no blank line.
      parameters.learn(nodeId, [decision.selectedOption, decision.reply].filter(Boolean).join('\n'));
    }
    return decision;
  };

function cardFor(
  node: WorkflowNode | undefined,
  question: string,
  context: ConfirmContext,
  lacking: readonly string[],
): CardFace {
  const { approveEffect, approveLabel, detail, options, rejectEffect, rejectLabel, requireComment } = context;
  const labels = { approveLabel, rejectLabel, approveEffect, rejectEffect };
  const source = sourceOf(node, context);
  // With nothing lacking this is false, which the filter below drops, so the card's detail stays
  // as the step gave it.
  const wanted =
    lacking.length > 0 &&
    t('后面的步骤还需要：{p0}。请写在回复里，例如「{p1}：……」。', { p0: lacking.join(t('、')), p1: lacking[0] });
  return present({
    ...{ question, options, source, requireComment },
    ...labels,
    detail: [detail, wanted].filter(Boolean).join('\n\n') || undefined,
    unattended: humanConfirmUnattended({ ...labels, source, question, node: node && asConfirm(node) }),
  });
}

/** Questions of the workflow itself, such as whether to take helpers, have answers of their own. */
function sourceOf(node: WorkflowNode | undefined, { approveLabel }: ConfirmContext): string | undefined {
  // `asConfirm` makes a `wait_until` step count as a confirmation here too.
  if (node && asConfirm(node).type === 'human_confirm') return 'human_confirm_node';
  // A card that brings its own approve label gets no source. Any other question outside a
  // confirmation step counts as the employee's.
  return approveLabel ? undefined : 'agent_request';
}

/** Whether what a step waits for has come, a person says, too: silence never does. */
const asConfirm = (node: WorkflowNode): WorkflowNode =>
  node.type === 'wait_until' ? { ...node, type: 'human_confirm' } : node;
