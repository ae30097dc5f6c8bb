/*
 * Checks the replacer that puts brand names into texts, and the terms resolved for it from a
 * specification.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createBrandTextReplacer, isIdentityReplacer, resolveBrandTerms } from './brandWords.ts';

test('the longest word wins, kept words stay whole', () => {
  // "$&" must come out literally, not as a reference to the match, and a word with an empty name
  // is not replaced.
  const replace = { Quorvane: 'Acme', 'Quorvane Pro': 'Acme+', '(Q.)': '$&', none: '' };
  const inBrandWords = createBrandTextReplacer({ replace, keep: ['Quorvane Cloud', ''] });
  const text = 'Quorvane Pro, Quorvane Cloud, Quorvane, quorvane (Q.) none';
  assert.equal(inBrandWords(text), 'Acme+, Quorvane Cloud, Acme, quorvane $& none');
});

test('a brand that renames nothing leaves texts untouched', () => {
  const names = { productName: 'Quorvane' };
  const terms = resolveBrandTerms({ replace: ['Quorvane'], keep: ['x'], keepUpstream: ['y'] }, names, names, 'up');
  // The name equals the usual one, so no replacement is left; `y` is kept because an upstream
  // brand is given.
  assert.deepEqual(terms, { replace: {}, keep: ['x', 'y'] });
  assert.equal(isIdentityReplacer(createBrandTextReplacer(terms)), true);
});
