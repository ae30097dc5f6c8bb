// Connectors that travel with tasks: they bring their secrets and start a program on the other side, so people see first
// what that is.

import { CodedError } from '../../../base/codedError.ts';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { isRecord, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ConnectorPreview } from '../../../bridge/requests/taskTransfer.ts';
import {
  type ConnectorDef,
  CTRL_RE,
  connectorSecretRefs,
  ENV_NAME_RE,
  HEADER_NAME_RE,
  normalizeConnectorDef,
} from '../../connectors/definition/connectorDef.ts';
import { connectorSecretFields, maskSecretArgs } from '../../connectors/definition/secretFields.ts';
import type { ConnectorExport } from '../../connectors/transfer.ts';
import { cleanText } from './clean.ts';
import type { PackagedConnector, SuperTaskPackage } from './package.ts';
import { FORBIDDEN_KEYS } from './secrets.ts';
import { SuperTaskTransferError } from './transferError.ts';

/**
 * Turns connectors into their packaged form, checks packaged ones that come in, and describes them
 * for people before an import. `validateConnector` has the definition checked first, because the
 * definition decides which secrets are looked at. Faults in the data surface as
 * `SuperTaskTransferError` of kind `invalid`, naming the connector. The previews work on
 * connectors already in a package and show masked values.
 */
const MAX_ENTRIES = 64;
const MAX_SECRET_LEN = 16 * 1024;
const MAX_VALUE_LEN = 16 * 1024;
/**
 * Unlike the pattern for plain text in `clean.ts`, it refuses tabs and line breaks too.
 */
const SECRET_CTRL_RE = /[\0-\x1f\x7f]/;

export const packagedConnector = ({ def, secrets }: ConnectorExport): PackagedConnector => ({
  def,
  secrets,
  ...(def.auth.kind === 'oauth' && { needsSignIn: true as const }),
});

/**
 * Only makes the error; the caller throws it.
 */
const invalid = (message: string) => new SuperTaskTransferError('invalid', message);

export function validateConnector(value: unknown): PackagedConnector {
  const { def: given, secrets, needsSignIn } = record(value);
  const def = definitionOf(record(given));
  const known = record(secrets);
  // Starts from the references in the definition, so secrets that nothing refers to are dropped. A
  // reference without a secret is left out rather than refused.
  const brought = connectorSecretRefs(def)
    .filter((ref) => Object.hasOwn(known, ref))
    .map((ref) => [ref, known[ref]] as const);
  // These checks are what justify the cast to strings below.
  for (const [ref, secret] of brought) {
    if (typeof secret !== 'string' || secret.length > MAX_SECRET_LEN || SECRET_CTRL_RE.test(secret)) {
      throw invalidEntry(def.id, ref);
    }
  }
  return {
    def,
    secrets: Object.fromEntries(brought) as Readonly<Record<string, string>>,
    ...(needsSignIn === true && { needsSignIn }),
  };
}

function definitionOf(given: Readonly<Record<string, unknown>>): ConnectorDef {
  // Only for messages here; the definition itself gets the id as it was given.
  const id = cleanText(given.id, 64);
  const transport = record(given.transport);
  // Done outside the `try`, so that an error about a single entry keeps its own message. Any kind
  // other than `http` is read as having `env`.
  const named =
    transport.kind === 'http'
      ? { headers: stringRecord(transport.headers, id, HEADER_NAME_RE) }
      : { env: stringRecord(transport.env, id, ENV_NAME_RE) };
  try {
    // Variables of the other computer are refused when it is installed, so that the rest of the file can still be used.
    return normalizeConnectorDef(
      { ...given, transport: { ...transport, ...named } },
      { allowEnvRefs: true, isKnown: true },
    );
  } catch (error) {
    // Other errors are not about the data, so they pass through unchanged.
    if (error instanceof CodedError) throw invalid(t('连接器「{id}」的配置格式不对', { id }));
    throw error;
  }
}

const invalidEntry = (id: string, key: string) =>
  invalid(t('连接器「{id}」的配置项「{key}」不合法', { id, key: cleanText(key, 64) }));

/**
 * Absent and empty both give undefined. One bad entry refuses the whole record instead of being
 * dropped. The patterns must not have the `g` flag, with which `test` would remember its position
 * between entries.
 */
export function stringRecord(
  value: unknown,
  id: string,
  names: RegExp,
  { longest = MAX_VALUE_LEN, refused = CTRL_RE } = {},
): Readonly<Record<string, string>> | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw invalid(t('连接器「{id}」的配置格式不对', { id }));
  const entries = Object.entries(value);
  // 64 entries pass, 65 don't.
  if (entries.length > MAX_ENTRIES) throw invalid(t('连接器「{id}」的配置项太多', { id }));
  for (const [key, entry] of entries) {
    const isSound = typeof entry === 'string' && entry.length <= longest && !refused.test(entry);
    if (!isSound || FORBIDDEN_KEYS.has(key) || !names.test(key)) throw invalidEntry(id, key);
  }
  return entries.length > 0 ? (Object.fromEntries(entries) as Readonly<Record<string, string>>) : undefined;
}

/** What each of them would start here, without its secrets. */
export const connectorImportPreviews = (
  { connectors = [] }: SuperTaskPackage,
  isKnown: (id: string) => boolean,
): readonly ConnectorPreview[] =>
  connectors.map(({ def, secrets, needsSignIn }) => {
    // Of the secrets, only whether there are any is passed on, never a value from `secrets`.
    // Command and address are redacted and arguments masked, since these may hold secrets as well.
    const { id, name, transport } = def;
    return {
      id,
      name,
      transport:
        transport.kind === 'stdio'
          ? { kind: 'stdio', command: redactSecrets(transport.command), args: maskSecretArgs(transport.args) }
          : { kind: 'http', url: redactSecrets(text(transport.url)) },
      hasSecrets: Object.keys(secrets).length > 0,
      secretFields: connectorSecretFields(def),
      ...(needsSignIn && { needsSignIn }),
      existsLocally: isKnown(id),
    };
  });
