// What the service answers to sign-ins and renewals.

import { type Loose, record, text } from '../../../base/loose.ts';

const SECRET_KEY_PREFIX = 'sk-';

export interface TokenReply {
  /** Empty when the service gave none. */
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly user: Loose | null;
}

export function normalizePayload(reply: unknown): TokenReply {
  const { accessToken, access_token, token, refreshToken, refresh_token, user } = record(reply);
  return {
    accessToken: firstText(accessToken, access_token, token),
    refreshToken: firstText(refreshToken, refresh_token),
    user: typeof user === 'object' && user !== null ? record(user) : null,
  };
}

/** An account's own model key, or nothing when the value is none. */
export function accountApiKey(value: unknown): string | undefined {
  const key = text(value).trim();
  return key.startsWith(SECRET_KEY_PREFIX) ? key : undefined;
}

const firstText = (...values: readonly unknown[]): string =>
  values.map((value) => text(value).trim()).find((value) => value !== '') ?? '';
