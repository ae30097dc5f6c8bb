// What traces keep of a text: its beginning, with secrets masked.

import { isSecretKeyName, redactSecrets } from '../../../base/log/redaction.ts';
import type { Loose } from '../../../base/loose.ts';

export const MAX_TEXT = 10_000;
/** Read beyond the cut, so that a secret which the cut goes through is known as one. */
const LOOK_AHEAD = 500;
const MAX_SCREENED = 500_000;

export function clip(value: unknown, max = MAX_TEXT): string {
  const text = textOf(value);
  const head = text.slice(0, max + LOOK_AHEAD);
  const masked = redactSecrets(head);
  const missing = text.length - head.length + Math.max(masked.length - max, 0);
  return missing > 0 ? `${masked.slice(0, max)}…[+${missing}]` : masked;
}

function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** Names of variables that are no content of the run. */
export const isBookkeeping = (name: string): boolean => name.startsWith('__');

export const clipVariable = (name: string, value: unknown, max: number): string =>
  isSecretByName(name, value) ? '***' : clip(value, max);

/** The names of variables that hold what looks like a secret. */
export function findSecretLeaks(variables: Loose): string[] {
  return Object.keys(variables).filter((name) => {
    if (isBookkeeping(name)) return false;
    const text = textOf(variables[name]).slice(0, MAX_SCREENED);
    return isSecretByName(name, variables[name]) || redactSecrets(text) !== text;
  });
}

const isSecretByName = (name: string, value: unknown): boolean =>
  typeof value === 'string' && value !== '' && isSecretKeyName(name);
