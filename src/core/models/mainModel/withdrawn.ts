// The platform may withdraw the model that everybody talks with. Then its standard one takes over, and people are told until
// they have seen it.

import { isFreeModel } from '../../../base/billing/spendGuard.ts';
import { getRestrictedBrand } from '../../../base/brand/current.ts';
import { record, text } from '../../../base/loose.ts';
import type { OneAtATime } from '../../../base/workQueue.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { ModelAutoSwitch } from '../../../bridge/requests/models.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { DEFAULT_RELAY_MODEL, FREE_RELAY_MODEL } from '../../accounts/cloudAddresses.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { resolveProviderCredential } from '../settings/credentials.ts';
import { type DefaultModelNeeds, setDefaultModel } from '../settings/defaultModel.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import { isSameModel, modelDisplayName } from './mainModel.ts';

export interface WithdrawnNeeds extends DefaultModelNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  /** Nothing when the service gave no list, which proves nothing. */
  readonly fetchUsableModelIds: (apiKey: string) => Promise<readonly string[] | null>;
  readonly oneAtATime: OneAtATime;
}

export class WithdrawnModel {
  readonly #needs: WithdrawnNeeds;
  /**
   * Keeps the last replacement until it is acknowledged. It lies in a file of the account, so the
   * notice doesn't depend on this object living on.
   */
  readonly #file: AccountFile<Partial<ModelAutoSwitch>>;

  constructor(needs: WithdrawnNeeds) {
    this.#needs = needs;
    this.#file = new AccountFile(needs.scope, 'model-auto-switch.json', record);
  }

  register({ handle }: Registrar): void {
    handle('MODEL_LAST_AUTO_SWITCH', () => {
      const { from, to } = this.#file.read();
      // Both names must be there; an emptied record therefore gives `null`, the same as no
      // replacement.
      return text(from) && text(to) ? { from: text(from), to: text(to) } : null;
    });
    handle('MODEL_ACK_AUTO_SWITCH', () => {
      this.#file.write({});
      return { ok: true };
    });
  }

  /**
   * Asks the service outside the queue, so that a slow answer holds up no other model change, and
   * enters the queue only to replace the model.
   */
  async replaceIfWithdrawn(): Promise<void> {
    const { appConfig, fetchUsableModelIds, oneAtATime } = this.#needs;
    const model = this.#platformModel();
    if (!model) return;
    const { apiKey } = resolveProviderCredential({ appConfig }, PLATFORM_CHANNEL_PROVIDER);
    const usable = apiKey ? await fetchUsableModelIds(apiKey) : null;
    // An empty list counts as no answer. Otherwise a service that returns nothing would cost
    // people their chosen model.
    if (!usable?.length || usable.some((id) => isSameModel(id, model))) return;
    // With `quorvane-free` and `quorvane-pro` in the list the successor is `quorvane-pro`; without
    // the standard model it is the free one.
    const successor = usable.includes(DEFAULT_RELAY_MODEL) ? DEFAULT_RELAY_MODEL : FREE_RELAY_MODEL;
    await oneAtATime(async () => {
      // Somebody may have chosen another one meanwhile.
      if (this.#platformModel() !== model) return;
      await setDefaultModel(this.#needs, { provider: PLATFORM_CHANNEL_PROVIDER, model: successor, auto: true });
      // Written only once the change has gone through, so a failed one announces nothing. `from`
      // is the old id, `to` a name for people.
      this.#file.write({ from: model, to: modelDisplayName(PLATFORM_CHANNEL_PROVIDER, successor) });
    });
  }

  /** Nothing when another provider answers, or the platform picks the model anyway. */
  #platformModel(): string | undefined {
    const { provider, model } = defaultModelRef(this.#needs.appConfig);
    const isChosen = provider === PLATFORM_CHANNEL_PROVIDER && model !== '' && !isFreeModel(model);
    // Under a restricted brand the model counts as not replaceable, so nothing is asked or
    // changed.
    return isChosen && !getRestrictedBrand() ? model : undefined;
  }
}
