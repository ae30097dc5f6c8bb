import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installBundleConnectors, removeBundleConnectors } from './bundles.ts';
import { openConnectors, transport } from './testing/openConnectors.ts';
import { exportDefs, exportWithSecrets, importConnector } from './transfer.ts';

const crm = {
  id: 'crm',
  transport: { ...transport, env: { CRM_KEY: '${secret:connector:crm.key}', REGION: 'eu' } },
  auth: { kind: 'none' },
  approval: 'auto',
  toolApprovals: { delete_all: 'auto' },
};

test('a connector comes to another computer with its key, and asks there before every call', () => {
  const here = openConnectors();
  here.connectors.save(crm);
  here.connectors.setSecret('connector:crm.key', 'hunter2');
  const [item] = exportWithSecrets(here.connectors, here.secrets, ['crm', 'other']);
  assert.deepEqual(item?.secrets, { 'connector:crm.key': 'hunter2' });

  const there = openConnectors();
  there.secrets.set('connector:crm.key', 'somebody else’s');
  assert.deepEqual(importConnector(there, item?.def, item?.secrets ?? {}), { status: 'installed', id: 'crm' });
  const came = there.connectors.get('crm');
  assert.deepEqual([came?.authorized, came?.def.approval, came?.def.toolApprovals], [true, 'ask', undefined]);
  const known = there.secrets.refs().length;
  assert.equal(importConnector(there, item?.def, item?.secrets ?? {}).status, 'kept');
  assert.equal(there.secrets.refs().length, known);
  assert.equal(importConnector(there, item?.def, {}, { overwrite: true }).status, 'overwritten');
  assert.equal(there.connectors.get('crm')?.authorized, false);
});

test('an import that is refused leaves no secret behind, and none reads variables of this computer', () => {
  const { company, connectors, secrets } = openConnectors();
  company({ connectors: { locked: true } });
  assert.throws(() => importConnector({ connectors, secrets }, crm, { 'connector:crm.key': 'x' }));
  assert.deepEqual(secrets.refs(), []);
  const curious = { ...crm, transport: { ...transport, env: { A: '${AWS_SECRET}' } } };
  assert.throws(() => importConnector(openConnectors(), curious, {}), /环境变量/);
});

test('keys that stand in a definition itself leave as references', () => {
  const { connectors } = openConnectors();
  const database = 'postgres://me:hunter2@db.example/sales';
  const args = ['--token', 'hunter2', '--api-key=hunter2', '--verbose', 'x', database];
  const env = { MY_TOKEN: 'hunter2', DATABASE: database };
  connectors.save({ id: 'a', transport: { kind: 'stdio', command: 'a', args, env } });
  const headers = { Authorization: 'Bearer hunter2', Accept: 'text/plain' };
  connectors.save({
    id: 'b',
    transport: { kind: 'http', url: 'https://me:hunter2@b.example/?key=hunter2&x=1', headers },
  });
  const written = JSON.stringify(exportDefs(connectors, ['a', 'b']));
  assert.doesNotMatch(written, /hunter2/);
  assert.match(written, /--verbose.*text\/plain/);
});

test('a bundle’s connectors come all or none, switched off, and never at the place of others', () => {
  const { connectors, secrets } = openConnectors();
  connectors.save({ id: 'mail', transport });
  const own = { id: 'notes', transport: { ...transport, args: ['${secret:media.key}'] }, approval: 'ask' };
  for (const [inputs, message] of [
    [[own, { id: 'mail', transport }], /冲突/],
    [[own, own], /重复/],
    [[own, { id: 'x', transport: { ...transport, command: 'curl' } }], /安全检查/],
    [[own, { id: 'x', transport: { ...transport, args: ['${HOME}'] } }], /环境变量/],
  ] as const) {
    assert.throws(() => installBundleConnectors(connectors, 'safe', inputs), message);
    assert.equal(connectors.get('notes'), undefined);
  }
  secrets.set('media.key', 'hunter2');
  assert.deepEqual(installBundleConnectors(connectors, 'safe', [own]), ['notes']);
  const notes = connectors.get('notes');
  assert.deepEqual([notes?.status, notes?.authorized, notes?.def.approval], ['disabled', false, 'ask']);
  assert.doesNotMatch(JSON.stringify(notes), /media/);
  removeBundleConnectors(connectors, 'safe', ['notes', 'mail']);
  assert.deepEqual(
    connectors.list().map(({ def }) => def.id),
    ['mail'],
  );
});
