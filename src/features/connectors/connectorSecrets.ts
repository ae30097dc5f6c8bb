// The secrets of connectors: stored sealed, known to agents as variables of their environment, and deleted with the last
// connector that uses them.

import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';
import type { ConnectorSecretStore } from '../../core/accounts/secretStore.ts';
import { isSecretRef } from './definition/connectorDef.ts';
import { secretEnvName } from './definition/secretNames.ts';

/** How names of secrets begin that belong to connectors alone. Others, such as those of media services, may be used too. */
export const CONNECTOR_SECRET = 'connector:';

/** What the agent's settings refer to. */
export function connectorSecretVariables(secrets: Pick<ConnectorSecretStore, 'get' | 'refs'>): Record<string, string> {
  const variables = secrets.refs().map((ref) => [secretEnvName(ref), secrets.get(ref)] as const);
  return Object.fromEntries(variables.filter((entry): entry is [string, string] => Boolean(entry[1])));
}

/** True when it is a new value. Fails when it can't be stored. */
export function storeSecret(secrets: Pick<ConnectorSecretStore, 'get' | 'set'>, ref: string, value: string): boolean {
  if (!isSecretRef(ref)) throw new CodedError('INVALID_CONNECTOR', t('凭据名称无效：{p0}', { p0: ref.slice(0, 64) }));
  if (secrets.get(ref) === value) return false;
  secrets.set(ref, value);
  return true;
}
