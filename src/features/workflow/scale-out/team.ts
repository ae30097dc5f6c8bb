// The helpers who share a step's work, and what they have in common.

import { numeric, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { nameOf, type Scalable } from '../document/definition.ts';
import type { WorkflowExecutors } from '../engine/executors.ts';
import { VARIABLE } from '../engine/run.ts';
import { modelFrom } from '../steps/modelTiers.ts';
import type { Step } from '../steps/stepContext.ts';
import { resolveNodeToolsets } from '../toolsets.ts';
import { LeadWatch } from './leadWatch.ts';
import { SCALE_OUT_PERSONA_MAX } from './limits.ts';
import { defaultVerifyGoal } from './questions.ts';
import { TeamReport } from './report.ts';
import type { TeamLine } from './steering.ts';

/** Asks the step's own employee; the answer is checked as the step demands. */
export type AskEmployee = (prompt: string, signal: AbortSignal) => Promise<string>;

export interface Team {
  readonly step: Step;
  readonly ask: AskEmployee;
  readonly scalable: Scalable;
  /** A model cut the task into sub-tasks; otherwise each helper gets a part of the data. */
  readonly isDecomposed: boolean;
  readonly line: TeamLine;
  readonly report: TeamReport;
  readonly lead: LeadWatch;
  readonly helper: Helper;
  /** Helpers at once. */
  readonly cap: number;
  /** What the second of two stages checks; without it there is one. */
  readonly verifyGoal: string | undefined;
  readonly dynamicRun: NonNullable<WorkflowExecutors['dynamicRun']>;
}

export interface Helper {
  readonly roleName: string;
  readonly persona: string;
  readonly toolsets: readonly string[];
  readonly model: string | undefined;
}

export const stagesOf = ({ verifyGoal }: Pick<Team, 'verifyGoal'>): number => (verifyGoal === undefined ? 1 : 2);

/** Who made the rows that helpers work on, where they come from outside. */
export const outsideSourceOf = ({ step, scalable }: Team): string =>
  text(record(step.live.variables[VARIABLE.external])[text(scalable.shardBy?.source)]);

export async function gatherTeam(step: Step, ask: AskEmployee, scalable: Scalable, line: TeamLine): Promise<Team> {
  const { live, node } = step;
  const { configuration } = live.home;
  const { dynamicRun } = live.executors;
  if (!dynamicRun) throw new Error('Helpers need somebody who runs them');
  const isDecomposed = scalable.shardBy?.by === 'decompose';
  if (isDecomposed && configuration.scaleOutTeamBoard !== false) {
    line.openBoard(`${live.run.id}_${node.id}`, live.executors);
  }
  const cap = Math.max(1, Math.min(live.seatCap, Math.floor(numeric(scalable.maxWorkers) ?? live.seatCap)));
  const isChecked = isDecomposed && configuration.scaleOutVerifyEach !== false;
  return {
    ...{ step, ask, scalable, isDecomposed, line, cap, dynamicRun },
    report: new TeamReport(step, cap),
    lead: new LeadWatch(),
    helper: await helperOf(step, line.board !== undefined),
    verifyGoal: text(scalable.verify?.goal).trim() || (isChecked ? defaultVerifyGoal() : undefined),
  };
}

async function helperOf({ live, node }: Step, hasBoard: boolean): Promise<Helper> {
  const { config = {} } = node;
  const { roleId, model, modelTier } = config;
  const { helperSpec, tierModel } = live.executors;
  const { roleName, persona } = (await helperSpec?.(roleId)) ?? { roleName: roleId || 'agent', persona: '' };
  const toolsets = resolveNodeToolsets(config, { name: nameOf(node), helper: true }) ?? [];
  return {
    roleName,
    persona: headOf(persona, SCALE_OUT_PERSONA_MAX),
    toolsets: [...new Set([...toolsets, ...(hasBoard ? ['collaboration'] : [])])],
    model: model || (modelTier ? await modelFrom(() => tierModel?.(modelTier)) : undefined),
  };
}
