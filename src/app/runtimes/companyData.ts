// The company's data: who may use them and which models may see them is settled before agents start; pages are answered
// once the runtime service is there, which asks the databases.

import { present, record } from '../../base/loose.ts';
import { workflowScopeOf } from '../../core/approvals/workflowScope.ts';
import { DataAccessLog } from '../../core/company-data/accessLog.ts';
import { registerDataAccessAuditHandlers } from '../../core/company-data/commands.ts';
import { watchDataTools } from '../../core/company-data/dataTools.ts';
import { DataSourceGrants } from '../../core/company-data/grants.ts';
import { residencyLoader } from '../../core/company-data/residency.ts';
import type { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import type { LocalDatabases } from '../../core/governance/localDatabases.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Derived from what openCompanyData returns, so a field added there also reaches CompanyDataNeeds
 * and, by the spread in answerCompanyData, the handlers.
 */
export type CompanyData = ReturnType<typeof openCompanyData>;

export function openCompanyData({
  account,
  ownEngine,
  residency,
  scope,
}: RuntimeNeeds & { readonly ownEngine: Pick<QuorvaneAgentEngine, 'onSession'> }) {
  // A function, not a value: the session is read again at each call, so somebody who signs in
  // after the start is seen by the grants without opening them anew.
  const currentUser = () => record(account.serviceAuth.readSession()?.user);
  const grants = new DataSourceGrants({ scope, currentUser });
  const accessLog = new DataAccessLog(scope);
  ownEngine.onSession((session) =>
    watchDataTools(session, accessLog, (sessionId) => {
      // A session that belongs to no workflow has no scope. The empty object keeps the
      // destructuring from throwing, and runId stays undefined.
      const { conversationId, nodeId, runId } = workflowScopeOf(sessionId) ?? {};
      // The run decides: with a runId the log gets run, node and conversation together, without
      // one it gets undefined, even if a conversation was known.
      return runId ? present({ runId, nodeId, conversationId }) : undefined;
    }),
  );
  return { accessLog, currentUser, grants, residency };
}

export interface CompanyDataNeeds extends RuntimeNeeds {
  readonly agentHome: () => string;
  readonly companyData: CompanyData;
  readonly localDatabases: LocalDatabases;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function answerCompanyData(needs: CompanyDataNeeds) {
  const { agentHome, companyData, desktop, handlers, localDatabases, settings, yelvoApiProc } = needs;
  const { appConfig, userSettings } = settings;
  const { writeUserConfigOverrides } = userSettings;
  registerDataAccessAuditHandlers(handlers, {
    ...companyData,
    localDatabases,
    yelvoApiProc,
    masking: { agentHome, appConfig, writeUserConfigOverrides },
    log: desktop.log,
  });
  // The loader gets a function that gives the service, which is null when this start has none.
  // Whoever calls residencyLoader has to bear that case.
  return { loadResidency: residencyLoader(() => yelvoApiProc) };
}
