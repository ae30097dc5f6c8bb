// Workflows: writing them, checking them before they are saved or run, and making tasks of a goal.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { BUILTIN_ROLES, inUiLanguage } from '../../features/conversations/roles/catalogue.ts';
import { isPmRoleId } from '../../features/conversations/roles/projectManager.ts';
import type { GoalNeeds } from '../../features/tasks/fromGoal/createTasks.ts';
import { registerTasksFromGoal } from '../../features/tasks/fromGoal/register.ts';
import { writtenPlans } from '../../features/tasks/fromGoal/writtenPlans.ts';
import { cancelAllGenerations } from '../../features/workflow/generation/interjection.ts';
import { registerWorkflowWriting } from '../../features/workflow/generation/register.ts';
import { seatCapIn } from '../../features/workflow/seatCap.ts';
import type { CompanyData } from './companyData.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Of what the goal commands need, the omitted parts are put together in openWorkflows from
 * modelCalls, the desktop's log and the settings, so callers don't pass them; scope comes in
 * through RuntimeNeeds instead.
 */
export interface WorkflowRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope' | 'settings'>,
    Omit<GoalNeeds, 'llm' | 'log' | 'roles' | 'scope' | 'seatCap'> {
  readonly companyData: CompanyData;
  readonly modelCalls: LlmNeeds;
  readonly modelTiers: ModelTiers;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openWorkflows(needs: WorkflowRuntimeNeeds): void {
  const { companyData, desktop, handlers, modelCalls, modelTiers, settings, yelvoApiProc } = needs;
  // A generation still running belongs to the account that began it, so a reset of the account
  // cancels them all.
  settings.accountResets.onAccountReset(cancelAllGenerations);
  // A function, so that the cap is worked out from the configuration at each call and not once at
  // start.
  const seatCap = () => seatCapIn(settings.appConfig);
  const writing = {
    llm: modelCalls,
    // The project manager sums up at the end anyway.
    roles: () => BUILTIN_ROLES.filter(({ id }) => !isPmRoleId(id)).map(inUiLanguage),
  };
  // The keys named after the spread win over any of the same name in companyData. The data service
  // may be null, and whoever calls dataService has to cope with that.
  const preflight = { ...companyData, dataService: () => yelvoApiProc, models: modelCalls, modelTiers, seatCap };
  registerWorkflowWriting(handlers, { ...writing, preflight });
  // The plans get the same roles, model calls and seat cap as the commands registered below, so
  // both work within the same limits.
  const plans = writtenPlans({ ...writing, seatCap });
  registerTasksFromGoal(handlers, { ...needs, ...writing, seatCap, writtenPlans: plans, log: desktop.log });
}
