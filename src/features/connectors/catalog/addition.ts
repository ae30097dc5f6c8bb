// Makes a connector of an entry of the market and the values that a person gives. Secrets are stored apart; the definition
// only refers to them.

import { sha256Hex } from '../../../base/digest.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ConnectorsService } from '../connectorsService.ts';
import { type ConnectorDef, normalizeConnectorDef } from '../definition/connectorDef.ts';
import type { CatalogField, ConnectorCatalogEntry } from './catalog.ts';
import { fillUrlPlaceholder, hasUrlPlaceholder } from './urlPlaceholder.ts';

type Values = Readonly<Record<string, string>>;

export interface CatalogConnector {
  readonly def: ConnectorDef;
  readonly secrets: readonly { readonly ref: string; readonly value: string }[];
  /** Labels of the fields whose value is missing or can't be used. */
  readonly missing: readonly string[];
}

const LONGEST_REF = 64;

export function connectorDefFromCatalog(entry: ConnectorCatalogEntry, values: Values): CatalogConnector {
  const { approval, fields, id, name, registry, transport } = entry;
  const given = fields.map((field) => ({
    field,
    value: (values[field.key]?.trim() || field.defaultValue?.trim()) ?? '',
  }));
  const missing = new Set(
    given
      .filter(({ field, value }) => (value === '' ? field.required : /[\r\n]/.test(value)))
      .map(({ field }) => field.label),
  );
  const filled = given.filter(({ field, value }) => value !== '' && !missing.has(field.label));
  const isStored = ({ secret, target }: CatalogField) => secret || target === 'auth';
  const written = filled.map(({ field, value }) => ({
    ...field,
    value: isStored(field) ? `\${secret:${secretRef(id, field)}}` : value,
  }));
  const of = (target: CatalogField['target']) => written.filter((field) => field.target === target);
  const named = (known: Values | undefined, target: 'env' | 'header') => ({
    ...known,
    ...Object.fromEntries(of(target).map(({ key, value }) => [key, value])),
  });

  let url = transport.kind === 'http' ? transport.url : '';
  for (const { key, label, value } of of('url')) {
    const next = fillUrlPlaceholder(url, key, value);
    if (next === null) missing.add(label);
    else url = next;
  }
  if (hasUrlPlaceholder(url)) for (const { label, target } of fields) if (target === 'url') missing.add(label);

  const args = transport.kind === 'stdio' ? transport.args : [];
  const token = written.find(({ target }) => target === 'auth');
  const def = {
    id,
    name,
    transport:
      transport.kind === 'http'
        ? { kind: 'http', url, headers: named(transport.headers, 'header') }
        : {
            kind: 'stdio',
            command: transport.command,
            args: args
              .map((argument) =>
                of('arg').reduce((text, { key, value }) => text.replaceAll(`{{${key}}}`, () => value), argument),
              )
              .filter((argument) => !hasUrlPlaceholder(argument)),
            env: named(transport.env, 'env'),
          },
    auth: token
      ? { kind: 'bearer', secretRef: secretRef(id, token) }
      : entry.auth === 'oauth'
        ? { kind: 'oauth', issuer: '' }
        : { kind: 'none' },
    // What nobody has looked at starts only once a person wants it to.
    enabled: registry?.verified ?? true,
    approval,
    startupTimeoutMs: transport.kind === 'stdio' ? 120_000 : 30_000,
    toolTimeoutMs: 60_000,
  };
  return {
    // While something is missing, the address may not be one yet.
    def: missing.size > 0 ? (def as ConnectorDef) : normalizeConnectorDef(def, { allowEnvRefs: false }),
    secrets: filled
      .filter(({ field }) => isStored(field))
      .map(({ field, value }) => ({ ref: secretRef(id, field), value })),
    missing: [...missing],
  };
}

/** Long names that only differ at their ends stay apart. */
function secretRef(id: string, { key, target }: Pick<CatalogField, 'key' | 'target'>): string {
  const ref = `connector:${target === 'auth' ? id : [id, key].map((part) => part.replace(/[^\w.-]/g, '-')).join(':')}`;
  return ref.length <= LONGEST_REF ? ref : `${ref.slice(0, LONGEST_REF - 9)}-${sha256Hex(ref).slice(0, 8)}`;
}

export type CatalogConnectors = Pick<ConnectorsService, 'get' | 'save' | 'setEnabled' | 'setSecret' | 'test'>;

/** Adds the connector and tries it. Gives what keeps it from working, in a sentence for people. */
export async function installConnector(
  connectors: CatalogConnectors,
  entry: ConnectorCatalogEntry,
  values: Values,
): Promise<string | undefined> {
  const { def, missing, secrets } = connectorDefFromCatalog(entry, values);
  if (missing.length > 0) return t('请填写「{p0}」', { p0: missing.join(t('、')) });
  connectors.save(def);
  for (const { ref, value } of secrets) connectors.setSecret(ref, value);
  // Somebody has to sign in first.
  if (def.auth.kind === 'oauth') return undefined;
  const { lastError, status } = await connectors.test(def.id);
  if (status === 'error') {
    return t('连接器没有连上：{reason}', { reason: userFacingError(lastError ?? '', t('请检查填写的内容和网络')) });
  }
  if (!def.enabled) connectors.setEnabled(def.id, true);
  return undefined;
}
