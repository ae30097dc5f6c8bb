// The account's own model key. Every device and every edition arrives at the same one, and a key list that couldn't be
// read never leads to a second key. Besides it, the keys of other providers that the account service hands out.

import { list, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { fieldText } from '../userRecord.ts';
import { diagnose } from './diagnostics.ts';
import { AuthHttpError } from './errors.ts';
import type { RoundTrip, SignedInClient } from './signedInRequests.ts';
import { accountApiKey } from './tokenReply.ts';

export interface UserApiKeyEntry {
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl?: string;
  readonly model?: string;
  /** Milliseconds since 1970. */
  readonly expiresAt?: number;
}

const KEYS_PATH = '/api/tokens';

/**
 * The two variables below belong to one client and are never saved, so a new client starts without
 * them.
 */
export function accountKeyOperations(client: SignedInClient) {
  const { apiRequest, beginRoundTrip, readSession, requireBearer, tokenWebRequest, withRetryOn401 } = client;
  // The search under way and the token it began with. The token keeps a caller who has since
  // signed in as somebody else from being given the first account's key.
  let ensuring: { readonly accessToken: string; readonly key: Promise<string | null> } | undefined;
  /** The service has no such keys; it isn't asked again. */
  let userApiKeysUnsupported = false;

  // Reads the key list and makes a key only if that list was read and holds no usable one. An
  // error in either request is logged and gives null, so a later call can try again.
  async function findOrCreate({ session: { accessToken: bearer }, writeBack }: RoundTrip): Promise<string | null> {
    let key: string | null | undefined;
    let step = `GET ${KEYS_PATH} 失败（不新建，下次再试）:`;
    try {
      // `keyList` throws when it meets something other than a list, which jumps past the creation
      // below. That must stay so, or a broken reply would give the account a second key.
      key = pickAccountApiKey(keyList(await tokenWebRequest('GET', KEYS_PATH, { bearer })));
      if (!key) {
        // Changed before the request, so that the log names the one that failed.
        step = `POST ${KEYS_PATH} 失败:`;
        const body = { name: t('Quorvane Desktop 默认 Key'), unlimitedQuota: true, group: 'auto' };
        const created = record(await tokenWebRequest('POST', KEYS_PATH, { bearer, body }));
        // The new key may stand at the top, inside `data` or under `token`.
        key = accountApiKey(created.key ?? record(created.data).key ?? created.token);
      }
    } catch (error) {
      diagnose(step, error);
    }
    // `writeBack` refuses when the session has changed meanwhile. The key is then held back from
    // the caller too, as it belongs to the earlier session.
    return key && writeBack((saved) => ({ ...saved, defaultApiKey: key })) ? key : null;
  }

  return {
    /** Nothing when signed out or when the service can't be asked. `refresh` distrusts the saved key. */
    async ensureDefaultApiKey({ refresh = false } = {}): Promise<string | null> {
      const trip = beginRoundTrip();
      if (!trip) return null;
      const { accessToken, defaultApiKey } = trip.session;
      const saved = accountApiKey(defaultApiKey);
      if (saved && !refresh) return saved;
      // Also holds with `refresh`: a search under way for the same token is fresh enough to share.
      if (ensuring?.accessToken === accessToken) return ensuring.key;
      const started = { accessToken, key: findOrCreate(trip) };
      // Nothing is awaited between the check above and this line, so two calls can't both start a
      // search.
      ensuring = started;
      try {
        return await started.key;
      } finally {
        // Somebody else may have signed in and started a search of their own by now; that one must
        // stay.
        if (ensuring === started) ensuring = undefined;
      }
    },

    /** Never fails. */
    async fetchUserApiKeys(): Promise<UserApiKeyEntry[]> {
      if (userApiKeysUnsupported || !readSession()) return [];
      try {
        // The bearer is read inside the function, so a second attempt after a 401 uses the token
        // of that moment.
        const ask = async () => apiRequest('GET', '/api/user/api-keys', { bearer: requireBearer() });
        const reply = await withRetryOn401(ask);
        const { data, keys } = record(reply);
        // Takes the first list among the reply itself, `data` and `keys`.
        return list([reply, data, keys].find(Array.isArray)).flatMap(parseUserApiKey);
      } catch (error) {
        // Only a 404 stops further questions. After a timeout or a server error the flag stays
        // false and the next call asks again.
        userApiKeysUnsupported = error instanceof AuthHttpError && error.status === 404;
        diagnose(
          userApiKeysUnsupported
            ? '/api/user/api-keys 未实现，跳过自动注入（404），本次运行不再请求'
            : 'fetchUserApiKeys 失败:',
          error,
        );
        return [];
      }
    },
  };
}

function keyList(reply: unknown): readonly unknown[] {
  const keys = Array.isArray(reply) ? reply : (record(reply).data ?? record(reply).tokens ?? []);
  // An error and not an empty list, since `findOrCreate` answers an empty list by making a key.
  if (!Array.isArray(keys)) throw new Error('the reply holds no list');
  return keys;
}

/** The oldest key that is good for everything: the same answer wherever it is asked. */
export function pickAccountApiKey(keys: readonly unknown[], now = Date.now()): string | null {
  const usable = keys.map(record).flatMap((entry) => {
    // The default applies to a missing status only; null stays null and rules the key out below.
    const { status = 'enabled', unlimitedQuota, unlimited, deletedAt, expiredAt } = entry;
    const key = accountApiKey(text(entry.key) || entry.token);
    // Compared with true itself, so the text `'true'` doesn't count as unlimited.
    const isUnlimited = unlimitedQuota === true || unlimited === true;
    const isOver = Boolean(deletedAt) || (Boolean(expiredAt) && timeOf(expiredAt) <= now);
    if (!key || !isUnlimited || status !== 'enabled' || isOver) return [];
    return [{ key, createdAt: timeOf(entry.createdAt), id: fieldText(entry.id) || fieldText(entry._id) }];
  });
  // Keys with equal times are ordered by id, so the order in which the service lists them doesn't
  // matter. The list sorted here is a new one, and the caller's keeps its order.
  const [oldest] = usable.sort((one, other) => one.createdAt - other.createdAt || one.id.localeCompare(other.id));
  return oldest?.key ?? null;
}

/** A date that can't be read is later than every other. */
function timeOf(date: unknown): number {
  const time = Date.parse(text(date));
  // A finite number, so that two unreadable dates differ by 0 and the id decides.
  return Number.isNaN(time) ? Number.MAX_SAFE_INTEGER : time;
}

function parseUserApiKey(stored: unknown): UserApiKeyEntry[] {
  const entry = record(stored);
  const provider = fieldText(entry.provider) || fieldText(entry.providerId);
  const apiKey = fieldText(entry.apiKey) || fieldText(entry.key) || fieldText(entry.api_key);
  // An empty list makes `flatMap` drop the entry without disturbing the others.
  if (!provider || !apiKey) return [];
  // Milliseconds win over seconds when both are given. With neither the result is 0, and the
  // spread below then leaves the field out, just as it does for an empty `baseUrl` or `model`.
  const expiresAt = number(entry.expiresAt) || number(entry.expires_at) * 1000;
  const [baseUrl, model] = [text(entry.baseUrl) || text(entry.base_url), text(entry.model)];
  return [{ provider, apiKey, ...(baseUrl && { baseUrl }), ...(model && { model }), ...(expiresAt && { expiresAt }) }];
}
