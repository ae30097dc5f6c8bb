/*
 * Runs the expert commands against a real role loader on a temporary folder, asking through the
 * registry as a page would. What a command changes is looked up in three places: its answer, the
 * role's file and the shared list of roles. The tests share one folder and one registry, both set
 * up before the first of them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { BUILTIN_ROLES } from './catalogue.ts';
import { isValidExpertDirectionName, registerExperts } from './expertCommands.ts';
import { followRoles, rolePublisher } from './reloadRoles.ts';
import { RoleLoader } from './roleLoader.ts';

const folder = mkdtempSync(join(tmpdir(), 'experts-'));
const custom = join(folder, 'roles', 'custom');
const roleLoader = new RoleLoader({
  directories: [{ path: custom, source: 'custom' }],
  watchCustom: false,
  version: '1',
});
/**
 * Carries what the loader loads into BUILTIN_ROLES, where the tests below look for created and
 * deleted experts.
 */
const unfollow = followRoles(roleLoader, rolePublisher({ setRoleEngineMapping: () => {} }));
after(() => {
  unfollow();
  rmSync(folder, { recursive: true, force: true });
});

const { registry, ask } = openRegistry();
registerExperts(registry, {
  scope: { accountPath: (...parts) => join(folder, ...parts) },
  roleLoader,
  conversations: { list: async () => [], update: async () => undefined },
  profileOf: () => undefined,
  log: silentLog,
});

const draft = { name: '顾问', description: 'Advises', systemPrompt: 'Advise.' };

// The limit is 64 characters. Device names of Windows are refused in either case and with an
// extension, but only as the whole name before the dot: con fails, console passes.
for (const [name, isValid] of [
  ['财务', true],
  ['a'.repeat(64), true],
  ['a'.repeat(65), false],
  ['', false],
  ['con', false],
  ['LPT1.txt', false],
  ['console', true],
  ['[x', false],
  ['x.', false],
  ['.x', false],
  ['..', false],
  ['a/b', false],
  ['Node_Modules', false],
] as const) {
  // The title shows 20 characters, so the names of 64 and 65 letters differ there only by "may"
  // and "may not".
  test(`a business area ${isValid ? 'may' : 'may not'} be called "${name.slice(0, 20)}"`, async () => {
    assert.equal(isValidExpertDirectionName(name), isValid);
  });
}

test('an expert that is changed keeps what else its file says', async () => {
  const { id } = await ask('EXPERT_CREATE', { ...draft, department: 'trade', icon: '🚢' });
  // If the role isn't listed the path is empty, and reading it below makes the test fail.
  const { filePath = '' } = BUILTIN_ROLES.find((role) => role.id === id) ?? {};
  assert.match(String(id), /^trade-emp-[0-9a-z]{5}$/);
  // Edits the file behind the application's back, adding a known field and one that LoadedRole
  // doesn't have. The update must leave both lines as they were typed.
  writeFileSync(filePath, readFileSync(filePath, 'utf8').replace('tier:', 'tags: [ships, ports]\nauthor: Ann\ntier:'));
  // Sends the description alone; name, icon and prompt have to come from what was there.
  const { role } = await ask('EXPERT_UPDATE', { roleId: String(id), description: 'Knows ships' });
  assert.partialDeepStrictEqual(role, {
    name: '顾问',
    description: 'Knows ships',
    icon: '🚢',
    systemPrompt: 'Advise.',
  });
  assert.match(readFileSync(filePath, 'utf8'), /tags: \[ships, ports\]\nauthor: Ann/);
  assert.deepEqual(await ask('EXPERT_DELETE', { roleId: String(id) }), { ok: true, deletedId: id });
  assert.equal(
    BUILTIN_ROLES.some((known) => known.id === id),
    false,
  );
});

test('an expert may have a name that no file could have', async () => {
  // Four characters a hundred times, less the trimmed last space, make 399: the name is neither
  // cut nor held to the rule for business areas.
  const { ok, role } = await ask('EXPERT_CREATE', { ...draft, name: 'Con '.repeat(100).trim() });
  assert.deepEqual([ok, role?.name.length], [true, 399]);
});

// A refusal is an answer with ok set to false, not an error. The draft is valid except for the one
// field that each create request overrides.
test('what is missing, and what belongs to the application, is refused', async () => {
  assert.partialDeepStrictEqual(await ask('EXPERT_CREATE', { ...draft, systemPrompt: ' ' }), { ok: false });
  assert.partialDeepStrictEqual(await ask('EXPERT_CREATE', { ...draft, department: '../x' }), { ok: false });
  assert.partialDeepStrictEqual(await ask('EXPERT_UPDATE', { ...draft, roleId: 'general_assistant' }), { ok: false });
  assert.partialDeepStrictEqual(await ask('EXPERT_DELETE', { roleId: 'general_assistant' }), { ok: false });
});
