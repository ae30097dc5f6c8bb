// Connectors on a new device, with real files; only their programs are played.

import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { SealedFields } from '../../../core/accounts/sealedFields.ts';
import { ConnectorSecretStore } from '../../../core/accounts/secretStore.ts';
import { emptyDevice } from '../../../core/accounts/testing/homes.ts';
import { Governance } from '../../../core/governance/governance.ts';
import { parseRequirements } from '../../../core/governance/requirements.ts';
import { readQuorvaneConfigDocument } from '../../../core/models/agentHome/configFile.ts';
import { agentHome } from '../../../core/models/agentHome/testing/homes.ts';
import { type ConnectorsNeeds, ConnectorsService } from '../connectorsService.ts';
import type { TestResult } from '../connectorTest.ts';
import { ConnectorRecords } from '../records.ts';

const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };
export const transport = { kind: 'stdio', command: 'npx', args: ['-y', 'crm-mcp'] };
export const tools = (...names: string[]): TestResult => ({
  ok: true,
  tools: names.map((name) => ({ name, description: '' })),
});

export function openConnectors({
  home = agentHome(),
  device = emptyDevice(),
  ...more
}: Partial<ConnectorsNeeds> & Place = {}) {
  const scope = new AccountScope(device);
  scope.setActiveAccountKey('0123456789abcdef');
  const sealedFields = new SealedFields({ folder: device, secrets: noKeychain, log: silentLog });
  const secrets = new ConnectorSecretStore(scope, 'connectors/secrets.json', sealedFields);
  const governance = new Governance();
  let applied = 0;
  const connectors = new ConnectorsService({
    agentHome: () => home,
    records: new ConnectorRecords(scope),
    secrets,
    governance,
    builtinToolNames: new Set(['mcp_crm_terminal']),
    checkLaunch: ({ transport }) =>
      JSON.stringify(transport).includes('curl') ? { rule: 'download', reason: '会下载程序' } : undefined,
    toolPoisonRule: (_, description) => (description.includes('ignore') ? 'instruction' : undefined),
    testConnector: async () => tools('list_deals', 'send_offer', 'terminal'),
    applyToAgents: async () => {
      applied++;
    },
    log: silentLog,
    ...more,
  });
  const servers = () => (readQuorvaneConfigDocument(home)?.mcp_servers ?? {}) as Record<string, Loose>;
  const company = (rules: Loose) =>
    governance.applyCloudRequirements(parseRequirements({ rules }, 'company').requirements);
  const timesApplied = async () => {
    await connectors.whenApplied();
    return applied;
  };
  const level = (tool: string) => connectors.callPolicy(tool)?.decision;
  return { connectors, company, device, governance, home, level, scope, secrets, servers, timesApplied };
}

interface Place {
  readonly home?: string;
  readonly device?: string;
}
