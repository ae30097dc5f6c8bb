// Who a caller is. Tokens and keys are signed with the cloud's secret, so none is stored, and those of an account fall
// together when its password changes. A model key stays: every device of an account holds the same one.

import { createHmac, randomUUID } from 'node:crypto';
import { number, record, text } from '../src/base/loose.ts';
import type { Account, Accounts } from './accounts.ts';
import { type Call, Refusal } from './http.ts';
import { sameText } from './sameText.ts';

const ACCESS_SECONDS = 24 * 60 * 60;
const ADDRESS_DIGITS = 32;
const JWT_HEADER = encoded({ alg: 'HS256', typ: 'JWT' });

type Use = 'access' | 'refresh';

export class Sessions {
  readonly #accounts: Accounts;

  constructor(accounts: Accounts) {
    this.#accounts = accounts;
  }

  /** Stays the same, so that people can write the cloud's address down. */
  get addressSecret(): string {
    return createHmac('sha256', this.#accounts.secret).update('the address').digest('hex').slice(0, ADDRESS_DIGITS);
  }

  /** The reply to every way of signing in. */
  open(account: Account) {
    return {
      accessToken: this.#token(account, 'access', { exp: nowSeconds() + ACCESS_SECONDS }),
      refreshToken: this.#token(account, 'refresh'),
      user: userRecord(account),
    };
  }

  /** The account that sent this call with its access token. */
  caller({ credential }: Pick<Call, 'credential'>): Account {
    return this.holder(credential, 'access');
  }

  holder(token: string, use: Use): Account {
    const end = token.lastIndexOf('.');
    if (sameText(token.slice(end + 1), this.#signature(token.slice(0, end)))) {
      const claims = record(JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()));
      const account = this.#accounts.byId(text(claims.sub));
      const isCurrent = claims.generation === account?.generation && number(claims.exp, Infinity) > nowSeconds();
      if (account && claims.use === use && isCurrent) return account;
    }
    throw new Refusal(401, 'AUTH_TOKEN_INVALID', '登录已失效，请重新登录');
  }

  modelKey(accountId: string): string {
    return `sk-local-${accountId}-${createHmac('sha256', this.#accounts.secret).update(accountId).digest('hex')}`;
  }

  requireModelKey({ credential }: Pick<Call, 'credential'>): void {
    const accountId = /^sk-local-(\w+)-/.exec(credential)?.[1] ?? '';
    if (!sameText(credential, this.modelKey(accountId))) {
      throw new Refusal(401, 'invalid_api_key', 'Incorrect API key provided');
    }
  }

  #token({ id, generation }: Account, use: Use, more = {}): string {
    const signed = `${JWT_HEADER}.${encoded({ sub: id, use, generation, jti: randomUUID(), ...more })}`;
    return `${signed}.${this.#signature(signed)}`;
  }

  #signature(signed: string): string {
    return createHmac('sha256', this.#accounts.secret).update(signed).digest('base64url');
  }
}

export const userRecord = (account: Account) => ({
  id: account.id,
  phone: account.phone,
  ...(account.email && { email: account.email }),
  displayName: account.displayName,
  nickname: account.nickname,
  avatar: account.avatar || null,
  ...(account.masterPhone && { masterPhone: account.masterPhone }),
  role: 'user',
  enabledSolutionIds: [],
  mandatorySolutionIds: [],
  sessionMaxAgeDays: 0,
});

const nowSeconds = () => Math.floor(Date.now() / 1000);

function encoded(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}
