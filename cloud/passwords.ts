// Passwords are kept salted and hashed, as "salt:hash".

import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

/**
 * Stored hashes have this length, too: with another number, timingSafeEqual would throw on those
 * already kept, as it takes only equal lengths.
 */
const HASH_BYTES = 32;

/**
 * The salt goes in as its hex text, not as the bytes behind it, both when hashing and when
 * checking.
 */
const hash = (password: string, salt: string) =>
  promisify<string, string, number, Buffer>(scrypt)(password, salt, HASH_BYTES);

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('hex');
  return `${salt}:${(await hash(password, salt)).toString('hex')}`;
}

/** No password matches an account without one. */
export async function passwordMatches(password: string, stored: string): Promise<boolean> {
  const [salt = '', expected = ''] = stored.split(':');
  if (expected === '') return false;
  return timingSafeEqual(await hash(password, salt), Buffer.from(expected, 'hex'));
}
