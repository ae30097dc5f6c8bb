// Connectors on their way to another computer, and from there. What comes in never points at a secret that is stored here:
// its author could have it sent to himself.

import { randomBytes } from 'node:crypto';
import { audit } from '../../base/log/auditTrail.ts';
import { redactSecrets } from '../../base/log/redaction.ts';
import { isSecretish } from '../../base/secretish.ts';
import type { ConnectorSecretStore } from '../../core/accounts/secretStore.ts';
import { CONNECTOR_SECRET } from './connectorSecrets.ts';
import type { ConnectorsService } from './connectorsService.ts';
import { type ConnectorDef, connectorSecretRefs, normalizeConnectorDef } from './definition/connectorDef.ts';
import { rewriteSecretRefs } from './definition/secretFields.ts';

export interface ConnectorExport {
  readonly def: ConnectorDef;
  /** By the names to which the definition refers, in the clear: only for files that are encrypted as a whole. */
  readonly secrets: Readonly<Record<string, string>>;
}

export interface ConnectorImport {
  /** "kept": there is one with this id, which stays. */
  readonly status: 'kept' | 'installed' | 'overwritten';
  readonly id: string;
}

type Listed = Pick<ConnectorsService, 'list'>;
const chosen = (connectors: Listed, ids: readonly string[]): readonly ConnectorDef[] =>
  connectors.list().flatMap(({ def }) => (ids.includes(def.id) ? [structuredClone(def)] : []));

/** Whoever signs in on a service's page does so anew on the other computer. */
export function exportWithSecrets(
  connectors: Listed,
  secrets: Pick<ConnectorSecretStore, 'get'>,
  ids: readonly string[],
): readonly ConnectorExport[] {
  const items = chosen(connectors, ids).map((def) => {
    const refs = def.auth.kind === 'oauth' ? [] : connectorSecretRefs(def);
    const known = refs
      .map((ref) => [ref, secrets.get(ref)] as const)
      .filter((entry): entry is [string, string] => !!entry[1]);
    return { def, secrets: Object.fromEntries(known) };
  });
  if (items.length > 0) {
    const subject = items.map(({ def }) => def.id).join();
    audit({ actor: 'user', action: 'connector.secret.export', result: 'ok', subject });
  }
  return items;
}

/** For a file that anybody may read: keys that stand in the definition itself leave as references, too. */
export const exportDefs = (connectors: Listed, ids: readonly string[]): readonly ConnectorDef[] =>
  chosen(connectors, ids).map(withoutWrittenSecrets);

function withoutWrittenSecrets(def: ConnectorDef): ConnectorDef {
  const { transport } = def;
  const named = (texts: Readonly<Record<string, string>> = {}) =>
    Object.fromEntries(
      Object.entries(texts).map(([name, value]) => [name, isWritten(name, value) ? referenceFor(def.id, name) : value]),
    );
  if (transport.kind === 'http') {
    const url = URL.parse(transport.url);
    for (const name of url?.searchParams.keys().toArray() ?? []) if (isSecretish(name)) url?.searchParams.set(name, '');
    if (url) Object.assign(url, { username: '', password: '' });
    const headers = named(transport.headers);
    return {
      ...def,
      transport: { ...transport, url: url?.href ?? transport.url, ...(transport.headers && { headers }) },
    };
  }
  const args = transport.args.map((argument, at) => {
    const [, option = '', value = ''] = /^(--?[\w-]+=)(.*)$/s.exec(argument) ?? [];
    if (option) return isWritten(option, value) ? option + referenceFor(def.id, option) : argument;
    const before = transport.args[at - 1] ?? '';
    const name = /^--?[\w-]+$/.test(before) && !argument.startsWith('-') ? before : '';
    return isWritten(name, argument) ? referenceFor(def.id, name || 'secret') : argument;
  });
  return { ...def, transport: { ...transport, args, ...(transport.env && { env: named(transport.env) }) } };
}

/** By its name or by its look, such as an address with a password in it. */
const isWritten = (name: string, value: string) =>
  (isSecretish(name) || redactSecrets(value) !== value) && value !== '' && !value.includes('${');
const referenceFor = (id: string, name: string) => `\${secret:${importedSecretRef(id, name)}}`;

/** A new name under which nothing is stored yet. */
export function importedSecretRef(id: string, name = 'secret'): string {
  const word = name.replace(/^-+|=$/g, '').replace(/[^\w-]+/g, '_');
  // People see what follows the last dot.
  return `${CONNECTOR_SECRET}${id.slice(0, 20)}.${randomBytes(4).toString('hex')}.${word.slice(0, 20) || 'secret'}`;
}

/** The same connector with secrets of its own, by the names of those before. */
export function withFreshSecrets(def: ConnectorDef): {
  readonly def: ConnectorDef;
  readonly names: ReadonlyMap<string, string>;
} {
  const refs = connectorSecretRefs(def);
  const names = new Map(refs.map((ref) => [ref, importedSecretRef(def.id, ref.slice(ref.lastIndexOf('.') + 1))]));
  return { def: rewriteSecretRefs(def, names), names };
}

interface ImportNeeds {
  readonly connectors: Pick<ConnectorsService, 'assertSafeLaunch' | 'get' | 'save'>;
  readonly secrets: Pick<ConnectorSecretStore, 'delete' | 'set'>;
}

/** Every call of an imported connector is asked for: it runs somebody else's program. */
export function importConnector(
  { connectors, secrets }: ImportNeeds,
  input: unknown,
  values: Readonly<Record<string, unknown>>,
  { overwrite = false } = {},
): ConnectorImport {
  const given = normalizeConnectorDef(input, { allowEnvRefs: false });
  const { id } = given;
  const isKnown = connectors.get(id) !== undefined;
  if (isKnown && !overwrite) return { status: 'kept', id };
  const { def: fresh, names } = withFreshSecrets(given);
  const { toolAccess: _, toolApprovals: __, ...others } = fresh;
  const def: ConnectorDef = { ...others, approval: 'ask' };
  connectors.assertSafeLaunch(def, isKnown ? 'connector.update' : 'connector.add');
  const written: string[] = [];
  try {
    for (const [before, ref] of names) {
      const value = Object.hasOwn(values, before) ? values[before] : undefined;
      if (typeof value !== 'string' || value === '') continue;
      written.push(ref);
      secrets.set(ref, value);
    }
    connectors.save(def);
  } catch (error) {
    try {
      secrets.delete(...written);
    } catch {
      // The first error is the one that explains.
    }
    throw error;
  }
  const reason = `super-task-import${isKnown ? ':overwrite' : ''}`;
  audit({ actor: 'user', action: 'connector.import', result: 'ok', subject: id, reason });
  return { status: isKnown ? 'overwritten' : 'installed', id };
}
