// What signed-in people change about their own account.

import { text } from '../../src/base/loose.ts';
import type { Account, Accounts, Identity } from '../accounts.ts';
import type { VerificationCodes } from '../codes.ts';
import { type Call, Refusal, type Service } from '../http.ts';
import { type Sessions, userRecord } from '../sessions.ts';
import { newPassword, provenEmail, provenPhone, requireCode, sendPhoneCode } from './signUp.ts';

/**
 * Changes the record of whoever holds the access token: names, picture, password, phone and
 * e-mail. Each handler finds the caller first, and binding then proves the new identity with a
 * code before the account is touched. Where a password is set the reply carries new tokens,
 * because the old ones fall with the old password; other changes return just the user record.
 */
export function profileService(accounts: Accounts, sessions: Sessions, codes: VerificationCodes): Service {
  const change = (account: Account, fields: Partial<Account>) => ({
    ok: true,
    user: userRecord(accounts.change(account, fields)),
  });

  // Finding the caller's own account is no conflict, so people may bind again what they already
  // have.
  function requireFree(identity: Identity, caller: Account): void {
    const owner = accounts.find(identity);
    if (owner && owner.id !== caller.id) throw new Refusal(409, 'ACCOUNT_EXISTS', '已被其他账号使用');
  }

  async function changePassword(call: Call) {
    const caller = sessions.caller(call);
    // The session must be opened from the account that `change` returns, since tokens carry its
    // generation.
    return { ok: true, ...sessions.open(accounts.change(caller, await newPassword(call.body.newPassword))) };
  }

  async function bindEmail(call: Call) {
    const caller = sessions.caller(call);
    // An empty password is refused here, before the code is redeemed.
    const password = await newPassword(call.body.password);
    const identity = provenEmail(codes, call.body, 'bind');
    // Asked only after the code is proved, so the reply that an address is taken goes only to
    // somebody who holds it.
    requireFree(identity, caller);
    return { ok: true, ...sessions.open(accounts.change(caller, { ...identity, ...password })) };
  }

  function bindPhone(call: Call) {
    const caller = sessions.caller(call);
    const identity = provenPhone(codes, call.body);
    requireFree(identity, caller);
    // The password stays as it was, so the caller keeps the present tokens and gets none here.
    return change(caller, identity);
  }

  return {
    routes: [
      [
        'PATCH',
        '/api/auth/me',
        (call) => {
          const caller = sessions.caller(call);
          const { displayName, nickname, avatar } = call.body;
          // A field that is left out keeps its present value. For the picture, null means removing
          // it, which is stored as empty text.
          return change(caller, {
            displayName: text(displayName, caller.displayName),
            nickname: text(nickname, caller.nickname),
            avatar: avatar === null ? '' : text(avatar, caller.avatar),
          });
        },
      ],
      ['POST', '/api/auth/me/password', changePassword],
      ['POST', '/api/auth/me/phone/send-code', (call) => sessions.caller(call) && sendPhoneCode(codes, call.body)],
      ['POST', '/api/auth/me/phone', bindPhone],
      ['POST', '/api/auth/email/bind', bindEmail],
      [
        'DELETE',
        '/api/auth/me/login-methods/:method',
        (call) => change(sessions.caller(call), call.params.method === 'email' ? { email: '' } : {}),
      ],
      [
        'POST',
        '/api/auth/me/verify/send-code',
        (call) => {
          const { phone } = sessions.caller(call);
          // Shows enough of the number to recognize it: 13812345678 becomes 138****5678.
          return { ...codes.send(phone, 'confirm'), channel: 'sms', target: phone.replace(/(?<=^\d{3})\d{4}/, '****') };
        },
      ],
      [
        'POST',
        '/api/auth/me/verify/check',
        (call) => {
          // The number comes from the account and not from the request, and the purpose must be
          // the one used for sending above.
          requireCode(codes, sessions.caller(call).phone, 'confirm', call.body);
          return { ok: true };
        },
      ],
    ],
  };
}
