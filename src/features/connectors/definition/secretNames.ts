// The agent knows a stored secret as a variable of its environment: its settings hold `${QUORVANE_SECRET_…}` where the
// definition says `${secret:…}`. The variable's name is the secret's, in hexadecimal digits.

import { CONNECTOR_SECRET_PREFIX } from '../../../../agent/contract.ts';
import { ENV_REF_RE, isSecretRef } from './connectorDef.ts';

export const secretEnvName = (ref: string): string =>
  CONNECTOR_SECRET_PREFIX + Buffer.from(ref).toString('hex').toUpperCase();

/** Nothing when the variable is none of ours. */
export function secretRefFromEnvName(name: string): string | undefined {
  if (!name.startsWith(CONNECTOR_SECRET_PREFIX)) return undefined;
  const ref = Buffer.from(name.slice(CONNECTOR_SECRET_PREFIX.length), 'hex').toString();
  return isSecretRef(ref) && secretEnvName(ref) === name ? ref : undefined;
}

export const variableReference = (ref: string): string => `\${${secretEnvName(ref)}}`;

/** As the agent's settings hold the text. */
export const withVariables = (value: string): string =>
  value.replace(ENV_REF_RE, (whole, inside: string) => {
    const ref = inside.startsWith('secret:') ? inside.slice('secret:'.length) : '';
    return isSecretRef(ref) ? variableReference(ref) : whole;
  });

/** And back. */
export const withSecretRefs = (value: string): string =>
  value.replace(ENV_REF_RE, (whole, inside: string) => {
    const ref = secretRefFromEnvName(inside);
    return ref === undefined ? whole : `\${secret:${ref}}`;
  });
