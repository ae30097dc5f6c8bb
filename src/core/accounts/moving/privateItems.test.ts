/*
 * Scans the TypeScript sources, tests excepted, for quoted names given to accountPath or
 * AccountFile, and fails when the first path segment of one is missing from PRIVATE_ITEMS.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { PRIVATE_ITEMS } from './privateItems.ts';

const sources = join(import.meta.dirname, '..', '..', '..');
/**
 * Sees only single-quoted literals: a name built at run time or held in a constant goes unnoticed.
 */
const named = /accountPath\(\s*'([^']+)'|new AccountFile(?:<[^(]*>)?\(\s*[^,]+,\s*'([^']+)'/g;

/** Older versions kept one for all accounts. It moves on its own, with the settings. */
const SETTINGS = 'app-config-overrides.json';

test('whatever a store keeps for an account moves into its home', () => {
  const files = globSync('**/*.ts', { cwd: sources, exclude: (name) => name.endsWith('.test.ts') });
  const names = files.flatMap((file) =>
    [...readFileSync(join(sources, file), 'utf8').matchAll(named)].map(
      ([, path, own]) => (path ?? own ?? '').split('/')[0],
    ),
  );
  // Without this, a pattern that stopped matching would leave nothing to compare, and the test
  // would pass.
  assert.ok(names.length > 10);
  assert.deepEqual(
    [...new Set(names)].filter((name) => name !== SETTINGS && !PRIVATE_ITEMS.includes(name ?? '')),
    [],
  );
});
