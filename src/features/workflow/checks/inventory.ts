// What this device has of the company's data sources, as the runtime service tells. A question that fails is left out: no
// workflow is held up because the service can't be reached.

import { isRecord, list, record, text } from '../../../base/loose.ts';
import { masterRefOf, phoneOf } from '../../../core/accounts/userRecord.ts';
import type { DataSourceGrants } from '../../../core/company-data/grants.ts';
import { clientOf, type DataService } from '../../../core/company-data/service.ts';
import { type DbShareStatus, fetchDbShareStatus, sourcesOnceSharedToMe } from '../../../core/company-data/shares.ts';
import type { DataSourceInventory } from '../document/dataSources.ts';

const TIMEOUT_MS = 15_000;

export interface InventoryNeeds {
  readonly dataService: () => DataService | null;
  readonly grants: Pick<DataSourceGrants, 'noteSharedSources'>;
  /** Who is signed in. */
  readonly currentUser: () => unknown;
}

export async function loadDataSourceInventory(needs: InventoryNeeds): Promise<DataSourceInventory> {
  const client = clientOf(needs.dataService(), TIMEOUT_MS);
  if (!client) return {};
  const nothing = () => undefined;
  const [databases, erp, intranet, shares] = await Promise.all([
    client.get('/v1/db/sources').catch(nothing),
    client.get('/v1/erp/status').catch(nothing),
    // Its names may look like fields.
    client.getRaw('/v1/intranet-api/list').catch(nothing),
    fetchDbShareStatus(client),
  ]);
  const { sources } = record(databases);
  const { configured, enabled } = record(erp);
  const { apis } = record(intranet);
  const shared = shares?.sharedSources ?? [];
  if (shares) needs.grants.noteSharedSources(shared);
  const isConfigured = configured ?? enabled;
  return {
    ...(Array.isArray(sources) && { db: [...new Set([...list(sources).map((name) => text(name)), ...shared])] }),
    ...(shares && { revokedShared: revokedOf(shares, needs) }),
    ...(typeof isConfigured === 'boolean' && { erpConfigured: isConfigured }),
    ...(isRecord(apis) && { intranetApis: Object.keys(apis) }),
  };
}

/** Databases that the main account shared with this one until it took them back. */
function revokedOf({ sharedAuditLog, sharedSources }: DbShareStatus, { currentUser }: InventoryNeeds): string[] {
  const user = attempt(currentUser);
  const who = { me: phoneOf(user), master: masterRefOf(user), department: text(record(user).department) };
  return sourcesOnceSharedToMe(sharedAuditLog, who).filter((name) => !sharedSources.includes(name));
}

function attempt(read: () => unknown): unknown {
  try {
    return read();
  } catch {
    return undefined; // Then nobody is signed in.
  }
}
