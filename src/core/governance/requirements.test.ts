/*
 * Feeds policies to the reader in two ways: as real files with chosen bytes and permissions, and
 * as plain objects given straight to the parser. The file tests cover where the policy is looked
 * for, its size limit, encodings and what happens when it can't be used. The parser tests cover
 * single fields, where a miswritten value has to end in its strictest reading or be left out, with
 * an issue to tell of it.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type LoadedRequirements, loadRequirements, parseRequirements } from './requirements.ts';

function load(content: string | Uint8Array, mode = 0o600): LoadedRequirements {
  const path = join(mkdtempSync(join(tmpdir(), 'policy-')), 'requirements.json');
  writeFileSync(path, content);
  // The mode given when a file is created is cut by the umask, so the exact bits are set
  // afterwards.
  chmodSync(path, mode);
  return loadRequirements({ path });
}
/** Whoever runs the tests owns the file, and may be an administrator. */
const kinds = ({ issues }: LoadedRequirements) =>
  issues.map(({ kind }) => kind).filter((kind) => kind !== 'writable-by-user');
/**
 * The policy itself is 21 bytes long, and spaces after it are still valid JSON, so the file has
 * exactly the wanted size.
 */
const padded = (bytes: number) => `{"locked":["keymap"]}${' '.repeat(bytes - 21)}`;

test('without a file no company decides', () => {
  const path = join(tmpdir(), 'no-such-folder', 'requirements.json');
  // The comparison is strict: the result must have no requirements field at all, not an undefined
  // one.
  assert.deepEqual(loadRequirements({ path }), { path, issues: [] });
  const env = { QUORVANE_REQUIREMENTS_FILE: path, ProgramData: 'D:\\Data' };
  assert.equal(loadRequirements({ env, allowEnvOverride: true }).path, path);
  // Without allowEnvOverride the variable is passed over, and the folder comes from ProgramData.
  // The backslashes are expected on whatever system the test runs.
  assert.equal(loadRequirements({ env, platform: 'win32' }).path, 'D:\\Data\\Quorvane\\requirements.json');
});

// The second content is valid JSON but no object, and the third is one byte over the limit of
// 1,048,576.
for (const [what, content, issue] of [
  ['is no JSON', '{"rules":', 'unreadable'],
  ['holds no policy', '["rules"]', 'unreadable'],
  ['is too large', padded(1_048_577), 'too-large'],
] as const) {
  test(`a file that ${what} closes all that a company can close`, () => {
    const loaded = load(content);
    assert.deepEqual(kinds(loaded), [issue]);
    // The empty default lets a missing result fail in the comparison below instead of throwing
    // here.
    const { adminGates = {}, conversationModes, computerUse } = loaded.requirements ?? {};
    assert.deepEqual(Object.values(adminGates), Array(5).fill(false));
    assert.deepEqual([conversationModes?.allowed, computerUse?.defaultAppAccess], [['ask'], 'deny']);
  });
}

test('a file is used as long as it can be, whatever its encoding and permissions', () => {
  const locked = (content: string | Uint8Array) => load(content).requirements?.locked;
  assert.deepEqual(locked(padded(1_048_576)), ['keymap']);
  // JSON.parse refuses a leading byte order mark, so the reader has to remove it first, here in
  // UTF-8 and below in UTF-16.
  assert.deepEqual(locked('\uFEFF{"locked":["keymap"]}'), ['keymap']);
  assert.deepEqual(locked(Buffer.from('\uFEFF{"locked":["keymap"]}', 'utf16le')), ['keymap']);
  // Mode 0o666 lets everybody write. The policy still applies, and the issue is just a warning.
  const writable = load('{"locked":["keymap"]}', 0o666);
  assert.deepEqual(writable.requirements?.locked, ['keymap']);
  if (process.platform !== 'win32') assert.equal(writable.issues[0]?.kind, 'writable-by-user');
});

// Each row pairs a policy with the fields to compare; other fields aren't looked at. A rule that
// can't be understood, such as "off" or an empty allow list, turns into a lock on its path. An id
// written out beats its alias in snake case, so computerUse: false wins over computer_use: true.
for (const [policy, holds] of [
  [{ rules: { a: { set: null }, 'b.*': { allow: [1], fallback: 2 } } }, {}],
  [{ rules: { '__proto__.x': { set: 1 } } }, { rules: new Map() }],
  [{ rules: { a: 'off' } }, { locked: ['a'] }],
  [{ rules: { a: { allow: [] } } }, { locked: ['a'] }],
  [{ adminGates: { computer_use: true, computerUse: false } }, { adminGates: { computerUse: false } }],
  [{ adminGates: { remoteExecution: 'no', webCam: 1 } }, { adminGates: { remoteExecution: false, webCam: 1 } }],
  [{ conversationModes: ['plan'] }, { conversationModes: { allowed: ['ask'] } }],
  [{ conversationModes: { allowed: ['plan', 'root'] } }, { conversationModes: { allowed: ['plan'] } }],
  [
    { readOnlySubpaths: ['a', 'a', ' '], readOnlyOnMatch: ' DENY ' },
    { readOnlySubpaths: { patterns: ['a'], onMatch: 'deny' } },
  ],
  [{ readOnlySubpaths: ['a'], readOnlyOnMatch: 'block' }, { readOnlySubpaths: { patterns: ['a'], onMatch: 'deny' } }],
  [{ readOnlyOnMatch: 'deny' }, { readOnlySubpaths: undefined }],
  [{ instructions: ['One\u0007', '', 7, ' Two '] }, { instructions: 'One\n\nTwo' }],
] as const) {
  test(`reads ${JSON.stringify(policy)}`, () => {
    const { requirements } = parseRequirements(policy, 'test');
    for (const [field, value] of Object.entries(holds)) {
      assert.deepEqual(requirements[field as keyof typeof requirements], value);
    }
  });
}

test('an unclear rule about applications denies what it may have meant', () => {
  // The id is trimmed and put in lower case, and the unknown word "block" becomes "deny" for this
  // app alone, so the default stays "allow".
  const macos = { bundleIds: { ' COM.Acme.CRM ': 'block', 'com.acme.pad': 'allow' } };
  const clear = parseRequirements({ computerUse: { defaultAppAccess: 'allow', macos } }, 'test');
  assert.deepEqual(clear.requirements.computerUse, {
    defaultAppAccess: 'allow',
    macos: {
      bundleIds: new Map([
        ['com.acme.crm', 'deny'],
        ['com.acme.pad', 'allow'],
      ]),
    },
  });
  // The issue keeps the key as it was written, spaces and capitals included, so that it can be
  // found in the file.
  assert.deepEqual(
    clear.issues.map(({ path }) => path),
    ['computerUse.macos.bundleIds. COM.Acme.CRM '],
  );
  const windows = { aumids: { '': 'deny' }, exes: [{ publisherName: 'Acme', access: 'allow' }] };
  const unclear = parseRequirements({ computerUse: { defaultAppAccess: 'allow', windows } }, 'test');
  // Neither entry for Windows survives, and no app is left to deny by name, so the default itself
  // falls from "allow" to "deny".
  assert.deepEqual(unclear.requirements.computerUse, { defaultAppAccess: 'deny' });
});

test('of too many read-only paths the first 500 count', () => {
  // The path of 513 characters is one too long and takes none of the 500 places. The 501st good
  // path stops the reading, so the last 100 give one issue together.
  const readOnlySubpaths = Array.from({ length: 600 }, (_, index) => `folder-${index}`);
  const { requirements, issues } = parseRequirements(
    { readOnlySubpaths: ['x'.repeat(513), ...readOnlySubpaths] },
    'test',
  );
  assert.equal(requirements.readOnlySubpaths?.patterns.length, 500);
  assert.deepEqual(
    issues.map(({ detail }) => detail),
    [undefined, 'too-many'],
  );
});
