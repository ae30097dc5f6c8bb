// The models that a provider's endpoint offers, by its own list, so that nobody has to know their names.

import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { jsonIn, list, record, text } from '../../../base/loose.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import { defaultApiMode } from '../catalog/providers.ts';
import { brainWire } from '../catalog/wire.ts';
import { type CredentialSource, keyRefusal, resolveProviderCredential, wantedAddress } from './credentials.ts';
import { addressProblem, enteredKeyIn, keyProblem } from './enteredValues.ts';

const TIMEOUT_MS = 10_000;
/**
 * Applied after empty and repeated names are gone, so these don't use up places.
 */
const MAX_MODELS = 1000;

/** Fails when the endpoint tells none. */
export async function remoteModels(
  source: CredentialSource,
  { provider, baseUrl, apiKey }: Sent<'MODELS_FETCH_REMOTE'>,
): Promise<readonly string[]> {
  const id = text(provider);
  const stored = resolveProviderCredential(source, id);
  const address = wantedAddress(source, stored, baseUrl);
  const entered = enteredKeyIn(apiKey);
  // The address is checked first, then the typed key. Whether the stored key may go to this
  // address is asked only when none was typed, because a typed key takes its place in the request
  // below.
  const problem = addressProblem(address) ?? keyProblem(entered) ?? (entered ? undefined : keyRefusal(stored, address));
  if (problem) throw new CodedError('MODELS_NOT_LISTED', problem);
  const { headers } = brainWire({ provider: id, apiKey: entered || stored.apiKey });
  try {
    // A key must not follow to another address.
    const answer = await systemFetch(listAddress(address, id), {
      headers,
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    // The body is read before the status is looked at. A redirect, left unfollowed, is not `ok`
    // and so ends in the same refusal as an empty list; that one is thrown after the `try`, so the
    // `catch` doesn't wrap it a second time.
    const ids = modelsIn(jsonIn(await answer.text()));
    if (answer.ok && ids.length > 0) return ids;
  } catch (error) {
    throw new CodedError('MODELS_NOT_LISTED', userFacingError(error, notListed()));
  }
  throw new CodedError('MODELS_NOT_LISTED', notListed());
}

/**
 * A function, so that the text is translated when the failure happens and not when the module
 * loads.
 */
const notListed = () => t('这个接口没有提供模型列表，请手动填写模型 ID');

function listAddress(baseUrl: string, provider: string): string {
  // People may paste the full chat address: `/v1/chat/completions` becomes `/v1`, and the list is
  // asked for at `/v1/models`.
  const base = normalizeBaseUrl(baseUrl).replace(/\/chat\/completions$/, '');
  // For providers that speak the Anthropic protocol a base without a version at its end gets one:
  // `/anthropic` leads to `/anthropic/v1/models`, while `/v1` stays as it is and leads to
  // `/v1/models`. For others nothing is added.
  const isBare = defaultApiMode(provider) === 'anthropic_messages' && !/\/v\d+$/.test(base);
  return `${isBare ? `${base}/v1` : base}/models`;
}

/** Each service has a form of its own: `data`, `models` or the bare list, of records or names. */
function modelsIn(answer: unknown): readonly string[] {
  const { data, models } = record(answer);
  // The first form with entries wins, so an empty `data` doesn't hide a filled `models`.
  const found = [answer, data, models].map(list).find((entries) => entries.length > 0) ?? [];
  const ids = found.map((entry) => text(entry) || text(record(entry).id) || text(record(entry).name));
  // The prefix goes before duplicates do: `models/a` and `a` end up as one `a`. Entries without a
  // usable name have become empty strings by now and are dropped.
  return [...new Set(ids.map((id) => id.replace(/^models\//, '')).filter(Boolean))].slice(0, MAX_MODELS);
}
