/*
 * Takes one account's data from one device to another through the real commands, against a local
 * cloud server that the whole file shares. Each signed-in person gets a registry and a scope of
 * their own, while the dialog stub hands all of them the same backup path. The steps therefore
 * build on each other: the export must have written the file before anybody inspects it, and the
 * import must have succeeded before its result is applied and looked up in the history.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { applyPendingImport } from '../archive/pendingImport.ts';
import { SealedFields } from '../sealedFields.ts';
import { codeFor } from '../service/testing/newDevice.ts';
import { contentOf, emptyDevice, writeFiles } from '../testing/homes.ts';
import { accountContext } from '../testing/signedInProcess.ts';
import { registerDataMoves } from './dataMoves.ts';

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: emptyDevice(), port: 0, control: true });
});
after(() => cloud.close());

const PHONE = '13800000001';
const file = join(emptyDevice(), 'data.qvbk');
/**
 * Answers that no system keychain is available, so the test does not depend on the one of the
 * computer it runs on.
 */
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };

/** Somebody at a computer of their own, who always saves and chooses the same file. */
async function signedIn(identifier: string) {
  const { client, context, events } = accountContext(cloud.url);
  const { scope } = context;
  await client.loginByIdentifier(identifier, 'secret');
  await client.tryRefreshAndMe();
  // The export refuses with SIGN_IN_FIRST while no account key is active, so signing in alone is
  // not enough here.
  scope.setActiveAccountKey('home');
  const sealedFields = new SealedFields({ folder: scope.deviceRoot(), secrets: noKeychain, log: silentLog });
  const { registry, ask } = openRegistry();
  const places = () => ({ data: scope.deviceRoot(), home: '/home' });
  registerDataMoves(registry, { ...context, sealedFields, places, appVersion: '1.0.0', dialog: async () => [file] });
  return { ask, events, scope };
}

test('an account moves with its key and a code that its owner gets', async () => {
  const old = await signedIn(PHONE);
  writeFiles(old.scope.privateRoot(), { 'conversations.json': [{ id: 'a' }] });
  // The filter finds no offered category named 'auth', so nothing is left to export and the
  // command fails before any dialog opens.
  await assert.rejects(old.ask('DATA_MIGRATION_EXPORT', { categoryIds: ['auth'] }), { code: 'NOTHING_CHOSEN' });
  // Left without await so that the next request arrives while this one still holds the busy flag.
  const exporting = old.ask('DATA_MIGRATION_EXPORT', { categoryIds: ['conversations'] });
  await assert.rejects(old.ask('DATA_MIGRATION_EXPORT', { categoryIds: ['conversations'] }), { code: 'BUSY' });
  const exported = await exporting;
  assert.ok(exported.ok);
  const { migrationKey } = exported;

  const other = await signedIn('ben@example.com');
  const seen = await other.ask('DATA_MIGRATION_INSPECT');
  assert.ok(seen.ok && seen.accountMatch === false);

  const fresh = await signedIn(PHONE);
  const found = await fresh.ask('DATA_MIGRATION_INSPECT');
  assert.ok(found.ok && found.accountMatch);
  assert.deepEqual(found.header.categories, ['对话']);
  const { requestId: verifyRequestId } = await fresh.ask('DATA_MIGRATION_SEND_VERIFY_CODE');
  const verifyCode = await codeFor(cloud.url, PHONE);
  // Whatever is in `more` is spread last and replaces the right value, so each call below spoils
  // one field at most.
  const bring = (more: object) =>
    fresh.ask('DATA_MIGRATION_IMPORT', { file, migrationKey, verifyCode, verifyRequestId, ...more });
  assert.deepEqual(await bring({ verifyCode: '000000' }), { ok: false, message: '验证码不正确或已过期，请重新获取' });
  // The code is right this time and gets accepted; only the key is wrong. The next call sends the
  // same code again and must succeed without a second check by the service.
  assert.match((await bring({ migrationKey: 'AAAA-BBBB' })).message ?? '', /^解密失败/);
  assert.equal((await bring({})).needsRestart, true, 'a mistyped key costs no second code');
  await fresh.ask('DATA_MIGRATION_RESTART');
  assert.ok(fresh.events.includes('started anew'));
  // The import only prepares the data and asks for a restart. This call stands for that restart
  // and puts the files in place.
  applyPendingImport(fresh.scope, silentLog, { prepare: () => {}, joinAgentHomes: () => {} });
  assert.equal(contentOf(fresh.scope.privateRoot(), 'conversations.json'), '[{"id":"a"}]');
  assert.equal((await fresh.ask('DATA_MIGRATION_HISTORY'))[0]?.status, 'done');
});
