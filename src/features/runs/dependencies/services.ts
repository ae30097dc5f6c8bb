// How everybody who looks for what work lacks sees this computer, and changes it: cards of chats and steps of runs alike.

import { findOnPath } from '../../../base/programOnPath.ts';
import type { DataSourceGrants } from '../../../core/company-data/grants.ts';
import { readAgentEnv, upsertEnv } from '../../../core/models/agentHome/envFile.ts';
import type { DependencyServices } from '../../set-up/requirements/check.ts';
import type { ConnectorCheckNeeds } from '../../set-up/requirements/connectorCheck.ts';
import { type ConnectorOfferNeeds, ConnectorOffers } from '../../set-up/requirements/connectorOffers.ts';
import type { PackageCatalogItem } from '../../skills/market/catalog.ts';
import type { PackageHub } from '../../skills/market/packageHub.ts';
import { type InventoryNeeds, loadDataSourceInventory } from '../../workflow/checks/inventory.ts';

export interface DependencyServiceNeeds
  extends ConnectorOfferNeeds,
    Omit<ConnectorCheckNeeds, 'entryOf'>,
    Pick<DependencyServices, 'installPython' | 'mail'>,
    InventoryNeeds {
  readonly connectors: ConnectorOfferNeeds['connectors'] & ConnectorCheckNeeds['connectors'];
  readonly grants: InventoryNeeds['grants'] & Pick<DataSourceGrants, 'isSourceAllowed'>;
  readonly agentHome: () => string;
  readonly packageHub: Pick<PackageHub, 'cachedCatalog' | 'download' | 'listInstalled'>;
  /** Skills have come or gone. */
  readonly clearSkillFunnelCache: () => void;
}

/** What steps may ask for in their replies, besides what they turn out to lack. */
export interface StepServices extends DependencyServices {
  readonly offers: ConnectorOffers;
  /** Skills of the market that aren't here yet, as far as it has been read. */
  readonly offeredSkills: () => Promise<readonly PackageCatalogItem[]>;
  /** After a look at what it would do. Fails with a sentence for people. */
  readonly installSkill: (id: string) => Promise<void>;
}

export function createDependencyServices(needs: DependencyServiceNeeds): StepServices {
  const { agentHome, catalog, clearSkillFunnelCache, connectors, installPython, mail, packageHub, programs } = needs;
  return {
    ...{ connectors, installPython, mail, programs },
    offers: new ConnectorOffers(needs),
    entryOf: (id) => catalog().find((entry) => entry.id === id),
    hasEnv: (name) => Boolean(readAgentEnv(agentHome())[name] || process.env[name]),
    setEnv: (values) => void upsertEnv(agentHome(), values),
    hasCommand: (name) => findOnPath(name) !== null,
    platform: process.platform,
    dataSourceState: (name) => dataSourceState(needs, name),
    async offeredSkills() {
      const installed = new Set((await packageHub.listInstalled('skill').catch(() => [])).map(({ id }) => id));
      return (packageHub.cachedCatalog('skill')?.items ?? []).filter(({ id }) => !installed.has(id));
    },
    async installSkill(id) {
      await packageHub.download('skill', id);
      clearSkillFunnelCache();
    },
  };
}

/** Nothing is said against a source while nobody can tell which there are. */
async function dataSourceState(
  needs: DependencyServiceNeeds,
  name: string,
): Promise<'ready' | 'missing' | 'not_granted'> {
  const { db, erpConfigured, intranetApis } = await loadDataSourceInventory(needs);
  const places = [
    { key: `db:${name}`, isThere: db?.includes(name) },
    { key: `intranet_api:${name}`, isThere: intranetApis?.includes(name) },
    { key: 'erp:*', isThere: name === 'erp' ? erpConfigured : false },
  ];
  const found = places.find(({ isThere }) => isThere);
  if (found) return needs.grants.isSourceAllowed(found.key) ? 'ready' : 'not_granted';
  return places.some(({ isThere }) => isThere === undefined) ? 'ready' : 'missing';
}
