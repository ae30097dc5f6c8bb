// The model that writes code: one of its own when people chose one, else the default model. And the models that the vendor
// recommends, fetched once.

import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { CodingModelState, CodingProvider, ModelOfProvider } from '../../../bridge/requests/models.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { isCustomLlmId } from '../catalog/providers.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import { fetchModelCatalog, rememberModelCatalog } from '../catalog/serverCatalog.ts';
import type { ResolvedBrain } from './brain.ts';
import type { CredentialSource } from './credentials.ts';
import { readModelSettings } from './modelSettings.ts';
import { usualBrain } from './roleBrain.ts';

/**
 * Both lengths count after trimming, and a value of exactly this length still passes.
 */
const MAX_PROVIDER = 120;
const MAX_MODEL = 200;

export class CodingModelFile {
  readonly #file: AccountFile<Partial<ModelOfProvider>>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    // The file is read through record, so what comes back still needs validSetting before use.
    this.#file = new AccountFile(scope, 'coding-model.json', record);
  }

  readCodingModel(): ModelOfProvider | undefined {
    // A stored setting that breaks the rules reads as none, and coding then follows the default
    // model.
    return validSetting(this.#file.read());
  }

  /** Without a model, coding follows the default one. */
  writeCodingModel(setting: ModelOfProvider | undefined): void {
    // An empty object stands for no choice: validSetting finds two empty texts in it and returns
    // undefined.
    this.#file.write(setting ?? {});
  }
}

/**
 * The one rule for reading and for writing. A provider can't contain a slash, since elsewhere both
 * parts are joined as "provider/model"; a model may contain one.
 */
function validSetting(stored: unknown): ModelOfProvider | undefined {
  const provider = text(record(stored).provider).trim();
  const model = text(record(stored).model).trim();
  const isValid =
    provider !== '' &&
    provider.length <= MAX_PROVIDER &&
    !provider.includes('/') &&
    model !== '' &&
    model.length <= MAX_MODEL;
  return isValid ? { provider, model } : undefined;
}

export interface CodingModelNeeds extends CredentialSource {
  readonly modelRegistry: Pick<ModelRegistry, 'getProviderStatus' | 'listPremiumProviders'>;
  readonly codingModel: CodingModelFile;
  readonly resolveBrainForRole: (roleId: string) => ResolvedBrain;
  readonly log: Log;
}

type UsableNeeds = Pick<CodingModelNeeds, 'appConfig' | 'modelRegistry'>;

/**
 * Decides whether a provider can be used now. The order matters: the default brain's provider
 * passes first, then channels are judged by their existence, then the others by a key or by the
 * registry's status.
 */
export function codingProviderUsable(
  { appConfig, modelRegistry }: UsableNeeds,
  provider: string,
  baseBrain: Pick<ResolvedBrain, 'provider'> | undefined,
): boolean {
  const id = provider.trim();
  if (!id) return false;
  // No key is looked for here, so the provider in use stays usable even when its key isn't among
  // the saved ones.
  if (id === baseBrain?.provider) return true;
  const { channels, keys } = readModelSettings(appConfig);
  // The answer for a channel ends here: a deleted one is unusable, even if a key is still saved
  // under its id.
  if (isCustomLlmId(id)) return channels.has(id);
  return keys.has(id) || modelRegistry.getProviderStatus()[id]?.configured === true;
}

export function registerCodingModelHandlers({ handle }: Registrar, needs: CodingModelNeeds): void {
  handle('CODING_MODEL_GET', () => codingModelState(needs));
  handle('CODING_MODEL_SET', (payload) => setCodingModel(needs, payload));
}

function codingModelState(needs: CodingModelNeeds): CodingModelState {
  const setting = needs.codingModel.readCodingModel();
  // Without a valid choice the property is absent, not undefined.
  return { providers: codingModelProviders(needs), ...(setting && { setting }) };
}

/**
 * Clears or stores the choice and answers with the new state, read back from the file. Both checks
 * come before the write, so a refused choice leaves the earlier one standing.
 */
function setCodingModel(needs: CodingModelNeeds, payload: Sent<'CODING_MODEL_SET'>): CodingModelState {
  const { codingModel, log } = needs;
  const provider = text(payload.provider).trim();
  const model = text(payload.model).trim();
  if (!provider || !model) {
    codingModel.writeCodingModel(undefined);
    log.info('coding-model', 'coding model cleared (follow default)');
    return codingModelState(needs);
  }
  // Being listed is enough: a provider that isn't configured yet can be chosen too.
  if (!codingModelProviders(needs).some((row) => row.provider === provider)) {
    throw new CodedError('PROVIDER_UNKNOWN', t('不认识的模型服务商：{p0}', { p0: provider }));
  }
  // The same rule as on reading: a model of 201 characters would otherwise be stored and then read
  // back as no choice.
  if (!validSetting({ provider, model }))
    throw new CodedError('MODEL_ID_TOO_LONG', t('模型 ID 太长，请检查后重新填写'));
  codingModel.writeCodingModel({ provider, model });
  log.info('coding-model', 'coding model set', { provider, model });
  return codingModelState(needs);
}

/**
 * Builds one row for each premium provider, then one for each custom channel. A channel has no
 * offered list, so its models are just those in use.
 */
export function codingModelProviders(needs: CodingModelNeeds): readonly CodingProvider[] {
  const { appConfig, modelRegistry } = needs;
  const { channels, models: saved } = readModelSettings(appConfig);
  const brain = usualBrain(needs.resolveBrainForRole);
  const row = (provider: string, name: string, offered: CodingProvider['models']): CodingProvider => {
    // The saved model and the default brain's one may be the same, and the set keeps it once. An
    // empty text stands for none and is dropped in the next step.
    const inUse = new Set([saved.get(provider) ?? '', brain?.provider === provider ? brain.model.trim() : '']);
    // With offered a and b, saved b and default c, only c is added, after the offered ones.
    const others = [...inUse].filter((id) => id !== '' && !offered.some((model) => model.id === id));
    const configured = codingProviderUsable(needs, provider, brain);
    return { provider, name, configured, models: [...offered, ...others.map((id) => ({ id }))] };
  };
  return [
    ...Object.entries(modelRegistry.listPremiumProviders()).map(([id, { name, models }]) =>
      row(
        id,
        name || id,
        models.map((model) => ({ id: model.id, name: model.name || model.id })),
      ),
    ),
    ...[...channels].filter(([id]) => isCustomLlmId(id)).map(([id, name]) => row(id, name || t('自定义通道'), [])),
  ];
}

export interface ModelCatalogNeeds {
  /** Absent, or empty, without an account service. */
  readonly serviceAuth?: { getApiBaseUrl(): string };
  /**
   * Asked once, at registration: a later change doesn't reach the catalog.
   */
  readonly isOfflineEdition: () => boolean;
  readonly log: Log;
}

/** The list is asked for once; without it, the built-in lists serve. */
export function registerModelCatalogHandlers({ handle }: Registrar, needs: ModelCatalogNeeds): void {
  const { isOfflineEdition, log, serviceAuth } = needs;
  const address = isOfflineEdition() ? '' : (serviceAuth?.getApiBaseUrl() ?? '');
  // The request starts now, not at the first question, and every answer shares this one promise.
  // Without an address nothing is fetched and the answer is null.
  const catalog = address ? fetchCatalog(address, log) : Promise.resolve(null);
  handle('MODEL_CATALOG_GET', () => catalog);
}

async function fetchCatalog(address: string, log: Log) {
  const catalog = await fetchModelCatalog(address);
  // Comes before the answer resolves, so whoever receives the list finds it remembered already. A
  // failed fetch is passed on as well.
  rememberModelCatalog(catalog);
  if (catalog) {
    const { version, providers } = catalog;
    log.info('model-catalog', '已取得服务端模型目录', { version, providers: Object.keys(providers).length });
  } else {
    log.warn('model-catalog', '服务端模型目录不可用，使用内置目录');
  }
  // Whoever asks gets null for a failed fetch, just as without an address.
  return catalog ?? null;
}
