// Connectors that plugin bundles bring. None takes the place of another, reads what is stored on this computer, or starts
// before somebody has switched it on.

import { CodedError } from '../../base/codedError.ts';
import { sanitizeMcpComponent } from '../../base/connectorToolNames.ts';
import { t } from '../../base/texts/translate.ts';
import type { ConnectorsService } from './connectorsService.ts';
import { type ConnectorDef, normalizeConnectorDef } from './definition/connectorDef.ts';
import { withFreshSecrets } from './transfer.ts';

type Service = Pick<ConnectorsService, 'addOfBundle' | 'assertSafeLaunch' | 'idsOfBundle' | 'list' | 'remove'>;

const refused = (message: string) => new CodedError('BUNDLE_CONNECTOR', message);

/** Writes nothing. Those that an older version of the bundle brought may be there. */
export function validateBundleConnectors(
  connectors: Service,
  bundleId: string,
  inputs: readonly unknown[],
): readonly ConnectorDef[] {
  const defs = inputs.map((input) => normalizeConnectorDef(input, { allowEnvRefs: false }));
  for (const def of defs) connectors.assertSafeLaunch(def, 'connector.add');
  const own = connectors.idsOfBundle(bundleId);
  const others = connectors.list().flatMap(({ def }) => (own.includes(def.id) ? [] : [def.id]));
  const taken = new Map(others.map((id) => [sanitizeMcpComponent(id), id]));
  const seen = new Set<string>();
  for (const { id } of defs) {
    const name = sanitizeMcpComponent(id);
    if (seen.has(name)) throw refused(t('插件包里有重复的连接器：{p0}', { p0: id }));
    seen.add(name);
    const other = taken.get(name);
    if (other !== undefined) {
      throw refused(t('插件包里的连接器「{p0}」与已有的「{p1}」冲突', { p0: id, p1: other }));
    }
  }
  return defs;
}

/** Gives their ids. */
export function installBundleConnectors(
  connectors: Service,
  bundleId: string,
  inputs: readonly unknown[],
): readonly string[] {
  const defs = validateBundleConnectors(connectors, bundleId, inputs).map((def) => withFreshSecrets(def).def);
  connectors.addOfBundle(bundleId, defs);
  return defs.map(({ id }) => id);
}

/** Of these, only what the bundle brought goes. */
export function removeBundleConnectors(connectors: Service, bundleId: string, ids: readonly string[]): void {
  for (const id of connectors.idsOfBundle(bundleId)) if (ids.includes(id)) connectors.remove(id);
}
