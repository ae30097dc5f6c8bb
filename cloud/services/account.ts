// Signing in, who is signed in, and the model keys of an account. Any name with any password opens an account; from
// then on the password counts.

import { text } from '../../src/base/loose.ts';
import { type Accounts, identityOf } from '../accounts.ts';
import { relayAddress } from '../addresses.ts';
import { Refusal, type Service } from '../http.ts';
import { hashPassword, passwordMatches } from '../passwords.ts';
import { type Sessions, userRecord } from '../sessions.ts';

export function accountService(accounts: Accounts, sessions: Sessions): Service {
  async function signIn(typedName: string, password: string) {
    if (typedName.trim() === '' || password === '') throw new Refusal(400, 'INVALID_REQUEST', '请输入账号和密码');
    const identity = identityOf(typedName);
    if (!accounts.find(identity)) {
      const passwordHash = await hashPassword(password);
      // Somebody else may have opened it in the meantime; then their password counts.
      if (!accounts.find(identity)) return sessions.open(accounts.add(identity, { passwordHash }));
    }
    const account = accounts.find(identity);
    // Not 401, which would tell a signed-in application that its session has ended.
    if (!account || !(await passwordMatches(password, account.passwordHash))) {
      throw new Refusal(400, 'WRONG_CREDENTIALS', '账号或密码错误');
    }
    return sessions.open(account);
  }

  return {
    routes: [
      ['POST', '/api/auth/login', ({ body }) => signIn(text(body.identifier, text(body.email)), text(body.password))],
      ['GET', '/api/auth/me', (call) => userRecord(sessions.caller(call))],
      ['POST', '/api/auth/refresh', ({ body }) => sessions.open(sessions.holder(text(body.refreshToken), 'refresh'))],
      [
        'GET',
        '/api/user/api-keys',
        (call) => [
          {
            provider: 'quorvane',
            apiKey: sessions.modelKey(sessions.caller(call).id),
            baseUrl: relayAddress(call.url),
          },
        ],
      ],
    ],
  };
}
