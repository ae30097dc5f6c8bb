// Verification codes: where one can be sent, and which door it opens.

import { mainlandMobileIn } from '../../src/base/mainlandMobile.ts';
import { quorvane } from '../bridge.ts';
import { readAccount } from './account.ts';

export type CodePurpose = 'login' | 'register' | 'reset';

interface Addressee {
  readonly kind: 'email' | 'phone';
  readonly address: string;
}

/**
 * Keeps the address that the code went to, so enterWithCode uses that one even if the input has
 * changed since.
 */
export interface SentCode {
  readonly to: Addressee;
  readonly requestId: string;
  readonly sentAt: number;
  /** Nobody knows whether the message went out. */
  readonly isUncertain: boolean;
}

interface Proof {
  readonly code: string;
  readonly requestId: string;
  readonly newPassword: string;
}

type Open = (address: string, proof: Proof) => Promise<unknown>;

/**
 * A missing entry means that no code of that kind opens the door: login has none for phones, and
 * sendCode turns such an address down before anything is sent. The messages thrown here and there
 * are what refusalOf in refusals.ts matches to find a sentence and a field.
 */
const doors: Readonly<Record<CodePurpose, Partial<Record<Addressee['kind'], Open>>>> = {
  login: { email: (email, { code, requestId }) => quorvane.authEmailCodeLogin({ email, code, requestId }) },
  register: {
    email: async (email, { code, requestId, newPassword: password }) => {
      const { ok, error } = await quorvane.authRegister({ email, password, code, requestId });
      // A failed registration comes back as a result, so it has to be thrown: otherwise
      // enterWithCode would go on to readAccount as if it had worked.
      if (!ok) throw new Error(error);
    },
    phone: (phone, { code, newPassword: password }) => quorvane.authSmsRegister({ phone, code, password }),
  },
  reset: {
    email: (email, { code, newPassword }) => quorvane.authEmailResetPassword({ email, code, newPassword }),
    phone: (phone, { code, newPassword }) => quorvane.authSmsResetPassword({ phone, code, newPassword }),
  },
};

/** Undefined when no code can be sent there. */
export function addresseeOf(typed: string): Addressee | undefined {
  if (typed.includes('@')) return { kind: 'email', address: typed.trim() };
  // Digits are made plain before the separators go, so “１３８ 0013-8000” is looked up as
  // “13800138000”.
  const phone = mainlandMobileIn(withPlainDigits(typed).replace(/[\s-]/g, ''));
  return phone === undefined ? undefined : { kind: 'phone', address: phone };
}

/** Names the code that opens this door: one sent by phone opens any, one sent by e-mail only its own. */
export function codeKey(purpose: CodePurpose, typed: string): string {
  const { kind, address = '' } = addresseeOf(typed) ?? {};
  return kind === 'phone' ? address : `${purpose} ${address}`;
}

export async function sendCode(purpose: CodePurpose, typed: string): Promise<SentCode> {
  const to = addresseeOf(typed);
  // Where phones have no door, both a phone number and an unusable address ask for an e-mail
  // address.
  if (!to || !doors[purpose][to.kind]) throw new Error(doors[purpose].phone ? 'ADDRESS_INVALID' : 'EMAIL_REQUIRED');
  const { ok, requestId, msg, delivered, deliveryUnknown } = await (to.kind === 'email'
    ? quorvane.authEmailSendCode(to.address, purpose)
    : quorvane.authSmsSendCode(to.address));
  // Only an explicit false counts, and it comes before `ok` so that the account is named as the
  // reason. An absent value goes on to the next check.
  if (delivered === false) throw new Error(purpose === 'register' ? 'ACCOUNT_EXISTS' : 'ACCOUNT_NOT_FOUND');
  // An unknown delivery isn't a failure: the code may still arrive, so the caller gets a SentCode
  // marked uncertain.
  if (!ok && !deliveryUnknown) throw new Error(msg);
  return { to, requestId, sentAt: Date.now(), isUncertain: deliveryUnknown === true };
}

export async function enterWithCode(
  purpose: CodePurpose,
  { to: { kind, address }, requestId }: SentCode,
  { code, newPassword }: Readonly<Record<'code' | 'newPassword', string>>,
): Promise<void> {
  // Spaces and hyphens in a pasted code are dropped: “12 34-56” becomes “123456”. If the door
  // throws, the account isn't read again.
  await doors[purpose][kind]?.(address, { requestId, code: withPlainDigits(code).replace(/\D/g, ''), newPassword });
  await readAccount();
}

/** Arabic and Chinese keyboards have digits of their own. */
const withPlainDigits = (typed: string): string =>
  typed.normalize('NFKC').replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16));
