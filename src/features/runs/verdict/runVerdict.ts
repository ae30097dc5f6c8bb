// What a finished run is worth: whether it reached its goal, went the way it should, and left sound results. People see it at
// the run's end, with the steps that are worth doing again.

import { present } from '../../../base/loose.ts';
import { type I18nMsg, i18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import type { NodeStates, NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { RunVerdict, VerdictGate } from '../../../bridge/requests/tasks.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { asWritten, inOne } from '../acceptance/notes.ts';
import { isGovernedNode } from '../governance/governed.ts';
import type { GovState } from '../governance/state.ts';
import { detailOf, type VerdictInput } from './gate.ts';
import { goalGate } from './goal.ts';
import { processGate } from './process.ts';
import { qualityGate } from './quality.ts';

export async function computeRunVerdict(input: VerdictInput): Promise<RunVerdict> {
  const { workflow, gov, legacy, now = Date.now } = input;
  const computedAt = now();
  // A governed step without a verdict drops out here, so the goal and process gates may get fewer
  // verdicts than there are governed steps.
  const verdicts = workflow.nodes.filter(isGovernedNode).flatMap(({ id }) => gov.verdicts[id] ?? []);
  const quality = qualityGate(input);
  // The one gate that is awaited, as it may put the question to a model through judgeGoal.
  const goal = await goalGate(input, verdicts);
  const process = processGate(input, verdicts);
  // Goal and quality may name the same step, and the Set keeps it once. Filtering the workflow's
  // nodes by it further down puts the ids in workflow order and lets through no id that the
  // workflow lacks.
  const redo = new Set([...goal.redo, ...quality.redo]);
  // One failed gate is enough to make the run unqualified. A legacy run still gets its three gates
  // filled in, but its overall stays not_applicable whatever they found.
  const isQualified = [goal.gate, process, quality.gate].every(({ pass }) => pass);
  return {
    overall: legacy ? 'not_applicable' : isQualified ? 'qualified' : 'unqualified',
    ...{ goal: goal.gate, process, quality: quality.gate, computedAt },
    suggestedRedoNodeIds: workflow.nodes.flatMap(({ id }) => (redo.has(id) ? id : [])),
  };
}

/** As the interface language now says it. */
export function verdictInWords(verdict: RunVerdict): RunVerdict {
  // Renders from the stored messages, not from the stored sentences. A summary or detail without a
  // message keeps the text it was saved with, and a gate that is absent stays undefined.
  const again = (gate: VerdictGate | undefined) =>
    gate && {
      ...gate,
      summary: gate.summaryI18n ? renderI18nMsg(gate.summaryI18n) : gate.summary,
      details: gate.details.map((detail) => (detail.textI18n ? detailOf(detail.textI18n, detail.nodeId) : detail)),
    };
  const { goal, process, quality } = verdict;
  // The reworded gates are laid over a copy, so overall, computedAt and the steps to redo stay as
  // they were judged.
  return { ...verdict, ...present({ goal: again(goal), process: again(process), quality: again(quality) }) };
}

/**
 * Holds message keys, not finished sentences: the wording is chosen when the line is rendered. The
 * Record type demands an entry for each possible overall.
 */
const OVERALL: Readonly<Record<RunVerdict['overall'], string>> = {
  qualified: i18nKey('总评：合格'),
  unqualified: i18nKey('总评：不合格'),
  pending: i18nKey('总评：还在评'),
  not_applicable: i18nKey('总评：这次运行没有逐步验收，不评'),
};

/** For the run's transcript: the whole, then a line for each gate. */
export function runVerdictNoteLines({ overall, goal, process, quality }: RunVerdict): I18nMsg[] {
  // A gate that the verdict lacks gives no line, so a note has between one and four lines.
  const gates = [
    [i18nMsg('目标'), goal],
    [i18nMsg('过程'), process],
    [i18nMsg('质量'), quality],
  ] as const;
  return [i18nMsg(OVERALL[overall]), ...gates.flatMap(([name, gate]) => (gate ? gateLine(name, gate) : []))];
}

/**
 * Prefers the message, which can still be translated, and falls back to the plain summary.
 */
const gateLine = (name: I18nMsg, { pass, summary, summaryI18n }: VerdictGate): I18nMsg =>
  i18nMsg('{mark} {p0}：{p1}', {
    mark: pass ? '✓' : '✗',
    p0: name,
    p1: summaryI18n ? inOne(summaryI18n) : asWritten(summary),
  });

/** What is known of each step. One without a judgement is told by what became of it. */
export function nodeVerdictMap(
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
  gov: Pick<GovState, 'verdicts'> | undefined,
  nodeStates: NodeStates,
): Record<string, NodeVerdict> {
  // Steps that aren't governed never get an entry, and neither does a governed one that has no
  // verdict and has not ended as done or failed.
  const known = nodes.filter(isGovernedNode).flatMap(({ id }) => {
    // A recorded verdict wins over the step's state; the placeholder fills the gap.
    const verdict = gov?.verdicts[id] ?? placeholder(id, nodeStates[id]);
    const notes = verdict?.notesI18n?.map((note) => renderI18nMsg(note));
    return verdict ? [[id, notes ? { ...verdict, notes } : verdict] as const] : [];
  });
  return Object.fromEntries(known);
}

function placeholder(nodeId: string, state: NodeStates[string] | undefined): NodeVerdict | undefined {
  // States other than done and failed, such as running, give undefined, and nodeVerdictMap then
  // leaves the step out.
  const status = state === 'done' ? 'not_checked' : state === 'failed' ? 'failed' : undefined;
  if (!status) return undefined;
  const nothing = { criteria: [], coveredItems: [], missing: [], offScope: [], unusedInputs: [], drift: false };
  // Zero attempts and a checkedAt of 0 show that no check took place.
  return { nodeId, status, attempts: 0, checkedAt: 0, ...nothing };
}
