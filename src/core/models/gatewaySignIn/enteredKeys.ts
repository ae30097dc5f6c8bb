// The API keys that people entered for providers to whose gateway they now sign in. A token takes a key's place wherever
// models read it; the key waits here, sealed, until its owner goes back to it.

import { jsonIn, record, text } from '../../../base/loose.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import type { SealedFields } from '../../accounts/sealedFields.ts';
import { ConnectorSecretStore } from '../../accounts/secretStore.ts';
import { type CredentialContext, mayHaveKey } from '../catalog/addresses.ts';

export class EnteredKeys {
  readonly #secrets: ConnectorSecretStore;
  /** Those of this run. */
  readonly #tokens = new Set<string>();

  constructor(scope: Pick<AccountScope, 'accountPath'>, sealedFields: Pick<SealedFields, 'seal' | 'open'>) {
    this.#secrets = new ConnectorSecretStore(scope, 'model-gateway-auth/api-keys.json', sealedFields);
  }

  isToken(value: unknown): boolean {
    return typeof value === 'string' && this.#tokens.has(value);
  }

  /** Before the token, or nothing, takes the place of what is stored. Fails when the key can't be kept. */
  makeRoom(token: string, { provider, apiKey, baseUrl }: CredentialContext): void {
    if (apiKey && apiKey !== token && !this.isToken(apiKey)) {
      this.#secrets.set(provider, JSON.stringify({ apiKey, baseUrl }));
    }
    if (token) this.#tokens.add(token);
  }

  /** The key that waits for this provider; empty when there is none for its present server. */
  waitingFor(provider: string, baseUrl: string): string {
    const kept = record(jsonIn(this.#secrets.get(provider) ?? ''));
    const key = { provider, apiKey: text(kept.apiKey), baseUrl: text(kept.baseUrl) };
    return mayHaveKey(key, baseUrl) ? key.apiKey : '';
  }

  forget(provider: string): void {
    this.#secrets.delete(provider);
  }
}
