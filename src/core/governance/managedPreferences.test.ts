/*
 * Checks how a machine's and a user's property list become one policy. The load helper writes both
 * into a fresh temporary folder laid out as the loader expects, then hands in a reader that parses
 * JSON, so no system tool runs. The tests compare the merged requirements, the issues and the
 * paths that come back.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../base/loose.ts';
import { loadMacManagedRequirements, macManagedPreferencePaths } from './managedPreferences.ts';

/** Lists hold JSON here: the tool that reads real ones is a Mac's own. */
function load(machine: Loose | string, user: Loose, platform: NodeJS.Platform = 'darwin') {
  const root = mkdtempSync(join(tmpdir(), 'managed-'));
  const write = (path: string, content: Loose | string) =>
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  // The folder has to exist first, because writing a file doesn't create its parents.
  mkdirSync(join(root, 'ann'));
  write(join(root, 'app.plist'), machine);
  write(join(root, 'ann', 'app.plist'), user);
  const readPlist = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
  // These files belong to whoever runs the tests, so the check for uid 0 has to be skipped.
  return loadMacManagedRequirements({ platform, bundleId: 'app', user: 'ann', root, readPlist, skipOwnerCheck: true });
}

test('of the machine’s and the user’s list the stricter answer wins, and each contradiction is told', () => {
  const { requirements, issues } = load(
    {
      rules: { 'approval.autoReview': { set: true }, a: { allow: [1, 2, 3], fallback: 1 }, b: { set: 2 } },
      conversationModes: { allowed: ['ask', 'plan'], default: 'craft' },
      adminGates: { computerUse: true },
      computerUse: { defaultAppAccess: 'allow', macos: { bundleIds: { x: 'allow' } } },
    },
    {
      rules: { 'approval.autoReview': { set: false }, a: { allow: [3, 2], fallback: 3 }, b: { allow: [1, 2] } },
      conversationModes: { allowed: ['craft'], default: 'plan' },
      adminGates: { computer_use: false },
      computerUse: { defaultAppAccess: 'ask', macos: { bundleIds: { x: 'deny' } } },
    },
  );
  // For "a", filtering [1, 2, 3] by [3, 2] keeps the machine's order and gives [2, 3]. The
  // fallback 1 is no longer allowed, so 3 follows. For "b", 2 is within [1, 2], hence no conflict.
  assert.deepEqual(Object.fromEntries(requirements?.rules ?? []), {
    'approval.autoReview': { set: true },
    a: { allow: [2, 3], fallback: 3 },
    b: { set: 2 },
  });
  // The lists share nothing, so "ask" remains, and neither "craft" nor "plan" can stay as the
  // default.
  assert.deepEqual(requirements?.conversationModes, { allowed: ['ask'] });
  assert.deepEqual(requirements?.adminGates, { computerUse: false });
  const bundleIds = new Map([['x', 'deny']]);
  assert.deepEqual(requirements?.computerUse, { defaultAppAccess: 'ask', macos: { bundleIds } });
  assert.deepEqual(
    issues.map(({ path }) => path),
    ['approval.autoReview', 'conversationModes.allowed'],
  );
});

test('a damaged list closes everything, whatever the other one says; other systems have none', () => {
  // The machine's list is read first, so its issue comes first. The user's open gate can't reopen
  // what the damaged list closed.
  const { requirements, issues, paths } = load('damaged', { adminGates: { computerUse: true } });
  assert.deepEqual(Object.values(requirements?.adminGates ?? {}), Array(5).fill(false));
  assert.deepEqual([issues[0]?.kind, issues[0]?.source, paths.length], ['unreadable', `macos-managed:${paths[0]}`, 2]);
  assert.deepEqual(load({}, {}, 'linux').paths, []);
});

test('a user’s name leads nowhere else', () => {
  for (const name of ['..', 'a/b', '   ']) assert.equal(macManagedPreferencePaths('app', name).length, 1);
});
