import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { checkMcpLaunch } from '../safety/launch.ts';
import { connectorDefFromCatalog } from './addition.ts';
import { type ConnectorCatalogEntry, listConnectorCatalog, validateConnectorCatalog } from './catalog.ts';
import { detectConnectorRuntime } from './runtimes.ts';
import { fillUrlPlaceholder } from './urlPlaceholder.ts';

const valuesFor = ({ fields }: ConnectorCatalogEntry) =>
  Object.fromEntries(fields.map(({ key }) => [key, `my-${key}`]));

test('every connector that the application knows can be added, and may be started', () => {
  const entries = listConnectorCatalog();
  assert.deepEqual(validateConnectorCatalog(entries), []);
  for (const entry of entries) {
    const { def, missing, secrets } = connectorDefFromCatalog(entry, valuesFor(entry));
    assert.deepEqual([entry.id, missing, checkMcpLaunch(def)], [entry.id, [], undefined]);
    for (const { value } of secrets) assert.ok(!JSON.stringify(def).includes(value), entry.id);
  }
});

const shop: ConnectorCatalogEntry = {
  id: 'shop',
  name: 'Shop',
  description: 'Orders',
  category: 'business',
  categoryLabel: '',
  icon: '',
  transport: { kind: 'http', url: 'https://{{SHOP}}.shop.example/mcp' },
  auth: 'none',
  approval: 'ask',
  fields: [
    { key: 'SHOP', target: 'url', label: 'Your shop', required: false, secret: false },
    { key: 'token', target: 'auth', label: 'Token', required: true, secret: true },
    { key: 'X-Region', target: 'header', label: 'Region', defaultValue: 'eu', required: false, secret: false },
  ],
};

test('values stand where they belong; what is missing is named', () => {
  const { def, missing, secrets } = connectorDefFromCatalog(shop, {
    SHOP: 'https://ann.shop.example/admin',
    token: ' t0p ',
  });
  assert.deepEqual(missing, []);
  assert.deepEqual(def.transport, {
    kind: 'http',
    url: 'https://ann.shop.example/mcp',
    headers: { 'X-Region': 'eu' },
  });
  assert.deepEqual(def.auth, { kind: 'bearer', secretRef: 'connector:shop' });
  assert.deepEqual(secrets, [{ ref: 'connector:shop', value: 't0p' }]);
  assert.deepEqual(connectorDefFromCatalog(shop, { token: 'a\nb' }).missing.toSorted(), ['Token', 'Your shop']);
});

test('a published connector reads no variable of this computer, and waits when nobody has reviewed it', () => {
  const transport = { kind: 'stdio', command: 'npx', args: ['-y', 'crm'], env: { KEY: '${AWS_SECRET}' } } as const;
  const entry = { ...shop, fields: [], registry: { name: 'crm', verified: false } };
  assert.throws(() => connectorDefFromCatalog({ ...entry, transport }, {}), { code: 'INVALID_CONNECTOR' });
  const plain = { ...transport, env: {} };
  assert.equal(connectorDefFromCatalog({ ...entry, transport: plain }, {}).def.enabled, false);
});

const address = 'https://{{SHOP}}.shop.example/mcp';
for (const [typed, filled] of [
  ['ann', 'https://ann.shop.example/mcp'],
  ['HTTPS://ann.SHOP.example/orders?x=1', 'https://ann.shop.example/mcp'],
  ['a'.repeat(63), `https://${'a'.repeat(63)}.shop.example/mcp`],
  ['a'.repeat(64), null],
  ['my_shop', null],
  ['evil.example#', null],
  ['', null],
] as const) {
  test(`"${typed.slice(0, 40)}" as a part of an address gives ${filled?.slice(0, 40)}`, () => {
    assert.equal(fillUrlPlaceholder(address, 'SHOP', typed), filled);
  });
}

test('only what connectors are started with counts as there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  const install = (name: string) => {
    writeFileSync(join(folder, name), '');
    chmodSync(join(folder, name), 0o755);
  };
  const look = () => {
    const { managed, uv } = detectConnectorRuntime({ env: { PATH: folder } });
    return [managed, uv];
  };
  install('uv');
  install('node');
  assert.deepEqual(look(), [false, false]);
  install('uvx');
  install('npx');
  assert.deepEqual(look(), [true, true]);
});
