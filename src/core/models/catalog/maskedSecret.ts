// A stored secret as pages may show it: enough to recognise, too little to use.

const SHORTEST_WITH_ENDING = 12;

export function maskedSecret(secret = ''): string {
  if (secret === '') return '';
  return secret.length < SHORTEST_WITH_ENDING ? '••••' : `••••${secret.slice(-4)}`;
}
