/*
 * Checks where resources, manifests and device-local data are looked up. Most tests build an
 * installation on disk whose active.json names a runtime, then vary that name or the manifests
 * around it. The last group needs no disk, since `deviceLocalDir` works on paths and takes
 * platform and environment as arguments.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  codeManifest,
  codeVersion,
  deviceLocalDir,
  type Installation,
  runtimeResourcesPath,
  shellResource,
} from './resources.ts';

/**
 * Only `runtime` gets a "vendor" folder, whatever `active` names, so the two can be made to
 * disagree. The constant is declared further down, which works because the function is first
 * called after that.
 */
function installation(active: unknown): Installation {
  const userDataDir = mkdtempSync(join(tmpdir(), 'data-'));
  const runtimes = join(userDataDir, 'runtimes', 'cdn');
  mkdirSync(join(runtimes, runtime, 'vendor'), { recursive: true });
  writeFileSync(join(runtimes, 'active.json'), JSON.stringify({ directory: active }));
  return { userDataDir, resourcesDir: '/app/resources', isPackagedApp: true, shellVersion: '1.0.0' };
}

const runtime = `r-${'0'.repeat(20)}-${'1'.repeat(8)}`;

test('the downloaded runtime counts while the rest stays with the application', () => {
  const installed = installation(runtime);
  const vendor = join(installed.userDataDir, 'runtimes', 'cdn', runtime, 'vendor');
  // "vendor" is not among `LIGHT_RESOURCES`, so it follows the downloaded runtime; "roles" is, so
  // it stays in the resources folder.
  assert.equal(shellResource(installed, 'vendor'), vendor);
  assert.equal(shellResource(installed, 'roles', 'a.yaml'), join('/app/resources', 'roles', 'a.yaml'));
  assert.equal(codeVersion({ ...installed, hotVersion: '1.0.1' }), '1.0.1');
});

test('the manifests that downloaded code brings count, and the installed ones where it brings none', () => {
  const folderWith = (...names: readonly string[]) => {
    const folder = mkdtempSync(join(tmpdir(), 'manifests-'));
    // Each manifest names the folder it lies in, so `from` tells which copy was read.
    for (const name of names) writeFileSync(join(folder, name), JSON.stringify({ from: folder }));
    return folder;
  };
  const resourcesDir = folderWith('runtime-feed.json', 'engine-manifest.json');
  const hotManifestsDir = folderWith('runtime-feed.json');
  const installed = { ...installation(runtime), resourcesDir };
  const updated = { ...installed, hotManifestsDir };
  assert.equal(codeManifest(installed, 'runtime-feed.json').from, resourcesDir);
  assert.equal(codeManifest(updated, 'runtime-feed.json').from, hotManifestsDir);
  // The choice is made for each file: the downloaded folder exists but lacks this manifest, so the
  // installed one is read.
  assert.equal(codeManifest(updated, 'engine-manifest.json').from, resourcesDir);
});

// The first three fail the pattern for runtime names, `undefined` because JSON drops the field and
// it is read as an empty text. The last has the right form, but no such folder with a "vendor"
// exists.
for (const active of [undefined, '', '..', `r-${'0'.repeat(20)}-${'2'.repeat(8)}`]) {
  test(`without a sound download (${active}) the runtime is the application's own`, () => {
    assert.equal(runtimeResourcesPath(installation(active)), '/app/resources');
  });
}

// In the first case the path from /roaming to the data folder is "Quorvane", which is put under
// /local with the kind behind it. The others give nothing: a folder outside the roaming part, the
// roaming folder itself, whose relative path is empty, and another platform.
for (const [platform, data, place] of [
  ['win32', '/roaming/Quorvane', '/local/Quorvane/models'],
  ['win32', '/elsewhere/Quorvane', undefined],
  ['win32', '/roaming', undefined],
  ['linux', '/roaming/Quorvane', undefined],
] as const) {
  test(`on ${platform} the twin of ${data} is ${place ?? 'missing'}`, () => {
    const env = { APPDATA: '/roaming', LOCALAPPDATA: '/local' };
    // `join` gives the expected path the separators of the system that runs the test; `&&` lets
    // `undefined` through.
    assert.equal(deviceLocalDir('models', data, { platform, env }), place && join(place));
  });
}
