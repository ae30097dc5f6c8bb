/*
 * Moves an account between two made-up computers in temporary folders and checks what arrives.
 * Most tests go the same way: `computer()` lays out a home, `save()` writes the sealed file and
 * returns its migration key, `open()` checks that file and stages its contents, and `start()`
 * plays the next launch, which merges the staged data into the home. The order matters, because
 * the home keeps its old contents until `start()`. Some tests skip the export and write a staging
 * folder or a pending note by hand, to reach states that a killed or foreign import would leave.
 * Leftovers are looked for by listing the device folder, where `accounts` should remain.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { decryptLocalConfigString, encryptLocalConfigString } from '../../../base/localSeal.ts';
import { silentLog } from '../../../base/log/log.ts';
import { AccountScope } from '../accountScope.ts';
import { PRIVATE_ITEMS } from '../moving/privateItems.ts';
import { SealedFields } from '../sealedFields.ts';
import { ConnectorSecretStore } from '../secretStore.ts';
import { contentOf, emptyDevice, writeFiles } from '../testing/homes.ts';
import { interruptAt } from '../testing/interruptions.ts';
import { CATEGORY_IDS, mayTravel } from './categories.ts';
import { exportAccount } from './exportAccount.ts';
import { MoveHistory } from './history.ts';
import { importAccount } from './importAccount.ts';
import { applyPendingImport } from './pendingImport.ts';

/**
 * Reports that no keychain is there, so secrets have to be sealed in another way. The two stubs
 * return nothing useful: a secret that went through them would come back empty, and the check for
 * `hunter2` would fail.
 */
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };
const onProgress = () => {};

/** A computer on which the account "ann" is in use. */
function computer(files: Readonly<Record<string, unknown>> = {}) {
  // A new folder for each call, so two computers in one test share nothing but the exported file.
  const device = emptyDevice();
  const scope = new AccountScope(device);
  // Comes before `privateRoot()` is asked, because the home wanted here is the one of the active
  // account.
  scope.setActiveAccountKey('ann');
  const home = scope.privateRoot();
  // Made even when there are no files to write, because tests list the home of an unused computer
  // and expect an empty list, not an error.
  mkdirSync(home, { recursive: true });
  writeFiles(home, files);
  const sealedFields = new SealedFields({ folder: device, secrets: noKeychain, log: silentLog });
  const secrets = new ConnectorSecretStore(scope, 'connectors/secrets.json', sealedFields);
  // `home` lies beside the device folder, yet its path begins with the same letters: for `/x/d` it
  // is `/x/d-home`. Code that moves paths by a bare prefix would spoil it, and the test about
  // folder names relies on that.
  const places = () => ({ data: device, work: join(device, 'Documents'), home: `${device}-home` });
  const needs = { scope, sealedFields, places, log: silentLog, appVersion: '1.0.0' };
  const target = join(device, 'ann.qvbk');
  return {
    ...{ device, home, scope, sealedFields, secrets, target },
    // Takes every category unless told otherwise, `media` included, which people would have to
    // tick themselves.
    save: (categories = CATEGORY_IDS) => exportAccount(needs, { accountId: 'id-ann', categories, target, onProgress }),
    // The default account is the one that `save()` binds the file to. An empty string is not
    // replaced by the default, so it can stand for nobody being signed in.
    open: (file: string, migrationKey: string, accountId = 'id-ann') =>
      importAccount(needs, { file, migrationKey, accountId, onProgress }),
    // Both callbacks do nothing here. The test that cares when they are called runs
    // `applyPendingImport` itself with callbacks that record their arguments.
    start: () => applyPendingImport(scope, silentLog, { prepare: () => {}, joinAgentHomes: () => {} }),
  };
}

const rowsIn = (path: string) => {
  // `using` closes the database when the function returns, so no open handle gets in the way of a
  // later start or listing.
  using database = new DatabaseSync(path);
  return database
    .prepare('SELECT id FROM memory_entries ORDER BY id')
    .all()
    .map(({ id }) => id);
};

/**
 * Hands back an open database, which the caller must close or hold with `using`. While it is open
 * in WAL mode, new rows may stand in the `-wal` file alone; closing the last connection brings
 * them into the main file.
 */
const memoryWith = (path: string, ...ids: string[]) => {
  const database = new DatabaseSync(path);
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE memory_entries (id TEXT PRIMARY KEY, value TEXT)');
  for (const id of ids) database.prepare('INSERT INTO memory_entries VALUES (?, ?)').run(id, id);
  return database;
};

test('an account is the same on another computer, secrets and unsaved changes included', async () => {
  // Each JSON item holds its own name as an id, so a file that arrives under another's name or
  // with another's contents is noticed.
  const everything = Object.fromEntries(
    PRIVATE_ITEMS.filter((item) => /\.json/.test(item)).map((item) => [item, [{ id: item }]]),
  );
  const old = computer({ ...everything, 'transcripts/a.jsonl': '{"text":"Hello"}\n', 'roles/custom/x.md': '# X' });
  old.secrets.set('crm', 'hunter2');
  const agentHome = join(old.home, 'quorvane-agent');
  // Sealed with a key that belongs to this agent folder, and `mayTravel` keeps that key file at
  // home. The password can therefore arrive only if the export opens it and the other computer
  // seals it anew.
  writeFiles(agentHome, { 'databases.json': [{ name: 'shop', password: encryptLocalConfigString('pw', agentHome) }] });
  // Open, as while the application runs: its rows stand in a side file only.
  using _memory = memoryWith(join(old.home, 'shared-memory.db'), 'run-1');
  // A coalesced write may still be waiting when the export begins, so the export has to see to it
  // first or the last edit is lost.
  writeFileCoalesced(join(old.home, 'workspaces.json'), () => '[{"id":"just typed"}]');
  // This record exists only once the registered callback has run, so finding it on the other
  // computer proves that the export calls it before it copies.
  old.scope.beforeCopy(() => writeFiles(old.home, { 'token-usage/records.json': [{ id: 'just spent' }] }));

  const migrationKey = await old.save();
  assert.match(migrationKey, /^([A-Z2-9]{4}-){5}[A-Z2-9]{4}$/);
  // Latin-1 turns each byte into one character, so binary data can be searched for plain text.
  const sealed = readFileSync(old.target, 'latin1');
  for (const secret of ['hunter2', 'just typed', 'Hello']) assert.doesNotMatch(sealed, new RegExp(secret));

  const fresh = computer();
  // Typed as people might: small letters, and blanks for dashes. `asMeant` brings both forms to
  // the same 24 characters before the key is derived.
  await fresh.open(old.target, migrationKey.toLowerCase().replaceAll('-', ' '));
  assert.equal(contentOf(fresh.home, 'conversations.json'), undefined, 'nothing changes before the next start');
  fresh.start();

  // Leaves out what must not travel, and also the `.db-wal` and `.db-shm` files, which stand in
  // the old home because its database is still open.
  const travels = (name: string) => mayTravel(name) && !/\.db-/.test(name);
  assert.deepEqual(readdirSync(fresh.home).filter(travels).sort(), readdirSync(old.home).filter(travels).sort());
  for (const name of Object.keys(everything).filter(travels)) {
    assert.equal(contentOf(fresh.home, name), contentOf(old.home, name), name);
  }
  assert.equal(contentOf(fresh.home, 'transcripts', 'a.jsonl'), '{"text":"Hello"}\n');
  assert.deepEqual(rowsIn(join(fresh.home, 'shared-memory.db')), ['run-1']);
  assert.match(contentOf(fresh.home, 'token-usage', 'records.json') ?? '', /just spent/);
  assert.equal(fresh.secrets.get('crm'), 'hunter2');
  const freshAgent = join(fresh.home, 'quorvane-agent');
  const [shop] = JSON.parse(contentOf(freshAgent, 'databases.json') ?? '');
  // Opened with the new folder's own key, which shows that the password was sealed again there.
  assert.equal(decryptLocalConfigString(shop.password, freshAgent), 'pw');
  // The staging folder and the pending note are gone; besides the accounts, only the key for
  // locally sealed values has been added.
  assert.deepEqual(readdirSync(fresh.device).sort(), ['accounts', 'local-config-crypto-v1.key']);
  assert.equal(new MoveHistory(fresh.home).all()[0]?.status, 'done');
});

test('an import only adds to what the account has there already', async () => {
  // The one case here in which the file wins: this profile replaces the one on the used computer,
  // which has the provider `free` and no `modelChosenByUser`. The worker keys of both sides are
  // joined as usual.
  const chosen = { provider: 'deepseek', modelChosenByUser: true };
  const old = computer({
    'conversations.json': { version: 1, conversations: [{ id: 'a', title: 'old' }, { id: 'b' }] },
    'settings.json': { version: 1, chosen: { textSize: 'large', theme: 'dark' } },
    'sessions.json': { s1: { roleName: 'old', extra: 1 }, s2: {} },
    'app-config-overrides.json': { brain: { profiles: { default: chosen } }, workerApiKeys: { deepseek: 'k' } },
    'connectors/connectors.json': { version: 1, connectors: { crm: {}, mail: { name: 'old' } } },
    'knowledge-base/documents/prices.json': ['old price'],
  });
  memoryWith(join(old.home, 'shared-memory.db'), 'run-1', 'run-2').close();
  const migrationKey = await old.save();

  const used = computer({
    'conversations.json': { version: 1, conversations: [{ id: 'a', title: 'new' }] },
    'settings.json': { version: 1, chosen: { theme: 'light' } },
    'sessions.json': { s1: { roleName: 'new' } },
    'app-config-overrides.json': {
      brain: { profiles: { default: { provider: 'free' } } },
      workerApiKeys: { own: 'o' },
    },
    'connectors/connectors.json': { version: 1, connectors: { mail: { name: 'new' } } },
    'knowledge-base/documents/prices.json': ['new price'],
  });
  // `run-2` is on both sides and must come out once, so `run-1, run-2` and `run-2, run-3` make
  // three rows.
  memoryWith(join(used.home, 'shared-memory.db'), 'run-2', 'run-3').close();
  await used.open(old.target, migrationKey);
  used.start();
  const stored = (name: string) => JSON.parse(contentOf(used.home, name) ?? '');
  assert.deepEqual(stored('conversations.json').conversations, [{ id: 'a', title: 'new' }, { id: 'b' }]);
  // Settings are joined key by key: `textSize` is missing here and comes in, while `theme` stays
  // `light`.
  assert.deepEqual(stored('settings.json').chosen, { textSize: 'large', theme: 'light' });
  // Sessions are joined by whole entries: `s1` is kept as it is here, without gaining `extra` from
  // the file, and `s2` is added.
  assert.deepEqual(stored('sessions.json'), { s1: { roleName: 'new' }, s2: {} });
  assert.deepEqual(stored('connectors/connectors.json').connectors, { crm: {}, mail: { name: 'new' } });
  assert.deepEqual(stored('knowledge-base/documents/prices.json'), ['new price']);
  assert.deepEqual(rowsIn(join(used.home, 'shared-memory.db')), ['run-1', 'run-2', 'run-3']);
  const models = stored('app-config-overrides.json');
  assert.deepEqual([models.brain.profiles.default, models.workerApiKeys], [chosen, { deepseek: 'k', own: 'o' }]);
});

// Each side builds the same files from different arguments, so a value tells where it came from.
// The title repeats the date of the last message, and a fact's id begins with the number of lines
// said: 4 on the old computer and 3 on the used one.
test('what went on at the other computer since an earlier import joins what is here', async () => {
  const line = (id: string) => `{"id":"${id}"}\n`;
  const files = (
    runs: readonly string[],
    said: readonly string[],
    papers: readonly string[],
    lastMessageAt: string,
  ) => ({
    'workspaces.json': [
      {
        id: 'w',
        departments: [{ id: 'd', tasks: [{ id: 't', runs: runs.map((runId, startedAt) => ({ runId, startedAt })) }] }],
      },
    ],
    'conversations.json': { version: 1, conversations: [{ id: 'c', title: lastMessageAt, lastMessageAt }] },
    'transcripts/c.jsonl': said.map(line).join(''),
    'knowledge-base/.knowledge/g/graph.json': { version: 1, docs: Object.fromEntries(papers.map((id) => [id, {}])) },
    'knowledge-base/.knowledge/g/facts.json': {
      facts: papers.map((docId) => ({ id: `${said.length}${docId}`, sources: [{ docId }] })),
    },
  });
  const trail = (...times: readonly number[]) => ({ 'audit/a.jsonl': times.map((at) => `{"at":${at}}\n`).join('') });
  const old = computer({
    ...files(['r1', 'r2'], ['1', 'taken back', '2', '3'], ['p1', 'p2'], '2026-02'),
    ...trail(1, 2),
  });
  // Not a message but a line that deletes message `1`. It is appended after the others, since such
  // a line has to follow what it deletes.
  const takenBack = '{"$op":"del","id":"1"}\n';
  appendFileSync(join(old.home, 'transcripts', 'c.jsonl'), takenBack);
  const used = computer({ ...files(['r1'], ['1', '2', 'said here'], ['p1'], '2026-01'), ...trail(1, 3) });
  const migrationKey = await old.save();
  // The same file is brought in twice. The second round must change nothing, or runs, messages and
  // audit lines would double with every repeated import.
  for (const _again of [1, 2]) {
    await used.open(old.target, migrationKey);
    used.start();
  }
  const stored = (name: string) => JSON.parse(contentOf(used.home, name) ?? '');
  const { runs } = stored('workspaces.json')[0].departments[0].tasks[0];
  assert.deepEqual(
    runs.map(({ runId }: { runId: string }) => runId),
    ['r1', 'r2'],
  );
  // The last line that both sides have is `2`. What follows it in the file, `3` and the deletion,
  // is put after `said here`. `taken back` stands before `2` in the file and is missing here, so
  // it is not brought back.
  assert.equal(
    contentOf(used.home, 'transcripts/c.jsonl'),
    ['1', '2', 'said here', '3'].map(line).join('') + takenBack,
  );
  // Times 1, 2 and 1, 3 become 1, 2, 3: the shared line stays single and the new one is put in its
  // place by time, not at the end.
  assert.equal(contentOf(used.home, 'audit/a.jsonl'), trail(1, 2, 3)['audit/a.jsonl']);
  // The title stays as it is here, but the date moves on to the later of the two, because newer
  // messages have come in.
  assert.deepEqual(stored('conversations.json').conversations, [
    { id: 'c', title: '2026-01', lastMessageAt: '2026-02' },
  ]);
  const { facts } = stored('knowledge-base/.knowledge/g/facts.json');
  // Facts follow their papers. `p1` is known here, so its fact `3p1` stays and `4p1` is left out;
  // `p2` is new and brings `4p2`.
  assert.deepEqual(
    facts.map(({ id }: { id: string }) => id),
    ['3p1', '4p2'],
  );
});

test('papers that lie in a folder of somebody’s choice travel, and nothing else from there', async () => {
  const papers = join(emptyDevice(), 'papers');
  const old = computer({ 'knowledge-base.settings.json': { root: papers, autoReference: false } });
  // The settings name a folder that doesn't exist yet. The export refuses rather than write a file
  // that silently lacks the papers.
  await assert.rejects(old.save(), { code: 'KNOWLEDGE_MISSING' });
  writeFiles(papers, { 'documents/a.txt': 'A', '.knowledge/library.json': { version: 1 }, 'diary.txt': 'private' });
  const fresh = computer();
  await fresh.open(old.target, await old.save());
  fresh.start();
  // `root` is dropped, because that path means nothing on another computer; the papers now lie in
  // the home's own `knowledge-base`.
  assert.equal(contentOf(fresh.home, 'knowledge-base.settings.json'), '{"autoReference":false}');
  assert.equal(contentOf(fresh.home, 'knowledge-base/documents/a.txt'), 'A');
  assert.deepEqual(readdirSync(join(fresh.home, 'knowledge-base')).sort(), ['.knowledge', 'documents']);
  // The folder is taken out of the travelling copy only. The old computer must go on finding its
  // papers.
  assert.match(contentOf(old.home, 'knowledge-base.settings.json') ?? '', /papers/);
});

test('texts that name the application’s folders name those of the other computer then', async () => {
  const old = computer();
  // `demands` and `said` name places that move. In JSON the line break is written as `\n`, so a
  // letter n stands right before the path in `said`, and a full stop follows it; neither may hide
  // the path. `elsewhere` holds two lookalikes: the device path inside a longer one, and a folder
  // whose name merely begins like it.
  const named = ({ device, home }: { device: string; home: string }) => ({
    demands: join(home, 'workspaces', 'demands.json'),
    said: `Wrote\n${join(device, 'Documents', '报价 1.txt')}.`,
    elsewhere: `/mnt${device}/a and ${device}-home`,
  });
  const paper = JSON.stringify(named(old));
  writeFiles(old.home, {
    ...{ 'workspaces.json': [named(old)], 'transcripts/a.jsonl': paper, 'knowledge-base/documents/a.json': named(old) },
    'work-folders.json': { path: `${old.device}-home/offers` },
    'hooks/hooks.json': { command: `${old.device}-home/check.sh` },
    'yelvo-api/platform-credentials.json': { email: { EMAIL_PASSWORD: 'pw' } },
    'yelvo-api/yelvo-api.pid': { pid: 1 },
  });
  using memory = memoryWith(join(old.home, 'shared-memory.db'), 'run-1');
  memory.prepare('UPDATE memory_entries SET value = ?').run(paper);
  // This computer has its own process file for the service. It must keep it, since only the
  // credentials in that folder may travel.
  const fresh = computer({ 'yelvo-api/yelvo-api.pid': { pid: 2 } });
  await fresh.open(old.target, await old.save());
  fresh.start();
  // The expected text has the new computer's folders in `demands` and `said`, but `elsewhere`
  // exactly as it was.
  const moved = JSON.stringify({ ...named(fresh), elsewhere: named(old).elsewhere });
  assert.equal(contentOf(fresh.home, 'workspaces.json'), `[${moved}]`);
  assert.equal(contentOf(fresh.home, 'transcripts/a.jsonl'), moved);
  // People's own documents are not rewritten, even when they name the application's folders.
  assert.equal(contentOf(fresh.home, 'knowledge-base/documents/a.json'), paper);
  // Here the person's home folder is replaced as well, as in the hooks below, though the same path
  // stays untouched in chats and workspaces.
  assert.equal(contentOf(fresh.home, 'work-folders.json'), `{"path":"${fresh.device}-home/offers"}`);
  assert.equal(contentOf(fresh.home, 'hooks/hooks.json'), `{"command":"${fresh.device}-home/check.sh"}`);
  using taken = new DatabaseSync(join(fresh.home, 'shared-memory.db'));
  assert.equal(taken.prepare('SELECT value FROM memory_entries').get()?.value, moved);
  assert.match(contentOf(fresh.home, 'yelvo-api/platform-credentials.json') ?? '', /pw/);
  assert.equal(contentOf(fresh.home, 'yelvo-api/yelvo-api.pid'), '{"pid":2}');
});

test('only what people choose travels', async () => {
  const old = computer({ 'conversations.json': [1], 'settings.json': {}, 'auth/service-auth-session.json': {} });
  const migrationKey = await old.save(['conversations']);
  const fresh = computer();
  await fresh.open(old.target, migrationKey);
  fresh.start();
  // `data-migration` holds the history that the import itself writes, so it appears whatever was
  // chosen.
  assert.deepEqual(readdirSync(fresh.home).sort(), ['conversations.json', 'data-migration']);
});

// Each row spoils one thing and leaves the rest to the defaults. Damage to the sealed part or its
// tag can't be told from a wrong key, so these share `WRONG_KEY`. Cut to 300 bytes, the file would
// have its data end at 284 once 16 are set aside for the tag, which is before the end of the
// header, hence `BAD_HEADER`.
for (const { what, change = (file: Buffer) => file, key, accountId, code } of [
  { what: 'another key', key: 'AAAA-BBBB', code: 'WRONG_KEY' },
  { what: 'another account', accountId: 'id-ben', code: 'OTHER_ACCOUNT' },
  { what: 'nobody signed in', accountId: '', code: 'SIGN_IN_FIRST' },
  { what: 'a changed byte', change: (file: Buffer) => flipped(file, -100), code: 'WRONG_KEY' },
  { what: 'a changed tag', change: (file: Buffer) => flipped(file, -1), code: 'WRONG_KEY' },
  { what: 'a torn file', change: (file: Buffer) => file.subarray(0, -5), code: 'WRONG_KEY' },
  { what: 'nothing but a header', change: (file: Buffer) => file.subarray(0, 300), code: 'BAD_HEADER' },
  { what: 'another kind of file', change: () => Buffer.from('PK'), code: 'NOT_QVDM' },
  { what: 'an empty file', change: () => Buffer.alloc(0), code: 'NOT_QVDM' },
  {
    what: 'a key that takes for ever',
    // Both numbers have five digits, so the stored header length still fits. 99999 is no power of
    // two, its logarithm is about 16.6, and `parseHeader` wants a whole number from 10 to 17.
    change: (file: Buffer) => replaced(file, '"N":32768', '"N":99999'),
    code: 'BAD_HEADER',
  },
]) {
  test(`an import with ${what} changes nothing`, async () => {
    const old = computer({ 'conversations.json': [{ id: 'a' }] });
    const migrationKey = await old.save();
    writeFileSync(old.target, change(readFileSync(old.target)));
    const fresh = computer();
    await assert.rejects(fresh.open(old.target, key ?? migrationKey, accountId), { code });
    assert.deepEqual(readdirSync(fresh.device), ['accounts']);
    // Not even the history gets an entry for a file that was refused.
    assert.deepEqual(readdirSync(fresh.home), []);
  });
}

/**
 * `at` is negative and counts from the end, so -1 is the last byte of the tag. Flipping one bit
 * always gives a different byte, and working on a copy leaves the given buffer as it was.
 */
function flipped(file: Buffer, at: number): Buffer {
  const changed = Buffer.from(file);
  const index = file.length + at;
  changed[index] = (changed[index] ?? 0) ^ 1;
  return changed;
}

/**
 * Latin-1 there and back keeps every byte, which UTF-8 would not do with sealed data. Only the
 * first match is replaced, and the header comes before the sealed part.
 */
const replaced = (file: Buffer, from: string, to: string) =>
  Buffer.from(file.toString('latin1').replace(from, to), 'latin1');

test('links that lead out of the data stay behind', async () => {
  const old = computer({ 'user-skills/a/SKILL.md': 'a' });
  symlinkSync('/etc/hostname', join(old.home, 'user-skills', 'outside'));
  symlinkSync('a', join(old.home, 'user-skills', 'inside'));
  const fresh = computer();
  // The link to `/etc/hostname` is counted as skipped, so people can be told; the relative link to
  // `a` stays within the folder and arrives.
  assert.deepEqual(await fresh.open(old.target, await old.save()), { skipped: 1 });
  fresh.start();
  assert.deepEqual(readdirSync(join(fresh.home, 'user-skills')).sort(), ['a', 'inside']);
});

test('a start that was killed anywhere is made good by the next', async () => {
  const old = computer({
    'conversations.json': [{ id: 'a' }],
    'workflows.json': [{ id: 'w' }],
    'roles/custom/x.md': '',
  });
  const migrationKey = await old.save();
  // Kills the start at step 1, then 2 and so on, each time on a new computer, until a start gets
  // through without reaching the chosen step. That ends the loop and covers every step however
  // many there are.
  for (let step = 1, wasKilled = true; wasKilled; step++) {
    const fresh = computer({ 'conversations.json': [] });
    await fresh.open(old.target, migrationKey);
    wasKilled = interruptAt(step, 'fromThere', fresh.start);
    // Runs after the unbroken start too, so it also shows that one start more does no harm.
    fresh.start();
    const found = ['conversations.json', 'workflows.json', 'roles/custom/x.md'].map((name) =>
      contentOf(fresh.home, name),
    );
    // The role file is empty on purpose: it must arrive as an empty file, which `contentOf` tells
    // apart from a missing one.
    assert.deepEqual(found, ['[{"id":"a"}]', '[{"id":"w"}]', ''], `killed at step ${step}`);
    assert.deepEqual(readdirSync(fresh.device), ['accounts']);
  }
});

test('what can not be taken over is tried at three starts, and all else is there', async () => {
  const old = computer({ 'conversations.json': [{ id: 'a' }] });
  memoryWith(join(old.home, 'shared-memory.db'), 'run-1').close();
  const fresh = computer({ 'shared-memory.db': 'damaged' });
  await fresh.open(old.target, await old.save());
  // Each round is one more start, so the order of the statuses is the order of the attempts. After
  // the third the import gives up on the database and ends as `partly`.
  const statuses = [1, 2, 3].map(() => {
    fresh.start();
    return new MoveHistory(fresh.home).all()[0]?.status;
  });
  assert.deepEqual(statuses, ['staged', 'staged', 'partly']);
  assert.equal(contentOf(fresh.home, 'conversations.json'), '[{"id":"a"}]');
  // The damaged file is left as it was, not replaced by the one from the archive.
  assert.equal(contentOf(fresh.home, 'shared-memory.db'), 'damaged');
  assert.deepEqual(readdirSync(fresh.device), ['accounts']);
});

test('what was brought in before the first sign-in goes to whoever signs in, but no sign-in comes with it', () => {
  const used = computer({ 'quorvane-agent/SOUL.md': 'Ann' });
  const staging = join(used.device, 'import-staging-root');
  writeFiles(staging, { 'conversations.json': [], 'auth/session.json': {}, 'quorvane-agent/SOUL.md': 'Ben' });
  // `root` stands for the time before anybody signed in, so the note is taken up although the
  // active account is `ann`.
  writeFiles(used.device, { 'pending-data-import.json': { accountKey: 'root', staging } });
  const told: string[][] = [];
  const tell = (...folders: string[]) => told.push(folders);
  applyPendingImport(used.scope, silentLog, { prepare: tell, joinAgentHomes: tell });
  assert.deepEqual(readdirSync(used.home).sort(), ['conversations.json', 'data-migration', 'quorvane-agent']);
  // `prepare` is told first, with the whole staging folder and the home; then the two agent
  // folders are handed to `joinAgentHomes`, as both sides have one.
  assert.deepEqual(told, [
    [staging, used.home],
    [join(staging, 'quorvane-agent'), join(used.home, 'quorvane-agent')],
  ]);
});

test('a note that names a folder of somebody else neither takes nor deletes it', () => {
  const used = computer();
  const photos = emptyDevice();
  writeFiles(photos, { 'a.jpg': 'A' });
  writeFiles(used.device, { 'pending-data-import.json': { accountKey: 'ann', staging: photos } });
  used.start();
  assert.deepEqual([readdirSync(photos), readdirSync(used.home)], [['a.jpg'], []]);
  // The note itself is removed, so the next start doesn't meet it again.
  assert.deepEqual(readdirSync(used.device), ['accounts']);
});

test('copies that a killed export or import left go at the next start', () => {
  const used = computer({ 'conversations.json': [] });
  // No pending note names these folders, so nothing will ever use them. The second one carries
  // another account's key and must go as well.
  writeFiles(used.device, { 'data-export-staging/a.json': [], 'import-staging-ben/a.json': [] });
  used.start();
  assert.deepEqual(readdirSync(used.device), ['accounts']);
});

test('an import that fails leaves an earlier one ready, one that succeeds takes its place', async () => {
  const old = computer({ 'conversations.json': [{ id: 'a' }] });
  const migrationKey = await old.save();
  const fresh = computer();
  await fresh.open(old.target, migrationKey);
  await assert.rejects(fresh.open(old.target, 'wrong'), { code: 'WRONG_KEY' });
  // The wrong key is refused before anything is replaced, so the newest entry is still the earlier
  // import, ready for the next start.
  assert.equal(new MoveHistory(fresh.home).all()[0]?.status, 'staged');
  await fresh.open(old.target, migrationKey);
  fresh.start();
  assert.equal(contentOf(fresh.home, 'conversations.json'), '[{"id":"a"}]');
  // Newest first. `failed` is the first import, whose place the second took; the attempt with the
  // wrong key left no entry, otherwise there would be three.
  assert.deepEqual(
    new MoveHistory(fresh.home).all().map(({ status }) => status),
    ['done', 'failed'],
  );
  assert.deepEqual(readdirSync(fresh.device), ['accounts']);
});
