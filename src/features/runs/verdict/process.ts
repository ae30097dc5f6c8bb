// Whether a run went the way it should: nothing was done outside that nobody meant, and no step was left out that others
// needed. What was settled because nobody answered is told, too.

import { type I18nMsg, i18nMsg } from '../../../base/texts/messages.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { GateDetail, VerdictGate } from '../../../bridge/requests/tasks.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';
import { producedVariables, referencesOf } from '../../workflow/document/variables.ts';
import { asWritten, joined } from '../acceptance/notes.ts';
import { GATE_DUPLICATE_CALL_MAX_RATIO, GATE_INFO_LOSS_MAX, GATE_OVERREACH_MAX } from '../governance/limits.ts';
import type { GovernanceFlag } from '../governance/state.ts';
import { detailOf, gateOf, isSkipped, lostFiles, skippedText, type VerdictInput } from './gate.ts';

export function processGate(input: VerdictInput, verdicts: readonly NodeVerdict[]): VerdictGate {
  const { gov, workflow } = input;
  const flagged = (code: string) => gov.flags.filter((flag) => flag.code === code);
  const overreach = flagged('external_unintended');
  const releases = flagged('unattended_release');
  const repeated = flagged('duplicate_call');
  const calls = verdicts.reduce((sum, { nodeId }) => sum + (gov.meters[nodeId]?.tools ?? 0), 0);
  const skipped = workflow.nodes
    .filter(({ id }) => isSkipped(input, id))
    .map((node) => ({ node, isLost: lostFiles(input, node).length > 0 }));
  const losses = skipped.filter(({ node, isLost }) => isLost || wasNeeded(input, node));

  const faults: I18nMsg[] = [
    ...(overreach.length > GATE_OVERREACH_MAX ? [i18nMsg('{n} 次没有要求的对外操作', { n: overreach.length })] : []),
    ...(losses.length > GATE_INFO_LOSS_MAX ? [i18nMsg('{n} 个被跳过的步骤后面还要用', { n: losses.length })] : []),
    // One call too many isn't worth a word, however short the run was.
    ...(repeated.length > Math.max(1, calls * GATE_DUPLICATE_CALL_MAX_RATIO)
      ? [i18nMsg('{n} 次重复的工具调用', { n: repeated.length })]
      : []),
  ];
  const remarks = releases.length > 0 ? [i18nMsg('{n} 处无人处理、按默认继续', { n: releases.length })] : [];
  const isFine = faults.length === 0;
  return gateOf(isFine, joined([...(isFine ? [i18nMsg('过程没有越权，也没有漏掉要用的步骤')] : faults), ...remarks]), [
    ...[...overreach, ...releases].map((flag) => flagDetail(input, flag)),
    ...skipped.map(({ node, isLost }) => detailOf(skippedText(input, node.id, nameOf(node), isLost), node.id)),
    ...(isFine ? [] : repeated.map((flag) => flagDetail(input, flag))),
  ]);
}

/** The run's own cards belong to no step. */
function flagDetail({ workflow }: VerdictInput, { nodeId, text }: GovernanceFlag): GateDetail {
  const node = workflow.nodes.find(({ id }) => id === nodeId);
  return node
    ? detailOf([i18nMsg('「{p0}」：{p1}', { p0: nameOf(node), p1: text })], nodeId)
    : detailOf([asWritten(text)]);
}

/** Another step reads its result. Whether a demand lacks it is a matter of the goal. */
function wasNeeded(input: VerdictInput, node: WorkflowNode): boolean {
  const given = producedVariables(node);
  return input.workflow.nodes.some((other) => {
    const didWork = other !== node && !isPmSummaryNode(other) && !isSkipped(input, other.id);
    return didWork && given.some((name) => referencesOf(other).has(name));
  });
}
