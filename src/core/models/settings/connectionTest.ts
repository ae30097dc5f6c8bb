// Tries a provider's settings with the smallest possible message, and says in one sentence how it went. Fields that the
// user left blank are taken from what is stored.

import { billingSituationFor } from '../../../base/billing/spendGuard.ts';
import { CodedError } from '../../../base/codedError.ts';
import { classifyError } from '../../../base/errors/classify.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { jsonIn, type Loose, record, text } from '../../../base/loose.ts';
import { isReasoningOnly } from '../../../base/modelHabits.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { TestResult } from '../../../bridge/requests/models.ts';
import {
  type CredentialContext,
  chatAddress,
  codingPlanAuthErrorText,
  codingPlanBaseUrlFor,
} from '../catalog/addresses.ts';
import { withMaskedSecret } from '../catalog/maskedSecret.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { listPremiumProviders } from '../catalog/registry.ts';
import { brainWire } from '../catalog/wire.ts';
import { type CredentialSource, keyRefusal, resolveProviderCredential, wantedAddress } from './credentials.ts';
import { addressProblem, enteredKeyIn, keyProblem } from './enteredValues.ts';
import { DEFAULT_PROFILE, filled, readModelSettings } from './modelSettings.ts';

/**
 * `unreachable` tells this limit in seconds, here 20. `testProvider` passes no other limit to
 * `ping`, so the sentence fits the wait.
 */
const TEST_TIMEOUT_MS = 20_000;
/**
 * `httpPostJson` throws an error with this message and `unreachable` knows it by the same text, so
 * both must use the constant.
 */
const TIMEOUT = 'timeout';

export interface HttpAnswer {
  readonly status: number;
  /** Nothing when the body is no JSON. */
  readonly json?: unknown;
  readonly raw: string;
}

export interface TestTarget extends CredentialContext {
  readonly model: string;
}

/**
 * Problems found beforehand are answered without any request. Failures while sending become a
 * result with `ok: false` instead of an exception.
 */
export async function testProvider(
  source: CredentialSource,
  request: Sent<'MODELS_TEST_PROVIDER'>,
): Promise<TestResult> {
  const target = targetOf(source, request);
  const stored = resolveProviderCredential(source, target.provider);
  const entered = enteredKeyIn(request.apiKey);
  // The order decides which sentence is shown first: missing fields, then the form of an entered
  // key. The stored key's refusal matters just when no key was entered, because the stored one
  // would then be sent to the address.
  const problem =
    whatIsMissing(target) ?? keyProblem(entered) ?? (entered ? undefined : keyRefusal(stored, target.baseUrl));
  if (problem) return { ok: false, message: problem };
  try {
    const answer = await ping(target);
    if (isReply(answer)) return { ok: true, message: t('连接正常，模型已回复') };
    return { ok: false, message: humanizeTestError(answer, target) };
  } catch (error) {
    return { ok: false, message: unreachable(error) };
  }
}

/** The address has just been entered: it is the first thing to look at. */
function unreachable(error: unknown): string {
  // The cause, when there is one, says more than the error around it. The timeout error has no
  // cause and is therefore looked at itself.
  const cause = error instanceof Error && error.cause ? error.cause : error;
  if (cause instanceof CodedError) return userFacingError(cause);
  if (record(error).message === TIMEOUT)
    return t('{seconds} 秒内没有回应，请检查接口地址和网络，或稍后再试', { seconds: TEST_TIMEOUT_MS / 1000 });
  return t('连接失败，请检查接口地址和网络');
}

/**
 * Each field falls back separately, so a user can try a new model with the stored key and address.
 */
function targetOf(source: CredentialSource, request: Loose): TestTarget {
  const provider = filled(request.provider) ?? '';
  const stored = resolveProviderCredential(source, provider);
  const address = wantedAddress(source, stored, request.baseUrl);
  const apiKey = enteredKeyIn(request.apiKey) || stored.apiKey;
  const { models, profiles } = readModelSettings(source.appConfig);
  const standard = profiles.get(DEFAULT_PROFILE);
  // The default profile's model may stand in just when that profile belongs to this provider;
  // otherwise the test would name another provider's model.
  const inUse = models.get(provider) ?? (standard?.provider === provider ? standard.model : undefined);
  // An address that was typed in beats the coding plan's, which beats the stored or public one.
  // The model goes from the entered one to the one in use, then the first in the registry, and at
  // last stays empty, which `whatIsMissing` reports.
  return {
    provider,
    apiKey,
    baseUrl: filled(request.baseUrl) ?? codingPlanBaseUrlFor(provider, apiKey, address) ?? address,
    model: filled(request.model) ?? inUse ?? listPremiumProviders()[provider]?.models[0]?.id ?? '',
  };
}

function whatIsMissing({ provider, baseUrl, model }: TestTarget): string | undefined {
  if (!provider) return t('请先选择模型服务商');
  if (!baseUrl) return t('请填写接口地址');
  return addressProblem(baseUrl) ?? (model ? undefined : t('请填写模型 ID'));
}

/** Sends the smallest possible message. The answer never holds the key. */
export async function ping(target: TestTarget, timeoutMs?: number): Promise<HttpAnswer> {
  const { provider, baseUrl, apiKey, model } = target;
  const body = {
    model,
    // A model that thinks first may need all of its answer for that.
    ...(!isReasoningOnly(model) && { max_tokens: 1 }),
    messages: [{ role: 'user', content: 'ping' }],
  };
  const answer = await httpPostJson(chatAddress(baseUrl, provider), brainWire(target).headers, body, timeoutMs);
  // A server may repeat the key in its answer. It is masked before parsing, and the JSON is read
  // again from the masked text, since the JSON that came along was parsed from the unmasked one.
  const raw = withMaskedSecret(answer.raw, apiKey);
  return { ...answer, json: jsonIn(raw), raw };
}

/** Web pages and relays also answer 200 to what they don't understand. */
function isReply({ status, json }: HttpAnswer): boolean {
  // One of the two lists must be there: `choices` as in chat completions, or `content` as in
  // message-style answers. A web page with status 200 has neither and goes on to
  // `humanizeTestError`.
  const { choices, content } = record(json);
  return status < 400 && (Array.isArray(choices) || Array.isArray(content));
}

/** Any answer counts, whatever its status. Fails with "timeout" when none comes. */
export async function httpPostJson(
  url: string,
  headers: Readonly<Record<string, string>>,
  body: Loose,
  timeoutMs = TEST_TIMEOUT_MS,
): Promise<HttpAnswer> {
  // The same signal covers the request and the reading of the body, so a server that starts to
  // answer and then stalls also runs into the limit.
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    // A key must not follow to another address.
    const request: RequestInit = { method: 'POST', headers, body: JSON.stringify(body), redirect: 'manual', signal };
    const answer = await systemFetch(url, request);
    const raw = await answer.text();
    return { status: answer.status, json: jsonIn(raw), raw };
  } catch (error) {
    // Once the signal has fired, whatever error came of it is replaced by the one that
    // `unreachable` recognises. Other errors pass unchanged.
    throw signal.aborted ? new Error(TIMEOUT) : error;
  }
}

export function humanizeTestError({ status, json, raw }: HttpAnswer, context: CredentialContext): string {
  // Gemini's answer is a list.
  const { error, message } = record(Array.isArray(json) ? json[0] : json);
  // Looks for the server's own words in `error.message`, then `message`, then a plain `error`.
  // `{"error":{"message":"bad key"}}` gives "bad key".
  const said = text(record(error).message) || text(message) || text(error);
  // Empty when the server said nothing, so the sentences below simply end without it.
  const tail = said && t('，{p0}', { p0: said.slice(0, 100) });
  const ofCodingPlan = codingPlanAuthErrorText(status, context);
  if (ofCodingPlan) return ofCodingPlan;
  // `testProvider` comes here with a status under 400 when the answer held no reply. A redirect
  // that wasn't followed ends here too.
  if (status < 400) return t('这个地址有回应，但不是模型接口。请检查接口地址，它常以 /v1 结尾');
  const isPlatform = context.provider === PLATFORM_CHANNEL_PROVIDER;
  // Asked before the branches for 401, 403 and 429, so that a recognised billing problem gets its
  // own notice instead of being told as a bad key or a rate limit.
  const ofBalance = billingSituationFor(`HTTP ${status} ${said}`, { velmaro: isPlatform, status });
  if (ofBalance) return ofBalance.notice.message;
  // The words count as well as the status: a 400 whose message is classified as `auth` is told as
  // a failed sign-in.
  if (status === 401 || status === 403 || classifyError(said).kind === 'auth') {
    return t('认证失败({p0})：API Key 无效或无权限{p1}', { p0: status, p1: tail });
  }
  if (status === 404) return t('端点不存在(404)：接口地址或模型名可能不对{p0}', { p0: tail });
  if (status === 429) return t('被限流(429)：稍后再试或检查额度');
  if (status >= 500) return t('服务端错误({p0}){p1}', { p0: status, p1: tail });
  if (said) return t('{p0}：{p1}', { p0: status, p1: said.slice(0, 120) });
  // Without a message in the JSON, the start of the raw body is the best hint left, for instance
  // the first 120 characters of an error page.
  return t('验证失败(HTTP {p0})：{p1}', { p0: status, p1: raw.slice(0, 120) });
}
