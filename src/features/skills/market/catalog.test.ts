/*
 * Checks the market's catalog from its raw JSON up to the plan of what to fetch. Most cases send
 * small made-up items through parseCatalog, so that cleaning of paths, ids and kinds is tested as
 * one path and not step by step. Versions are compared directly, and the last case holds parsed
 * items against a list of installed ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  diffCatalogVsInstalled,
  isSafeId,
  type PackageCatalogItem,
  parseCatalog,
  planEnsureInstalled,
} from './catalog.ts';
import { compareVersions } from './versions.ts';

/**
 * Fields in `more` win over the defaults. There is no description unless a test gives one.
 */
const item = (id: string, path: string, more: Partial<PackageCatalogItem> = {}) => ({
  ...{ id, path, name: id, category: 'office', version: '1.0.0' },
  ...more,
});
const catalogOf = (kind: 'skill' | 'role', ...items: readonly unknown[]) =>
  parseCatalog(JSON.stringify({ kind, items }), kind).items;

/**
 * Numbers are compared as numbers, so 1.9 comes before 1.10, and a pre-release comes before its
 * release.
 */
const ascending = ['', '1.0-alpha', '1.0-alpha.1', '1.0-alpha.beta', '1.0-beta', 'v1.0+build', '1.9', '1.10', '2.0.0'];
test('versions stand in the order in which they came out', () => {
  assert.deepEqual(ascending.toReversed().sort(compareVersions), ascending);
  assert.equal(compareVersions('1.0', 'V1.0.0+5'), 0);
});

// `./office/b/` and `office\b` are both `office/b`. The first keeps its id, but its description is
// blank, so the second one's is used, and the files of both are joined.
test('a path counts once, however it is written; paths that lead elsewhere are left out', () => {
  const items = catalogOf(
    'skill',
    item('b', './office/b/', { description: ' ', files: ['x'] }),
    item('b2', 'office\\b', { description: 'Says more', files: ['x', 'y'], description_en: 'More' }),
    item('a', 'office/a'),
    ...['/etc', 'a//b', 'a/../b', '..'].map((path, at) => item(`bad${at}`, path)),
    { id: 'incomplete' },
  );
  // The result is sorted by path, so `a` comes first though it was listed later.
  assert.deepEqual(
    items.map(({ id, path, description, files }) => [id, path, description, files]),
    [
      ['a', 'office/a', '', undefined],
      ['b', 'office/b', 'Says more', ['x', 'y']],
    ],
  );
});

test('ids that can name no folder, or the same one, are replaced and kept in mind', () => {
  const ids = ['CON', 'nul.txt', 'dot.', '../up', 'Twice', 'twice'];
  const items = catalogOf('skill', ...ids.map((id, at) => item(id, `office/技能-${at}`)));
  assert.ok(items.every(({ id }) => isSafeId(id)));
  // Compared in lower case, since `Twice` and `twice` would be the same folder on some systems.
  // The first keeps its id, which is why its originalId is undefined.
  assert.equal(new Set(items.map(({ id }) => id.toLowerCase())).size, ids.length);
  assert.deepEqual(
    items.map(({ originalId }) => originalId),
    ['CON', 'nul.txt', 'dot.', '../up', undefined, 'twice'],
  );
  // Roles get no replacement ids: `CON` fails by its id and `../a` by its path, which leaves one.
  assert.deepEqual(catalogOf('role', item('CON', 'a'), item('ok', '../a'), item('ok', 'a')).length, 1);
});

test('a catalog of another kind is refused', () => {
  assert.throws(() => parseCatalog('{"kind":"role"}', 'skill'), { code: 'CATALOG_KIND' });
});

test('what is missing or older is fetched in the order of the request', () => {
  const items = catalogOf('skill', item('a', 'x/a'), item('b', 'x/b', { version: '1.1' }), item('c', 'x/c'));
  const installed = [
    { id: 'b', version: '1.0' },
    { id: 'c', version: '2.0' },
  ];
  const statuses = diffCatalogVsInstalled({ items }, installed).map(({ status }) => status);
  assert.deepEqual(statuses, ['not-installed', 'update-available', 'installed']);
  // `c` is installed in a newer version than the catalog's and is skipped, `z` is unknown, and `b`
  // stays before `a` as requested.
  const { toFetch, unknownIds } = planEnsureInstalled({ items }, installed, ['c', 'b', 'z', 'a']);
  assert.deepEqual([toFetch.map(({ id }) => id), unknownIds], [['b', 'a'], ['z']]);
});
