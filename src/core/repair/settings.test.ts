/*
 * Damages config.yaml in a temporary agent home in several ways and checks what mendSettings
 * restores and tells. The model is really written to the file, so the assertions read it back from
 * disk.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { upsertConfigSection } from '../models/agentHome/configFile.ts';
import { agentHome, configOf } from '../models/agentHome/testing/homes.ts';
import { mendSettings } from './settings.ts';

const sound = 'agent:\n  max_turns: 3 # mine\n';
const mend = (home: string) =>
  mendSettings({
    agentHome: home,
    writeModel: async () => upsertConfigSection(home, 'model', { default: 'm-1' }),
    log: silentLog,
  });

// An empty or absent file gets the notice that mendSettings writes itself; the other two get the
// one that comes with the file's repair.
for (const [what, damage, told] of [
  ['has lost its content', (path: string) => writeFileSync(path, ''), /重启应用/],
  ['is gone', () => {}, /重启应用/],
  ['is a folder now', (path: string) => mkdirSync(join(path, 'x'), { recursive: true }), /副本/],
  ['is a link to itself', (path: string) => symlinkSync('config.yaml', path), /副本/],
] as const) {
  test(`a settings file that ${what} gets its model back at once, and people hear of the rest`, async () => {
    const home = agentHome(sound);
    const path = join(home, 'config.yaml');
    // The path has to be free first, since neither a folder nor a link can be made over an
    // existing file.
    unlinkSync(path);
    damage(path);
    const { notice = '' } = await mend(home);
    assert.match(notice, told);
    assert.match(configOf(home), /default: m-1/);
    // The new config.yaml and one more entry beside it.
    if (told.source === '副本') assert.equal(readdirSync(home).length, 2);
  });
}

test('sound settings stay as they are', async () => {
  const home = agentHome(sound);
  assert.deepEqual(await mend(home), { actions: [] });
  assert.equal(readFileSync(join(home, 'config.yaml'), 'utf8'), sound);
  // Nothing was set aside either.
  assert.deepEqual(readdirSync(home), ['config.yaml']);
});
