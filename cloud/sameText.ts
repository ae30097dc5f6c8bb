// Compares secrets: how long it takes tells nothing about them.

import { timingSafeEqual } from 'node:crypto';

export function sameText(one: string, other: string): boolean {
  const [left, right] = [Buffer.from(one), Buffer.from(other)];
  return left.length === right.length && timingSafeEqual(left, right);
}
