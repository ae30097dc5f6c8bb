// Questions to the employee as the one who plans the helpers' work, apart from its own turn at the step.

import { NO_TOOLS } from '../../../../agent/contract.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { nameOf } from '../document/definition.ts';
import { marksOf } from '../engine/executors.ts';
import { dynamicRunUsage, NO_USAGE, usageIn } from './dynamicRun.ts';
import { scaleOutGuardrails } from './limits.ts';
import { collectShardOutcomes, resultText } from './outcomes.ts';
import type { Team } from './team.ts';

export async function askPlanner(team: Team, question: string): Promise<string> {
  const { step, helper, line, report, dynamicRun } = team;
  const { live, node } = step;
  const { roleName: role, persona, model } = helper;
  const title = nameOf(node);
  const shard = { index: 0, label: title, data: question };
  const stage = { type: 'agent', role, persona, toolsets: [NO_TOOLS], prompt: '', ...(model && { model }) } as const;
  line.signal.throwIfAborted();
  try {
    const run = dynamicRun({
      ast: { title, goal: title, stages: [stage] },
      vars: { shards: [shard] },
      guardrails: scaleOutGuardrails(1, 1, 1),
      signal: line.signal,
      approvalContext: { runId: live.run.id, nodeId: node.id },
      checkpointId: `plan-${crypto.randomUUID()}`,
      onCheckpoint: () => {},
      onProgress: () => {},
    });
    const record = await untilAborted(run, line.signal);
    report.addPlanning(dynamicRunUsage(record));
    const [answer] = collectShardOutcomes(record, [shard]);
    if (answer?.ok) return resultText(answer.output);
    throw new Error(answer?.error);
  } catch (error) {
    report.addPlanning(usageIn(marksOf(error).__dynamicUsage) ?? NO_USAGE);
    throw error;
  }
}

/** Where the work goes on without an answer. */
export async function askPlannerIfPossible(team: Team, question: string): Promise<string> {
  try {
    return await askPlanner(team, question);
  } catch {
    // The question was to make a good result better; only a stop counts.
    team.line.signal.throwIfAborted();
    return '';
  }
}
