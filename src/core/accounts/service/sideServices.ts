// The account service's small offices: its official mail sender, news of solutions, feedback, the welcome survey and notes
// to the user.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { diagnose } from './diagnostics.ts';
import { sanitizeAuthUserMessage } from './errors.ts';
import type { SignedInClient } from './signedInRequests.ts';

export interface RelayMail {
  readonly to: readonly string[];
  readonly cc?: readonly string[];
  readonly bcc?: readonly string[];
  readonly subject: string;
  readonly text: string;
  readonly attachments?: readonly { readonly filename: string; readonly contentBase64: string }[];
}

const EVENTS_AT_ONCE = 50;
const NOTES_AT_ONCE = 30;
const MOST_NOTES = 100;

/**
 * Drops entries that aren't strings instead of converting them: ['a', 1] becomes ['a'].
 */
const texts = (value: unknown) => list(value).filter((one) => typeof one === 'string');

export function sideServiceOperations({ apiRequest, readSession, withRetryOn401 }: SignedInClient) {
  // Undefined when signed out; `submitFeedback` relies on that to send its request without an
  // account.
  const bearer = () => readSession()?.accessToken;
  const isSignedIn = () => Boolean(bearer());
  /** The token is read anew for each try. */
  const ask = (method: string, path: string, body?: unknown) =>
    withRetryOn401(async () => apiRequest(method, path, { bearer: bearer(), body }));
  // Being async, it turns the missing sign-in into a rejected promise, not a throw at the call.
  // Callers that want null or false instead check `isSignedIn` themselves and use `ask`.
  const askSignedIn = async (method: string, path: string, body?: unknown) => {
    if (!isSignedIn()) throw new CodedError('AUTH_TOKEN_INVALID', t('未登录'));
    return ask(method, path, body);
  };

  return {
    /** Never fails: tells what went wrong. The service counts these mails, so none is sent twice. */
    async relaySendMail(mail: RelayMail) {
      // Returned before any request is made; the code stands at the start of the message, since
      // the result has no field for it.
      if (!isSignedIn()) return { ok: false, message: `AUTH_REQUIRED: ${t('官方代发需要先登录账号')}` };
      try {
        // Only a literal true counts as sent. A reply such as { message: '…' } therefore gives ok
        // false together with the service's explanation.
        const { ok, messageId, accepted, notice, message } = record(await ask('POST', '/api/mail/send', mail));
        return present({
          ok: ok === true,
          messageId: text(messageId) || undefined,
          accepted: Array.isArray(accepted) ? accepted.map(String) : undefined,
          notice: text(notice) || undefined,
          message: text(message) || undefined,
        });
      } catch (error) {
        return { ok: false, message: messageOf(error) || t('官方通道发信失败') };
      }
    },

    /** Null when nobody can say. */
    async relayMailQuota() {
      if (!isSignedIn()) return null;
      try {
        const { used, limit, remaining } = record(await ask('GET', '/api/mail/relay-quota'));
        return { used: number(used), limit: number(limit), remaining: number(remaining) };
      } catch {
        return null;
      }
    },

    /** What administrators granted or withdrew since then. Null for every failure: whoever asks does so again. */
    async fetchSolutionEvents(since = '', limit = EVENTS_AT_ONCE) {
      if (!isSignedIn()) return null;
      // Without a cursor the spread adds nothing, so the query is just limit=50; with 'e5' it is
      // limit=50&since=e5.
      const query = new URLSearchParams({ limit: String(limit), ...(since && { since }) });
      try {
        const reply = record(await ask('GET', `/api/solutions/events?${query}`));
        // The cursor falls back to the one asked with, so a caller can store it after each page
        // without losing its place when the service names none.
        return present({
          events: list(reply.events),
          cursor: text(reply.cursor, since),
          hasMore: reply.hasMore === true,
          enabledSolutionIds: texts(reply.enabledSolutionIds),
          mandatorySolutionIds: texts(reply.mandatorySolutionIds),
          solutionCatalogVersion: text(reply.solutionCatalogVersion) || undefined,
          solutionUpdatePolicy: reply.solutionUpdatePolicy ? record(reply.solutionUpdatePolicy) : undefined,
        });
      } catch {
        return null;
      }
    },

    /** For the vendor's statistics only. */
    async reportSolutionInstall(receipt: object): Promise<boolean> {
      if (!isSignedIn()) return false;
      // Both outcomes are handled in one `then`, so a failed report resolves to false and never
      // rejects.
      return ask('POST', '/api/solutions/installs', receipt).then(
        () => true,
        () => false,
      );
    },

    /** Also without an account. Never fails. */
    async submitFeedback(feedback: object): Promise<{ ok: boolean; ticketId?: string; message?: string }> {
      try {
        // Goes straight to `apiRequest`, not through `ask`: no session is required here, and a 401
        // is not tried again with another token.
        const sent = await apiRequest('POST', '/api/feedback', { bearer: bearer(), body: feedback });
        const { ok, ticketId, message } = record(sent);
        // The opposite default of `relaySendMail`: a reply without `ok`, such as { ticketId: 'f1'
        // }, counts as received, and only an explicit false is a failure.
        return present({
          ok: ok !== false,
          ticketId: text(ticketId) || undefined,
          message: text(message) || undefined,
        });
      } catch (error) {
        diagnose('submitFeedback 失败:', messageOf(error));
        return { ok: false, message: sanitizeAuthUserMessage(error, t('提交失败，请稍后重试')) };
      }
    },

    growthSubmitSurvey: (answers: object) => askSignedIn('POST', '/api/growth/survey', answers),

    // Null means only that nobody is signed in. A failing request rejects, unlike in
    // `fetchSolutionEvents`, so callers must handle both.
    growthCompleteFirstTask: async (task: object) =>
      isSignedIn() ? ask('POST', '/api/growth/first-task', task) : null,

    // `need` is an alternative name for `requirement` and is used only when that one is undefined;
    // an empty or null `requirement` is sent as it is. Other fields of the argument are dropped.
    growthSubmitLead: ({ companyName, contactName, contactPhone, need, requirement = need }: Loose) =>
      askSignedIn('POST', '/api/growth/leads', { companyName, contactName, contactPhone, requirement }),

    growthListNotifications: async (limit = NOTES_AT_ONCE) => {
      // Rounded down first, then kept from 1 to 100: 12.7 gives 12, 0 gives 1 and 500 gives 100.
      const most = Math.min(Math.max(Math.floor(limit), 1), MOST_NOTES);
      return isSignedIn() ? ask('GET', `/api/notifications?limit=${most}`) : null;
    },

    /** Without ids all of them. */
    growthMarkNotificationsRead: async (ids: readonly string[] = []) =>
      isSignedIn() ? ask('POST', '/api/notifications/read', ids.length > 0 ? { ids } : {}) : null,
  };
}
