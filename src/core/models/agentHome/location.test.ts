/*
 * Checks where the agent's runtime and home are found, with a made-up list of files and a made-up
 * account path, so the disk is not consulted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { currentAgentHome, probeAgentRuntime } from './location.ts';

// Only Windows falls back to the x64 build: darwin-arm64 passes over darwin-x64 and ends at venv.
// A bundled python.exe without the quorvane_core package is no runtime.
for (const [platform, arch, files, place] of [
  ['linux', 'x64', ['/v/dist/linux-x64/quorvane'], 'dist'],
  ['darwin', 'arm64', ['/v/.venv/bin/quorvane', '/v/dist/darwin-x64/quorvane'], 'venv'],
  ['win32', 'arm64', ['\\v\\dist\\win32-x64\\quorvane.exe'], 'dist'],
  ['win32', 'x64', ['\\v\\dist\\win32-x64\\python\\python.exe'], undefined],
  ['win32', 'x64', ['\\v\\.venv\\Scripts\\quorvane.exe'], 'venv'],
] as const) {
  test(`finds ${place ?? 'no runtime'} on ${platform}-${arch} with ${files}`, () => {
    const exists = (path: string) => (files as readonly string[]).includes(path);
    assert.equal(probeAgentRuntime({ platform, arch, vendorRoot: '/v', exists }), place);
  });
}

test('the agent’s home follows the account unless the configuration names one', () => {
  const scope = { accountPath: (...segments: string[]) => ['/me', ...segments].join('/') };
  assert.equal(currentAgentHome({}, scope), '/me/quorvane-agent');
  // A configured home is used as it stands, without the account's path.
  assert.equal(currentAgentHome({ engines: { 'quorvane-agent': { quorvaneHome: '/mine' } } }, scope), '/mine');
});
