// Workflows: writing them and checking them before they are saved or run.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { BUILTIN_ROLES, inUiLanguage } from '../../features/conversations/roles/catalogue.ts';
import { isPmRoleId } from '../../features/conversations/roles/projectManager.ts';
import { cancelAllGenerations } from '../../features/workflow/generation/interjection.ts';
import { registerWorkflowWriting } from '../../features/workflow/generation/register.ts';
import { seatCapIn } from '../../features/workflow/seatCap.ts';
import type { CompanyData } from './companyData.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface WorkflowRuntimeNeeds extends Pick<RuntimeNeeds, 'handlers' | 'settings'> {
  readonly companyData: CompanyData;
  readonly modelCalls: LlmNeeds;
  readonly modelTiers: ModelTiers;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openWorkflows(needs: WorkflowRuntimeNeeds): void {
  const { companyData, handlers, modelCalls, modelTiers, settings, yelvoApiProc } = needs;
  settings.accountResets.onAccountReset(cancelAllGenerations);
  registerWorkflowWriting(handlers, {
    llm: modelCalls,
    // The project manager sums up at the end anyway.
    roles: () => BUILTIN_ROLES.filter(({ id }) => !isPmRoleId(id)).map(inUiLanguage),
    preflight: {
      ...companyData,
      dataService: () => yelvoApiProc,
      models: modelCalls,
      modelTiers,
      seatCap: () => seatCapIn(settings.appConfig),
    },
  });
}
