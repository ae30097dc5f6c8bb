// Keeps secrets out of a file that anybody may open.

import { findSecretSpans } from '../../../base/log/redaction.ts';

/** They would change what the object is, not what it holds. */
export const FORBIDDEN_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);
export const CONFIG_MAX_DEPTH = 24;

const SECRET_KEY_NAMES = [
  ...['api key', 'secret', 'client secret', 'password', 'passwd', 'pwd', 'passphrase'],
  ...['token', 'access token', 'refresh token', 'auth token', 'id token', 'bearer', 'credentials?'],
  ...['authorization', 'cookies?', 'private key', 'access key id', 'secret access key', 'session key'],
];
const SECRET_KEY_RE = new RegExp(`^(?:x[ _-]?)?(?:${SECRET_KEY_NAMES.join('|').replaceAll(' ', '[ _-]?')})$`, 'i');

/** A deep copy without secrets, by name and by look. */
export function stripSecretsFromConfig(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return withoutSecrets(value);
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= CONFIG_MAX_DEPTH) return null;
  if (Array.isArray(value)) return value.map((item) => stripSecretsFromConfig(item, depth + 1) ?? null);
  const kept = Object.entries(value).filter(
    ([name, item]) => item !== undefined && !FORBIDDEN_KEYS.has(name) && !SECRET_KEY_RE.test(name),
  );
  return Object.fromEntries(kept.map(([name, item]) => [name, stripSecretsFromConfig(item, depth + 1)]));
}

/** What stands in for a value, such as "${variable}", is no secret. */
export function withoutSecrets(text: string): string {
  const spans = findSecretSpans(text).filter(({ start, end }) => !text.slice(start, end).includes('${'));
  return spans.reduceRight((rest, { start, end }) => `${rest.slice(0, start)}***${rest.slice(end)}`, text);
}
