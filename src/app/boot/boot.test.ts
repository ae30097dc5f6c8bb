/*
 * Runs boot on throwaway resource folders and checks which builds go on to look for downloaded
 * code. The first two cases fulfil every condition, and each later one spoils a single condition.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ABI, keys, PRESET } from '../updates/testing/publishVersion.ts';
import { boot } from './boot.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'boot-'));

/** Whether an application that was built and started like this looks for downloaded code. */
function looksForCode(build: object, env: NodeJS.ProcessEnv = {}, isPackaged = true, hasKey = true): boolean {
  const resources = newFolder();
  // The case's own fields come last, so that { shellAbi: '' } replaces the valid ABI.
  writeFileSync(join(resources, 'build-manifest.json'), JSON.stringify({ preset: PRESET, shellAbi: ABI, ...build }));
  const key = join(resources, 'hot-update-ed25519.pub');
  writeFileSync(key, keys.publicKey.export({ type: 'spki', format: 'pem' }));
  if (!hasKey) rmSync(key);
  let looks = false;
  // boot asks for this folder only after all its conditions have passed, so the call itself is the
  // sign.
  const root = () => {
    looks = true;
    return newFolder();
  };
  const { loader } = boot({ isPackaged, resources, env, args: [], platform: 'linux', root });
  // An error after that point makes boot return without an updater, which fails here instead of
  // passing as a look.
  assert.equal(loader.updater !== undefined, looks);
  return looks;
}

test('only our own installed application, built for it, takes downloaded code', () => {
  assert.equal(looksForCode({}), true);
  assert.equal(looksForCode({ brand: { id: ' quorvane ' } }), true);
  assert.equal(looksForCode({ brand: { id: 'harbour' } }), false);
  assert.equal(looksForCode({ shellAbi: '' }), false);
  assert.equal(looksForCode({}, { QUORVANE_DISABLE_HOT_UPDATE: '1' }), false);
  assert.equal(looksForCode({}, {}, false), false);
  assert.equal(looksForCode({}, {}, true, false), false);
});
