// Whether what a run left is sound: the data of its steps passed their last check, and the files that it was to make exist.

import { i18nMsg } from '../../../base/texts/messages.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import { asWritten, joined, listed } from '../acceptance/notes.ts';
import { isGovernedNode } from '../governance/governed.ts';
import { detailOf, gateOf, isSkipped, type JudgedGate, lostFiles, type VerdictInput } from './gate.ts';

/**
 * Looks at steps that ended as done and weren't skipped, so a step that failed outright adds
 * nothing to this gate. Besides the gate it returns the ids of the steps at fault, which
 * computeRunVerdict joins with those from the goal.
 */
export function qualityGate(input: VerdictInput): JudgedGate {
  const { workflow, dataChecks, nodeStates } = input;
  const done = workflow.nodes.filter(({ id }) => nodeStates[id] === 'done' && !isSkipped(input, id));
  // A step without an entry in dataChecks counts as sound, since nothing short of an explicit
  // false in ok is held against it.
  const wrong = done.filter(({ id }) => dataChecks[id]?.ok === false);
  const without = done
    .filter(isGovernedNode)
    .map((node) => ({ node, files: lostFiles(input, node) }))
    .filter(({ files }) => files.length > 0);
  const faults = [
    ...(wrong.length > 0 ? [i18nMsg('{n} 个步骤的数据没有通过核对', { n: wrong.length })] : []),
    ...(without.length > 0 ? [i18nMsg('{n} 个步骤缺少说好的文件', { n: without.length })] : []),
  ];
  const isFine = faults.length === 0;
  const gate = gateOf(isFine, isFine ? [i18nMsg('数据和文件都对得上')] : joined(faults), [
    ...wrong.map((node) => {
      const problems = joined((dataChecks[node.id]?.problems ?? []).map(asWritten));
      return detailOf([i18nMsg('「{p0}」的数据没有通过核对：', { p0: nameOf(node) }), ...problems], node.id);
    }),
    ...without.map(({ node, files }) =>
      detailOf([i18nMsg('「{p0}」没有交出 {p1}', { p0: nameOf(node), p1: listed(files) })], node.id),
    ),
  ]);
  // A step with both wrong data and a missing file stands in this list twice; the Set in
  // computeRunVerdict makes it one.
  return { gate, redo: [...wrong, ...without.map(({ node }) => node)].map(({ id }) => id) };
}
