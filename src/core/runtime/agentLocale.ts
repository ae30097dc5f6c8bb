// Tells the agent's service which language people read.

import { LOCALE_UNSUPPORTED, SERVICE_PATHS } from '../../../agent/contract.ts';
import { present, record, text } from '../../base/loose.ts';
import type { MainLocaleState } from '../../base/texts/mainLocale.ts';
import type { UiLocale } from '../../base/texts/uiLocale.ts';
import type { AgentLocaleResult } from '../../bridge/requests/app.ts';
import { YelvoApiClient } from './client.ts';
import type { YelvoApiProc } from './service.ts';
import { YelvoApiError } from './serviceError.ts';

export type LocaleService = Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken'>;

const TIMEOUT_MS = 10_000;

/** An agent that was installed earlier may lack the language: then it takes English. */
const agentLocaleFallback = (locale: UiLocale): UiLocale | undefined =>
  locale === 'zh-CN' || locale === 'en-US' ? undefined : 'en-US';

/**
 * Goes by the service's own error code, not by the status, so a time limit, a lost connection or
 * another refusal never leads to a second request in English.
 */
const isLocaleUnsupported = (error: unknown): boolean =>
  error instanceof YelvoApiError && error.errorCode === LOCALE_UNSUPPORTED;

/** Null while the service isn't ready. Fails when it can't be told. */
export async function syncAgentLocale(
  service: LocaleService | null | undefined,
  { locale, source }: MainLocaleState,
): Promise<AgentLocaleResult | null> {
  if (service?.getStatus() !== 'ready') return null;
  // The function itself is handed over, because the client asks for the token at each request, the
  // one in English included.
  const client = new YelvoApiClient({ baseUrl: service.getBaseUrl(), getBearerToken: service.getBearerToken });
  const pin = source === 'config';
  const requestedSource = pin ? 'user' : 'os';
  // Both attempts send the same pin and source and differ only in the language. The limit counts
  // for each, so two attempts can take up to 20 seconds.
  const tell = (told: UiLocale) =>
    client.post(SERVICE_PATHS.locale, { locale: told, pin, source: requestedSource }, TIMEOUT_MS);
  const answer = record(
    await tell(locale).catch((error) => {
      const other = agentLocaleFallback(locale);
      if (!other || !isLocaleUnsupported(error)) throw error;
      // Nothing catches a failure of this second request, so it reaches the caller.
      return tell(other);
    }),
  );
  const { uiFallback, uiLocale } = record(answer.systemPage);
  // `requestedLocale` stays the language that was wanted, even after English was told. `ok` holds
  // unless the answer says exactly false, while `restartDispatched` needs an exact true.
  return present({
    ok: answer.ok !== false,
    requestedLocale: locale,
    requestedSource,
    pinned: typeof answer.pinned === 'boolean' ? answer.pinned : pin,
    locale: text(answer.locale) || undefined,
    layer: text(answer.layer) || undefined,
    effectiveLocale: text(record(answer.effective).locale) || undefined,
    restartDispatched: answer.restartDispatched === true,
    systemPage: present({ uiLocale: text(uiLocale) || undefined, uiFallback: text(uiFallback) || undefined }),
  });
}
