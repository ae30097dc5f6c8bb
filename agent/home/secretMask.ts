// Keeps the agent's own keys out of everything that it shows or stores.

const MIN_LENGTH = 8;
export const MASK = '***';

/** Replaces exactly these values: other text, the user's files above all, must stay as it is. */
export function secretMask(values: readonly (string | undefined)[]): (text: string) => string {
  const secrets = [...new Set(values)].filter((value): value is string => (value?.length ?? 0) >= MIN_LENGTH);
  return (text) => secrets.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
}
