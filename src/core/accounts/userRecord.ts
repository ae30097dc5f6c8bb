// What the application reads from a user's record, as the account service sends it. A field of blanks counts as absent.

import { sha256Hex } from '../../base/digest.ts';
import { type Loose, present, record } from '../../base/loose.ts';
import type { User } from '../../bridge/requests/account.ts';

const KEY_DIGITS = 16;

/** What the device remembers of an account. Members that this version doesn't know stay. */
export interface RegistryEntry extends Loose {
  readonly displayName?: string;
  readonly maskedIdentity?: string;
  readonly identityKind?: 'phone' | 'wechat' | 'email';
  /** ISO time. */
  readonly lastActiveAt?: string;
  /** The id of the home's first owner. */
  readonly serverUserId?: string;
}

/** The field's trimmed text; empty when absent. Ids may come as numbers. */
export function fieldText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

/** The record as pages get it: what they read of it are texts. */
export const shownUser = (user: Loose): User =>
  present({
    ...user,
    email: fieldText(user.email) || undefined,
    phone: fieldText(user.phone) || undefined,
    displayName: fieldText(user.displayName) || undefined,
  });

/** False for an error reply and for an empty record. */
export function isUserProfile(user: unknown): user is Loose {
  const fields = record(user);
  return Object.keys(fields).length > 0 && !fields.error;
}

export function userIdOf(user: unknown): string {
  const { id, userId, _id } = record(user);
  return idText(id) || idText(userId) || idText(_id);
}

/** A number too large to be exact would stand for several users, so it names nobody. */
const idText = (id: unknown) => (typeof id === 'number' && !Number.isSafeInteger(id) ? '' : fieldText(id));

/** The same for every record of one account; empty when the record names none. */
export const identityKeyOf = userIdOf;

export const phoneOf = (user: unknown): string => fieldText(record(user).phone);

/** Whether a home is registered for this user's phone. The service may merge two accounts under one; then the id changes. */
export function isRegisteredPhone({ identityKind, maskedIdentity }: RegistryEntry, user: unknown): boolean {
  const phone = phoneOf(user);
  return phone !== '' && identityKind === 'phone' && maskedIdentity === maskPhone(phone);
}

/**
 * The name of the user's home folder. It depends on the id alone, so a record with nothing else leads to the same home.
 * Nothing for a record without any identity.
 */
export function deriveAccountKey(user: unknown): string | undefined {
  const id = userIdOf(user);
  if (id) return sha256Hex(id).slice(0, KEY_DIGITS);
  const fields = record(user);
  const kind = ['phone', 'openid', 'email'].find((name) => fieldText(fields[name]));
  return kind && sha256Hex(`${kind}:${fieldText(fields[kind])}`).slice(0, KEY_DIGITS);
}

/** A member of somebody else's team. */
export function isSubAccount(user: unknown): boolean {
  const { isSubAccount, masterPhone, masterId } = record(user);
  return Boolean(isSubAccount) || fieldText(masterPhone) !== '' || fieldText(masterId) !== '';
}

/** How a sub-account's main account is named to agents; empty for a main account. */
export const masterRefOf = (user: unknown): string =>
  fieldText(record(user).masterPhone) || fieldText(record(user).masterId);

/** The main account of its team: whoever signed in and is no sub-account. */
export const isAccountOwner = (user: unknown): boolean => isUserProfile(user) && !isSubAccount(user);

/** The company or organisation that the account belongs to; empty for a private one. */
export function organisationIdOf(user: unknown): string {
  const { orgId, organizationId, company } = record(user);
  const { kind, id } = record(company);
  return fieldText(orgId) || fieldText(organizationId) || (kind === 'business' ? fieldText(id) : '');
}

export const isTeamBound = (user: unknown): boolean => isSubAccount(user) || organisationIdOf(user) !== '';

function maskPhone(phone: string): string {
  const masked = phone.replace(/(\d{3})\d+(\d{4})/, '$1****$2');
  return masked === phone ? `****${phone.slice(-4)}` : masked;
}

/** At a sign-in the phone names a user without a name, at a start the e-mail address. */
const nameFields = {
  signIn: ['displayName', 'nickname', 'phone', 'email'],
  start: ['displayName', 'nickname', 'email', 'phone'],
} as const;

/** `at` is an ISO time. */
export function registryEntryForUser(
  user: unknown,
  at: string,
  occasion: keyof typeof nameFields = 'signIn',
): RegistryEntry {
  const fields = record(user);
  const phone = phoneOf(user);
  const serverUserId = userIdOf(user);
  const withoutPhone = fieldText(fields.openid) ? 'wechat' : 'email';
  return {
    displayName: nameFields[occasion].map((name) => fieldText(fields[name])).find(Boolean) ?? '',
    maskedIdentity: phone ? maskPhone(phone) : fieldText(fields.email),
    identityKind: phone ? 'phone' : withoutPhone,
    lastActiveAt: at,
    ...(serverUserId && { serverUserId }),
  };
}
