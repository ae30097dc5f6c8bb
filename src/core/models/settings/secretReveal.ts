// Shows a stored key in plain to whoever proves to be the computer's user. Every request is audited, refused ones too; the
// key itself reaches neither the audit trail nor the log.

import { existsSync } from 'node:fs';
import { audit } from '../../../base/log/auditTrail.ts';
import { record, text } from '../../../base/loose.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { SecretReveal } from '../../../bridge/requests/models.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { agentConfigPath, readQuorvaneConfigDocument } from '../agentHome/configFile.ts';
import { isProviderRef } from '../catalog/providers.ts';
import type { RequireLocalIdentity } from './localIdentity.ts';
import { DEFAULT_PROFILE, filled, readModelSettings } from './modelSettings.ts';

export interface SecretRevealNeeds {
  readonly appConfig: AppConfig;
  readonly agentHome: () => string;
  readonly requireLocalIdentity: RequireLocalIdentity;
  /** The key of a media service, by the name of its variable. */
  readonly revealMedia?: (agentHome: string, variable: string) => SecretReveal;
}

/**
 * The target comes from the request and is audited before it is checked, so its length in the
 * trail is bounded here.
 */
const MAX_TARGET = 64;

export async function revealSecret(needs: SecretRevealNeeds, request: Sent<'SECRET_REVEAL'>): Promise<SecretReveal> {
  // The first non-empty field counts, whatever the scope is: a request with both `provider` and
  // `slot` is looked up by its provider.
  const target = text(request.provider) || text(request.env) || text(request.slot);
  const entry = {
    actor: 'user',
    action: 'secret.view',
    subject: `${text(request.scope)}:${target.slice(0, MAX_TARGET)}`,
  };
  // Comes before any lookup, so a refused request doesn't even learn whether there is a key.
  const identity = await needs.requireLocalIdentity('secret-reveal');
  if (!identity.ok) {
    audit({ ...entry, result: 'deny', reason: identity.message });
    return { value: '', reason: 'IDENTITY_REQUIRED', message: identity.message };
  }
  const found = revealSecretInner(needs, text(request.scope), target.trim());
  const reason = [found.reason, `identity=${identity.method}`].filter(Boolean).join(' · ');
  // An empty value counts as a failure. A missing key after a confirmation is noted with the
  // reason `NOT_CONFIGURED · identity=confirm`, a shown one with `identity=confirm` alone.
  audit({ ...entry, result: found.value ? 'ok' : 'fail', reason });
  return found;
}

function revealSecretInner(needs: SecretRevealNeeds, scope: string, target: string): SecretReveal {
  const { appConfig, agentHome, revealMedia } = needs;
  // Holds for every scope, slots and variables included, and stands before the switch so that no
  // branch gets a name such as `../x`.
  if (!isProviderRef(target)) return { value: '', reason: 'BAD_REQUEST' };
  switch (scope) {
    case 'model-provider':
      return revealModelProvider(appConfig, target);
    case 'media':
      // Without `revealMedia` the answer is the same as for a key that isn't set.
      return revealMedia?.(agentHome(), target) ?? revealed(undefined);
    case 'aux-slot':
      return revealAuxSlot(agentHome(), target);
    default:
      return { value: '', reason: 'BAD_REQUEST' };
  }
}

const revealed = (value: string | undefined): SecretReveal =>
  value ? { value } : { value: '', reason: 'NOT_CONFIGURED' };

export function revealModelProvider(appConfig: AppConfig, provider: string): SecretReveal {
  const { keys, profiles } = readModelSettings(appConfig);
  const id = provider.toLowerCase();
  const standard = profiles.get(DEFAULT_PROFILE);
  const ofProfile = standard?.provider?.toLowerCase() === id ? standard.apiKey : undefined;
  // The saved keys go before the default profile's, first under the lower-case id and then as the
  // request spells it. For `OpenAI` that means `openai`, then `OpenAI`, then the profile if its
  // provider matches in any case.
  return revealed(keys.get(id) ?? keys.get(provider) ?? ofProfile);
}

/** The key of one of the agent's models for special tasks. */
export function revealAuxSlot(agentHome: string, slot: string): SecretReveal {
  // No file means that no key was ever set there; a file that is there but yields no settings is
  // reported as `READ_FAILED` below, so the two can be told apart.
  if (!existsSync(agentConfigPath(agentHome))) return revealed(undefined);
  const settings = readQuorvaneConfigDocument(agentHome);
  if (!settings) return { value: '', reason: 'READ_FAILED' };
  const slots = record(settings.auxiliary);
  // Own entries only: a slot called `toString` must not find what every object inherits.
  return revealed(Object.hasOwn(slots, slot) ? filled(record(slots[slot]).api_key) : undefined);
}
