/*
 * Runs the device markers against real files in a fresh folder. The install id is read twice in
 * each case, since being the same again is what counts; the team mark is compared by content,
 * which holds its time and would show a second write.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { test } from 'node:test';
import { AccountScope } from './accountScope.ts';
import { noteAccountOnDevice, readOrCreateInstallId } from './deviceMarkers.ts';
import { contentOf, emptyDevice, writeFiles } from './testing/homes.ts';

// Five characters are too few and 129 one too many for the allowed 8 to 128.
for (const [stored, stays] of [
  [' abc-_123\n', true],
  ['short', false],
  ['x'.repeat(129), false],
  ['not/allowed/here', false],
] as const) {
  test(`the install id "${stored.trim().slice(0, 20)}" ${stays ? 'stays' : 'is replaced for good'}`, () => {
    const device = emptyDevice();
    writeFiles(device, { 'install-id': stored });
    const id = readOrCreateInstallId(device);
    assert.match(id, stays ? /^abc-_123$/ : /^[0-9a-f]{32}$/);
    assert.equal(readOrCreateInstallId(device), id);
  });
}

test('an install id that can not be read now is the same again later', (context) => {
  const device = emptyDevice();
  const id = readOrCreateInstallId(device);
  // Any error but ENOENT gives a passing id and leaves the file alone.
  const reading = context.mock.method(fs, 'readFileSync', () => {
    throw Object.assign(new Error('too many open files'), { code: 'EMFILE' });
  });
  // Named imports of fs see the mock, and later its removal, only after this.
  syncBuiltinESMExports();
  assert.notEqual(readOrCreateInstallId(device), id);
  reading.mock.restore();
  syncBuiltinESMExports();
  assert.equal(readOrCreateInstallId(device), id);
});

test('the first account of a team leaves a mark that stays', () => {
  const device = emptyDevice();
  const scope = new AccountScope(device);
  // None of these is a user profile bound to a team.
  for (const user of [{ id: 1, masterPhone: '  ' }, { error: 'expired', orgId: 'x' }, {}, null]) {
    noteAccountOnDevice(scope, user);
    assert.equal(contentOf(device, 'team-account.json'), undefined);
  }
  noteAccountOnDevice(scope, { id: 1, orgId: 'x' });
  const mark = contentOf(device, 'team-account.json');
  noteAccountOnDevice(scope, { id: 2, masterId: 1 });
  assert.ok(mark);
  assert.equal(contentOf(device, 'team-account.json'), mark);
});
