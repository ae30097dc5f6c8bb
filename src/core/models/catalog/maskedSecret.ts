// A stored secret as pages may show it: enough to recognise, too little to use.

const SHORTEST_WITH_ENDING = 12;

export function maskedSecret(secret = ''): string {
  if (secret === '') return '';
  return secret.length < SHORTEST_WITH_ENDING ? '••••' : `••••${secret.slice(-4)}`;
}

const SHORTEST_SECRET = 8;

/** What a provider said, fit to be shown: some repeat the key that they refuse. */
export const withMaskedSecret = (said: string, secret: string): string =>
  secret.length < SHORTEST_SECRET ? said : said.replaceAll(secret, maskedSecret(secret));
