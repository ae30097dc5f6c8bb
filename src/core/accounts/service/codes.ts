// Verification codes: sent to an address or a phone, or to the signed-in account itself to confirm something sensitive.

import { randomUUID } from 'node:crypto';
import { type Loose, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CodeReply } from '../../../bridge/requests/account.ts';
import type { CodePurpose } from '../../../bridge/vocabulary/account.ts';
import { AuthHttpError, sanitizeAuthUserMessage } from './errors.ts';
import type { RequestLogEntry } from './requestLog.ts';
import type { SignedInClient } from './signedInRequests.ts';
import { normalizeEmail } from './signIn.ts';

export type SelfVerification =
  | { readonly ok: true; readonly channel?: unknown; readonly target?: unknown; readonly requestId?: unknown }
  | { readonly ok: false; readonly message: string; readonly unsupported?: true };

const USUAL_VALIDITY_SECONDS = 300;
const SMS_TIMEOUT_MS = 60_000;

export function codeOperations({ apiRequest, readSession, requireBearer, withRetryOn401 }: SignedInClient) {
  async function verifySelf(path: string, body: object | undefined, texts: { refused: string; failed: string }) {
    if (!readSession()) return { ok: false, message: t('请先登录') } as const;
    try {
      const reply = record(
        await withRetryOn401(async () => apiRequest('POST', path, { bearer: requireBearer(), body })),
      );
      if (reply.ok === true) return { ok: true, reply } as const;
      if (isMissingRoute(reply)) return unsupported();
      return { ok: false, message: text(reply.msg) || text(reply.message) || texts.refused } as const;
    } catch (error) {
      if (error instanceof AuthHttpError && error.status === 404) return unsupported();
      return { ok: false, message: sanitizeAuthUserMessage(error, texts.failed) } as const;
    }
  }

  return {
    async sendEmailCode(email: string, purpose: CodePurpose): Promise<CodeReply> {
      const body = { email: normalizeEmail(email), purpose };
      const reply = record(await apiRequest('POST', '/api/auth/email/send-code', { body }));
      const { delivered } = reply;
      return { ...codeSent(reply), ...(typeof delivered === 'boolean' && { delivered }) };
    },

    async sendSmsCode(phone: string, onRequestLog?: (entry: RequestLogEntry) => void): Promise<CodeReply> {
      const options = { body: { phone }, timeoutMs: SMS_TIMEOUT_MS, traceId: randomUUID(), onRequestLog };
      try {
        const reply = record(await apiRequest('POST', '/api/auth/sms/send-code', options));
        return { ...codeSent(reply), ...(reply.deliveryUnknown === true && { deliveryUnknown: true }) };
      } catch (error) {
        if (record(error).code !== 'AUTH_REQUEST_TIMEOUT') throw error;
        return { ok: false, deliveryUnknown: true, requestId: '', ttlSec: USUAL_VALIDITY_SECONDS };
      }
    },

    /** Never fails; `unsupported` says that the service has no such check. */
    async sendSelfVerifyCode(): Promise<SelfVerification> {
      const failure = t('验证码发送失败');
      const outcome = await verifySelf('/api/auth/me/verify/send-code', undefined, {
        refused: failure,
        failed: failure,
      });
      if (!outcome.ok) return outcome;
      const { channel, target, requestId } = outcome.reply;
      return { ok: true, channel, target, requestId };
    },

    /** Never fails and changes nothing. */
    async checkSelfVerifyCode(code: string, requestId?: string): Promise<SelfVerification> {
      const texts = { refused: t('验证码不正确'), failed: t('验证码校验失败') };
      const outcome = await verifySelf('/api/auth/me/verify/check', { code, requestId }, texts);
      return outcome.ok ? { ok: true } : outcome;
    },
  };
}

export const codeSent = ({ ok, requestId, ttlSec, msg }: Loose): CodeReply => ({
  ok: ok === true,
  requestId: text(requestId),
  ttlSec: number(ttlSec, USUAL_VALIDITY_SECONDS),
  ...(text(msg) && { msg: text(msg) }),
});

const unsupported = () => ({ ok: false, unsupported: true, message: t('服务端暂未启用验证码校验') }) as const;

/** Some gateways answer an unknown path as if all were well. */
const isMissingRoute = ({ statusCode, message }: Loose) =>
  statusCode === 404 || /^Cannot (?:POST|GET)/.test(text(message));
