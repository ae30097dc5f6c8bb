// Keeps the agent's own keys out of everything that it shows or stores.

const MIN_LENGTH = 8;
/** Servers on the user's own machine take any word for a key, such as "not-needed": files must go on saying it. */
const plainWords = /^[a-z]{1,15}(?:[-_ ][a-z]{1,15})*$/i;
/** Mail services give out passwords of sixteen letters for programs, some of them in fours. */
const inFours = /^[a-z]{4}(?: [a-z]{4}){3}$/i;
const MAX_WORDS = 24;
export const MASK = '***';

/** Replaces exactly these values: other text, the user's files above all, must stay as it is. */
export function secretMask(values: readonly (string | undefined)[]): (text: string) => string {
  const secrets = [...new Set(values)].filter((value) => value !== undefined && looksLikeKey(value)) as string[];
  return (text) => secrets.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
}

const looksLikeKey = (value: string) =>
  value.length >= MIN_LENGTH && (value.length > MAX_WORDS || !plainWords.test(value) || inFours.test(value));
