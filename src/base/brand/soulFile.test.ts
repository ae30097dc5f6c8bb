/*
 * Runs `ensureBrandSoul` on real temporary directories, with brands that went through `normalize`
 * first. Each test takes a fresh home and calls the function in sequence, because its decision
 * depends on what earlier calls left behind: the soul file and the digest beside it. The tests
 * change the soul file between calls to play the user.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { DEFAULT_BRAND } from './defaultBrand.ts';
import { normalize } from './record.ts';
import { ensureBrandSoul } from './soulFile.ts';

/**
 * The blanks around the text survive `normalize`; the file still reads "You are Acme." with one
 * line break.
 */
const acme = normalize({ id: 'acme', agentSoul: ' You are Acme. ' });
const newerAcme = normalize({ id: 'acme', agentSoul: 'You are Acme 2.' });

function newHome() {
  // The "agent" directory isn't created here, so the first write has to cope with a home that
  // doesn't exist yet.
  const home = join(mkdtempSync(join(tmpdir(), 'soul-')), 'agent');
  const path = join(home, 'SOUL.md');
  return { home, path, read: () => readFileSync(path, 'utf8') };
}

test('the file follows the brand: written, refreshed, removed', () => {
  const { home, path, read } = newHome();
  // The second call finds the same content and writes nothing, hence `false`.
  assert.deepEqual([ensureBrandSoul(home, acme), ensureBrandSoul(home, acme)], [true, false]);
  assert.equal(read(), 'You are Acme.\n');
  assert.equal(ensureBrandSoul(home, newerAcme), true);
  assert.equal(read(), 'You are Acme 2.\n');
  // An `undefined` argument makes the default parameter call `getBrand()`, so this relies on no
  // renaming brand being set in the test process. Removal also answers `false`, as only writing
  // gives `true`.
  assert.equal(ensureBrandSoul(home, undefined), false);
  assert.deepEqual([existsSync(path), existsSync(join(home, '.brand-soul.sha256'))], [false, false]);
});

test('a file that the user edited is never changed or removed', () => {
  const { home, path, read } = newHome();
  ensureBrandSoul(home, acme);
  // The digest no longer fits the text, which makes the file the user's.
  writeFileSync(path, 'You are my friend.');
  assert.deepEqual(
    [newerAcme, undefined].map((brand) => ensureBrandSoul(home, brand)),
    [false, false],
  );
  assert.equal(read(), 'You are my friend.');
});

test("the product's own soul text gives way to a brand's", () => {
  const { home, path, read } = newHome();
  ensureBrandSoul(home, acme);
  // The digest doesn't fit here either, but a text equal to the default soul is not taken for the
  // user's.
  writeFileSync(path, `${DEFAULT_BRAND.agentSoul}\n`);
  assert.equal(ensureBrandSoul(home, acme), true);
  assert.equal(read(), 'You are Acme.\n');
});

test('a home that cannot be written is reported by false alone', () => {
  const { home } = newHome();
  // An ordinary file now stands where the directory should be, so nothing can be written below it.
  writeFileSync(home, '');
  assert.equal(ensureBrandSoul(home, acme), false);
});
