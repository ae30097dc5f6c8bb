// The account: who is signed in, all ways in, and what a company leaves with its vendor.

import type { CodePurpose } from '../vocabulary/account.ts';

export interface AccountRequests {
  AUTH_STATUS: { gets: AuthStatus };
  /** Also fetches the account's keys anew. */
  AUTH_FORCE_REFRESH_IDENTITY: { gets: { readonly ok: true; readonly user: User | null } };
  AUTH_LOGOUT: { gets: AuthStatus & { readonly ok: true } };
  /** From a team member's account back to the main account, when that is still signed in on this device. */
  ACCOUNT_SWITCH: { gets: { readonly ok: true } };

  AUTH_LOGIN: {
    /** `email` is the older name of `identifier`, which may be a phone number too. */
    asks: { readonly identifier?: string; readonly email?: string; readonly password: string };
    gets: SignedIn;
  };
  AUTH_EMAIL_SEND_CODE: { asks: { readonly email: string; readonly purpose: CodePurpose }; gets: CodeReply };
  AUTH_EMAIL_CODE_LOGIN: { asks: EmailProof; gets: Entered };
  /** Tells of a refusal in its answer. */
  AUTH_REGISTER: {
    asks: EmailProof & RegistrationExtras & { readonly password: string };
    gets: Partial<SignedIn> & { readonly ok: boolean; readonly code?: string; readonly error?: string };
  };
  AUTH_EMAIL_RESET_PASSWORD: {
    asks: Omit<EmailProof, 'requestId'> & { readonly newPassword: string };
    gets: Entered;
  };
  /** To a signed-in user's new number, else to the number that wants to come in. */
  AUTH_SMS_SEND_CODE: { asks: { readonly phone: string }; gets: CodeReply };
  AUTH_SMS_LOGIN: {
    asks: PhoneProof & { readonly requestId?: string; readonly channelCode?: string };
    gets: Entered;
  };
  AUTH_SMS_REGISTER: {
    asks: PhoneProof & RegistrationExtras & { readonly password: string; readonly email?: string };
    gets: Entered;
  };
  AUTH_SMS_RESET_PASSWORD: { asks: PhoneProof & { readonly newPassword: string }; gets: Entered };

  AUTH_EMAIL_BIND: {
    asks: EmailProof & { readonly password: string };
    gets: { readonly ok: true; readonly user: User };
  };
  AUTH_BIND_PHONE: { asks: PhoneProof & { readonly requestId?: string }; gets: ServiceReply };
  AUTH_WECHAT_BIND: {
    asks: WechatProof & { readonly email: string; readonly displayName?: string };
    gets: ServiceReply;
  };
  AUTH_WECHAT_BIND_PHONE: {
    asks: WechatProof & { readonly phone: string; readonly code?: string };
    gets: ServiceReply;
  };

  ENTERPRISE_LEAD_MINE: { gets: ServiceReply };
  ENTERPRISE_LEAD_SAVE: {
    asks: EnterpriseLead & { readonly source?: 'register' | 'profile' };
    gets: ServiceReply;
  };
}

export interface AccountPushes {
  /** Another sign-in, or the service, has ended this one. */
  AUTH_SESSION_EVICTED: { readonly message: string; readonly ts: number };
  AUTH_IDENTITY_REFRESHED: { readonly displayName: string; readonly ts: number };
}

/** As the account service tells it, with all its other fields. */
export interface User {
  readonly email?: string;
  readonly phone?: string;
  readonly displayName?: string;
  readonly [field: string]: unknown;
}

export interface AuthStatus {
  readonly authenticated: boolean;
  /** The id of the signed-in user. */
  readonly deviceId: string;
  readonly user: User | null;
  /** The application is about to start anew for another account. */
  readonly isSwitching?: true;
}

export interface SignedIn {
  readonly authenticated: boolean;
  readonly deviceId: string;
  readonly user: User;
  /** The account was opened, but the invite code didn't count. */
  readonly referralCodeInvalid?: true;
  readonly referralCodeWarning?: string;
}

interface Entered extends SignedIn {
  readonly ok: true;
}

export interface CodeReply {
  readonly ok: boolean;
  /** Goes back with the code. */
  readonly requestId: string;
  /** How long the code is good. */
  readonly ttlSec: number;
  readonly msg?: string;
  /** False when the code would have been of no use: nobody, or somebody already, has this address. */
  readonly delivered?: boolean;
  /** The message may or may not have gone out. */
  readonly deliveryUnknown?: true;
}

interface EmailProof {
  readonly email: string;
  readonly code: string;
  readonly requestId: string;
}

interface PhoneProof {
  readonly phone: string;
  readonly code: string;
}

/** Stands for a scanned WeChat identity. */
interface WechatProof {
  readonly bindToken: string;
  readonly password: string;
  /** Whether the account exists or is opened now. */
  readonly mode: string;
}

interface RegistrationExtras {
  readonly username?: string;
  readonly nickname?: string;
  /** YYYY-MM-DD. */
  readonly birthday?: string;
  readonly displayName?: string;
  /** Who invited them. */
  readonly channelCode?: string;
}

/** `ok`, a `code` and `msg` for refusals, and whatever else the account service tells. No secrets. */
export type ServiceReply = Readonly<Record<string, unknown>>;

/** What a company leaves with its vendor. */
export interface EnterpriseLead {
  readonly companyName: string;
  readonly creditCode: string;
  readonly region: string;
  readonly industry: string;
  /** How many people work there. */
  readonly scale: string;
  readonly contactName: string;
  readonly contactPhone: string;
  readonly contactEmail: string;
}
