// Which platform models there are, what they cost, and which of them the account's key may call. The public list knows
// nobody: only the key's own list says what an account can use.

import { CodedError } from '../../../base/codedError.ts';
import { numeric, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { PublicModelPrice } from '../../../bridge/requests/billing.ts';
import { diagnose } from './diagnostics.ts';
import type { SignedInClient } from './signedInRequests.ts';

/**
 * Ages are measured with performance.now(), which a change of the system clock doesn't move.
 */
const PRICES_FRESH_MS = 30 * 60_000;
const USABLE_IDS_FRESH_MS = 5 * 60_000;
/** They stand for other models. */
const neverOffered: ReadonlySet<string> = new Set(['auto', 'quorvane-free']);

/**
 * The two caches live as long as the returned object and are shared by its methods. A plain
 * `fetchPublicModels` call also refreshes the prices that `fetchAvailableModels` uses, while the
 * usable ids are stored only by `currentUsableIds`.
 */
export function modelListOperations({ apiRequest, readSession, tokenWebRequest }: SignedInClient) {
  let prices: { readonly at: number; readonly models: readonly PublicModelPrice[] } | undefined;
  // Kept with the key they were asked for, since another key may call other models. The prices are
  // the same for everybody and need no such mark.
  let usableIds: { readonly at: number; readonly key: string; readonly ids: readonly string[] } | undefined;

  async function askUsableModelIds(bearer: string): Promise<string[]> {
    const { data } = record(await tokenWebRequest('GET', '/v1/models', { bearer }));
    if (!Array.isArray(data)) throw new Error(t('模型列表读取失败，请稍后重试'));
    return data.map((entry) => text(record(entry).id)).filter((id) => id !== '');
  }

  async function askPublicModels(): Promise<PublicModelPrice[]> {
    const reply = await apiRequest('GET', '/api/pricing/public', { tokenWeb: true });
    // The rows come either under `items` or as the bare reply; the first of the two that is an
    // array is taken.
    const rows = [record(reply).items, reply].find(Array.isArray);
    if (!rows) throw new Error(t('模型列表读取失败，请稍后重试'));
    const models = rows.map(parsePrice).filter(({ modelName }) => modelName !== '');
    // An empty list is returned but not kept, so the next call asks again instead of showing no
    // models for half an hour.
    if (models.length > 0) prices = { at: performance.now(), models };
    return models;
  }

  /** Nothing when there is no answer or an empty one, which proves nothing about a model. `strict` fails instead. */
  async function fetchUsableModelIds(apiKey: string, strict = false): Promise<string[] | null> {
    const key = apiKey.trim();
    // A blank key gives null without a request, even when `strict`.
    if (!key) return null;
    try {
      const ids = await askUsableModelIds(key);
      // With `strict` an empty list comes back as it is, so null then means only a blank key.
      return strict || ids.length > 0 ? ids : null;
    } catch (error) {
      diagnose('fetchUsableModelIds 失败:', error);
      if (strict) throw error;
      return null;
    }
  }

  /** Empty when there is no answer. `strict` fails instead. */
  async function fetchPublicModels(strict = false): Promise<readonly PublicModelPrice[]> {
    try {
      return await askPublicModels();
    } catch (error) {
      diagnose('fetchPublicModels 失败:', error);
      if (strict) throw error;
      return [];
    }
  }

  async function currentUsableIds(key: string): Promise<readonly string[]> {
    // Both must hold: the same key and an age under five minutes. After a switch to another key
    // the old ids are passed over even if they are seconds old.
    if (usableIds?.key === key && performance.now() - usableIds.at < USABLE_IDS_FRESH_MS) return usableIds.ids;
    // Strict, so a failure is thrown before the cache is touched and is never stored as "no
    // models".
    const ids = (await fetchUsableModelIds(key, true)) ?? [];
    usableIds = { at: performance.now(), key, ids };
    return ids;
  }

  return {
    fetchUsableModelIds,
    fetchPublicModels,

    /** The models for people to choose from: those that the account's key may call and that have a price. */
    async fetchAvailableModels(): Promise<PublicModelPrice[]> {
      const session = readSession();
      const key = session?.defaultApiKey;
      if (!key) throw new CodedError('ACCOUNT_KEY_MISSING', t('请先绑定Velmaro通道 Key'));
      const arePricesFresh = prices && performance.now() - prices.at < PRICES_FRESH_MS;
      // Asked side by side, and a failure of either fails the whole call: a list without prices or
      // without the key's ids would mislead.
      const [ids, models] = await Promise.all([
        currentUsableIds(key),
        arePricesFresh && prices ? prices.models : fetchPublicModels(true),
      ]);
      // The account may have changed during the requests, and the ids would then belong to the
      // earlier key. A renewed access token counts as a change too, so the caller is asked to try
      // again.
      const now = readSession();
      if (now?.accessToken !== session.accessToken || now.defaultApiKey !== key) {
        throw new CodedError('AUTH_ACCOUNT_CHANGED', t('登录状态刚刚发生了变化，请重试'));
      }
      // Only an explicit false hides a model; a row that doesn't mention `available` stays. With
      // the ids a and b and prices for b and c, only b is offered.
      return models.filter(
        ({ modelName, available }) => available !== false && !neverOffered.has(modelName) && ids.includes(modelName),
      );
    },
  };
}

/**
 * Never rejects a row. One without a usable name gets an empty `modelName`, by which
 * `askPublicModels` drops it.
 */
function parsePrice(stored: unknown): PublicModelPrice {
  const row = record(stored);
  const { available, vendorName, endpointTypes, enableGroups, discount } = row;
  return {
    modelName: text(row.modelName),
    available: typeof available === 'boolean' ? available : undefined,
    vendorName,
    inputPriceCnyPer1M: numeric(row.inputPriceCnyPer1M),
    outputPriceCnyPer1M: numeric(row.outputPriceCnyPer1M),
    cachedInputPriceCnyPer1M: numeric(row.cachedInputPriceCnyPer1M),
    pricePerRequestCny: numeric(row.pricePerRequestCny),
    modality: text(row.modality) || undefined,
    endpointTypes: Array.isArray(endpointTypes) ? endpointTypes : undefined,
    enableGroups: Array.isArray(enableGroups) ? enableGroups : undefined,
    discount,
  };
}
