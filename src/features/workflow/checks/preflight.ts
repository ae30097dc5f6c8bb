// Tells in one go what would stop a workflow, each with a way out, before it is saved or run. It changes nothing.

import { t } from '../../../base/texts/translate.ts';
import type { PreflightResult, WorkflowIssue } from '../../../bridge/requests/workflows.ts';
import type { ModelTiers } from '../../../core/models/tiers/tierState.ts';
import { compileCheckWorkflow } from '../document/compileCheck.ts';
import { collectDataSourceRefs } from '../document/dataSources.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowCompileError } from '../document/findings.ts';
import { unreadableSteps } from '../document/shape.ts';
import { type InventoryNeeds, loadDataSourceInventory } from './inventory.ts';
import { modelOfStep, type StepModelNeeds } from './stepModels.ts';

export interface PreflightNeeds extends InventoryNeeds {
  readonly models: StepModelNeeds;
  readonly modelTiers: Pick<ModelTiers, 'tierWarningsForWorkflow'>;
  /** How many employees may work on a workflow. */
  readonly seatCap: () => number;
}

export interface PreflightOptions {
  /** Variables that only the start of a run gives. */
  readonly runtimeVariables?: readonly string[];
}

export async function workflowPreflight(
  needs: PreflightNeeds,
  workflow: WorkflowDefinition,
  { runtimeVariables }: PreflightOptions = {},
): Promise<PreflightResult> {
  const seatCap = needs.seatCap();
  const isReadable = unreadableSteps(workflow.nodes).length === 0;
  const readsData = isReadable && collectDataSourceRefs(workflow).length > 0;
  const dataSources = readsData ? await loadDataSourceInventory(needs) : undefined;
  const found = compileCheckWorkflow(workflow, { seatCap, runtimeVariables, dataSources });
  return {
    ok: found.ok,
    seatCap,
    headcount: found.headcount,
    errors: found.errors.map(issueOf),
    warnings: [...found.warnings.map(issueOf), ...(isReadable ? tierWarnings(needs, workflow) : [])],
    canMergeRoles: found.errors.length > 0 && found.errors.every(({ code }) => code === 'headcount_over_cap'),
  };
}

const issueOf = ({ code, category, nodeId, message, fix }: WorkflowCompileError): WorkflowIssue => ({
  ...{ code, category, message, fix },
  ...(nodeId !== undefined && { nodeId }),
});

/** Steps whose tier is served by a model that did badly in its health check. */
function tierWarnings({ models, modelTiers }: PreflightNeeds, { nodes }: WorkflowDefinition): WorkflowIssue[] {
  try {
    const fix = t('到「流程库 → 模型档位」换一个体检通过的模型，或先给当前模型做一次体检');
    const issues = nodes.flatMap((node) =>
      modelTiers
        .tierWarningsForWorkflow([node], (step) => modelOfStep(models, step)?.model)
        .map((message) => ({ code: 'model_tier_health', category: 'authenticity', nodeId: node.id, message, fix })),
    );
    return [...new Map(issues.toReversed().map((issue) => [issue.message, issue])).values()].reverse();
  } catch {
    return []; // Nobody is kept from running a workflow by what can't be found out.
  }
}
