/*
 * Each address must end in 404: encoded slashes survive URL parsing and become path steps only
 * when decoded, a lone % can't be decoded, and the last has another origin.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OWN_ORIGIN } from '../host/index.ts';
import { serveOwnPage } from './ownPages.ts';

for (const address of [
  `${OWN_ORIGIN}/..%2f..%2fpackage.json`,
  `${OWN_ORIGIN}/brand/..%2f..%2f..%2f..%2fpackage.json`,
  `${OWN_ORIGIN}/%`,
  'quorvane-media://local/index.html',
]) {
  test(`pages can't read ${address}`, async () => assert.equal((await serveOwnPage(address)).status, 404));
}
