// WeChat as a way to sign in: the code to scan, whether it has been scanned, and joining a WeChat identity to an account.

import { type Loose, numeric, record, text } from '../../../base/loose.ts';
import { fieldText } from '../userRecord.ts';
import type { SignedInClient } from './signedInRequests.ts';

/** The picture is itself the code to scan. */
const SCANNABLE_IMAGE = 'qrcode';
const USUAL_VALIDITY_SECONDS = 300;

interface WechatBinding {
  /** Stands for the scanned WeChat identity. */
  readonly bindToken: string;
  readonly password: string;
  /** Whether the account exists or is opened now. */
  readonly mode: string;
}

export function wechatOperations(client: SignedInClient) {
  const { apiRequest, normalizeAndSave, requireBearer, tryRefreshAndMe } = client;

  /** The reply holds a session when the service signed the user in. */
  async function join(path: string, body: WechatBinding, emailFallback = ''): Promise<Loose> {
    const reply = record(await apiRequest('POST', path, { body }));
    if (reply.ok === true && reply.accessToken) {
      await normalizeAndSave(reply, emailFallback);
      void tryRefreshAndMe();
    }
    return reply;
  }

  return {
    /** The code by which the signed-in account gets a WeChat identity. */
    startWechatBinding: async () =>
      normalizeQrResult(await apiRequest('POST', '/api/auth/wechat/bind-qr', { bearer: requireBearer() })),

    /** Polled while that code is shown. */
    wechatBindCheck: async (loginId: string) => {
      const path = `/api/auth/wechat/bind-check?login_id=${encodeURIComponent(loginId)}`;
      const reply = record(await apiRequest('GET', path, { bearer: requireBearer() }));
      const { openid, nickname, avatar, msg } = reply;
      return {
        ok: reply.ok === true,
        status: text(reply.status) || 'waiting',
        scanned: reply.scanned === true,
        openid,
        nickname,
        avatar,
        msg,
      };
    },

    wechatBind: (input: WechatBinding & { email: string; displayName?: string }) =>
      join('/api/auth/wechat/bind', input, input.email),

    wechatBindPhone: (input: WechatBinding & { phone: string; code?: string }) =>
      join('/api/auth/wechat/bind-phone', input),

    normalizeQrResult,
  };
}

/** The service writes its names in two ways. */
export function normalizeQrResult(reply: unknown) {
  const { ok, mode, msg, code, render, ...fields } = record(reply);
  const qrImage = text(fields.qr_image) || text(fields.qrImage);
  return {
    ok: ok !== false,
    loginId: fieldText(fields.login_id) || fieldText(fields.loginId),
    qrUrl: fieldText(fields.qr_url) || fieldText(fields.qrUrl),
    qrImage,
    mode,
    render: resolveWechatQrRender(render, qrImage),
    expiresIn: numeric(fields.expires_in) ?? numeric(fields.expiresIn) ?? USUAL_VALIDITY_SECONDS,
    msg,
    code,
  };
}

/** Older services don't say how to show the code; a picture from them can be scanned. */
const resolveWechatQrRender = (render: unknown, qrImage: string): string =>
  text(render) || (qrImage && SCANNABLE_IMAGE);
