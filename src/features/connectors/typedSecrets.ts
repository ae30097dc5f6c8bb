// Keys that people type right into a command or an address of a database are stored like all others: where one stood, a
// reference stays.

import { findSecretSpans, isSecretKeyName } from '../../base/log/redaction.ts';
import { isRecord, type Loose, list, record, text } from '../../base/loose.ts';
import { CONNECTOR_SECRET } from './connectorSecrets.ts';

const LONGEST_REF = 60;
/** `GIT_AUTHOR_EMAIL` holds none. */
const SECRET_ENDING = /(?:key|auth|session)$/i;

/** The connector as a form sends it, and what is to be stored of it, by name. */
export function withSecretsApart(input: unknown): {
  readonly connector: Loose;
  readonly secrets: Readonly<Record<string, string>>;
} {
  const connector = record(input);
  const transport = record(connector.transport);
  const known = JSON.stringify(connector);
  const secrets: Record<string, string> = {};

  const stored = (name: string, value: string) => {
    const wanted = `${CONNECTOR_SECRET}${text(connector.id)}.${name}`.slice(0, LONGEST_REF);
    let ref = wanted;
    for (let count = 2; known.includes(`{secret:${ref}}`) || Object.hasOwn(secrets, ref); count++) {
      ref = `${wanted}_${count}`;
    }
    secrets[ref] = value;
    return `\${secret:${ref}}`;
  };
  /** Only the secret itself goes: what stands around it is still needed. */
  const apart = (value: string, name = 'key') =>
    value.includes('${')
      ? value
      : findSecretSpans(value).reduceRight(
          (rest, { start, end }) => rest.slice(0, start) + stored(name, value.slice(start, end)) + rest.slice(end),
          value,
        );
  const argument = (value: string, before = '') => {
    const [, option = ''] = /^--?([\w-]+)$/.exec(before) ?? [];
    const isKey = isSecretKeyName(option) && !/^-|\$\{/.test(value) && value !== '';
    return isKey ? stored(option, value) : apart(value, /^--?([\w-]+)=/.exec(value)?.[1]);
  };
  /** Under such a name the whole value is one, however it looks. */
  const value = (name: string, given: string) =>
    (isSecretKeyName(name) || SECRET_ENDING.test(name)) && given !== '' && !given.includes('${')
      ? stored(name, given)
      : apart(given, name);
  const named = (values: unknown) =>
    Object.fromEntries(Object.entries(record(values)).map(([name, given]) => [name, value(name, String(given ?? ''))]));

  const { args, env, headers } = transport;
  const words = list(args).map((word) => String(word ?? ''));
  const changed = {
    ...transport,
    ...(args !== undefined && { args: words.map((word, at) => argument(word, words[at - 1])) }),
    ...(isRecord(env) && { env: named(env) }),
    ...(isRecord(headers) && { headers: named(headers) }),
  };
  return { connector: { ...connector, transport: changed }, secrets };
}
