// What the three gates of a run's verdict have in common: what they look at, and how they say what they found.

import { extname } from 'node:path';
import { text } from '../../../base/loose.ts';
import { containsHanText } from '../../../base/texts/hanText.ts';
import { type I18nMsg, i18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import type { RequirementChecklist } from '../../../bridge/requests/taskRequirements.ts';
import type { NodeStates } from '../../../bridge/requests/taskRuns.ts';
import type { GateDetail, VerdictGate } from '../../../bridge/requests/tasks.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../../workflow/document/definition.ts';
import { nodeOutcome } from '../../workflow/outcomes.ts';
import { DELIVERABLE_FILE, isHandoffCopy } from '../acceptance/fileNames.ts';
import { asWritten, inOne, joined } from '../acceptance/notes.ts';
import type { GovState } from '../governance/state.ts';

export interface VerdictInput {
  readonly workflow: Pick<WorkflowDefinition, 'name' | 'nodes'>;
  readonly gov: Pick<GovState, 'verdicts' | 'flags' | 'meters'>;
  /** The run was never governed: nothing is known of its steps. */
  readonly legacy: boolean;
  /** What the user asked for, as first given. */
  readonly request?: string | undefined;
  readonly checklist?: RequirementChecklist | undefined;
  readonly nodeStates: NodeStates;
  /** By step, the last check of the data that it handed in. */
  readonly dataChecks: Readonly<Record<string, { readonly ok: boolean; readonly problems: readonly string[] }>>;
  /** Paths of the run's results, each within its folder. */
  readonly deliverables: readonly string[];
  readonly humanDecisions: readonly string[];
  /** Asks the model one question. */
  judgeGoal(prompt: string): Promise<string>;
  readonly now?: () => number;
}

export interface JudgedGate {
  readonly gate: VerdictGate;
  /** Steps that are worth doing again. */
  readonly redo: readonly string[];
}

export const gateOf = (pass: boolean, summary: readonly I18nMsg[], details: readonly GateDetail[]): VerdictGate => ({
  ...{ pass, summary: renderI18nMsg(summary), details },
  ...(summary.length > 0 && { summaryI18n: summary }),
});

export const detailOf = (textI18n: readonly I18nMsg[], nodeId?: string): GateDetail => ({
  ...(nodeId !== undefined && { nodeId }),
  text: renderI18nMsg(textI18n),
  textI18n,
});

/** The step is done, and what it gave can be used. */
export const isReady = ({ gov, nodeStates }: VerdictInput, nodeId: string): boolean =>
  nodeOutcome(gov.verdicts[nodeId], nodeStates[nodeId]) === 'ready';

export const isSkipped = ({ gov }: VerdictInput, nodeId: string): boolean => gov.verdicts[nodeId]?.status === 'skipped';

/** `isLost`: a file that it was to make isn't there. */
export function skippedText({ gov }: VerdictInput, nodeId: string, name: string, isLost: boolean): I18nMsg[] {
  const missing = gov.verdicts[nodeId]?.missing ?? [];
  return [
    isLost ? i18nMsg('「{p0}」被跳过，交付物缺失', { p0: name }) : i18nMsg('「{p0}」被跳过', { p0: name }),
    ...(missing.length > 0 ? [i18nMsg('（{p0}）', { p0: inOne(joined(missing.map(asWritten))) })] : []),
  ];
}

export const nameIn = ({ workflow }: VerdictInput, nodeId: string): string =>
  nameOf(workflow.nodes.find(({ id }) => id === nodeId) ?? { id: nodeId });

/** Files that the step was to make and that nobody finds, as its plan names them. */
export function lostFiles({ deliverables }: VerdictInput, { config }: WorkflowNode): string[] {
  const results = deliverables.filter((path) => !isHandoffCopy(path)).map((path) => path.toLowerCase());
  return namedFiles(text(config?.deliverable)).filter((named) => {
    const [, stem = '', kind = ''] = /^(.*)(\.\w{1,3})\w*$/.exec(named.toLowerCase()) ?? [];
    // Chinese sentences run into the names in them; and the real name may have a date.
    const isVague = containsHanText(stem);
    return !results.some((path) => extname(path).startsWith(kind) && (isVague || path.includes(stem)));
  });
}

/** "（.docx）" names a kind of file, not a file. */
const namedFiles = (text: string): string[] =>
  Array.from(text.matchAll(new RegExp(DELIVERABLE_FILE, 'gi')), ([name]) => name).filter(
    (name) => !/[(（]\.\w+$/.test(name),
  );
