/*
 * Merges the home of an old account key into the home that a link names as its successor, on
 * throwaway device folders, and reads the outcome from disk. The first test breaks the merge at
 * one step after another and lets a new start finish it. The others go through `startAccounts`
 * alone: one makes a single copy fail, the other gives the two homes different owners. Whether the
 * alias is still in the registry tells if its merge is complete.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, { existsSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { AccountScope } from '../accountScope.ts';
import { contentOf, emptyDevice, sessionFile, startAccounts, writeFiles } from '../testing/homes.ts';
import { interruptAt } from '../testing/interruptions.ts';
import { mergePendingForCanonical } from './aliasMerge.ts';

const alias = 'aaaaaaaaaaaaaaaa';
const canonical = 'cccccccccccccccc';
const links = { 'accounts/account-links.json': { links: { [alias]: canonical } } };
const registry = { 'accounts/registry.json': { activeKey: canonical, accounts: { [alias]: {}, [canonical]: {} } } };

function deviceWithOldHome(): string {
  const device = emptyDevice();
  writeFiles(device, { ...links, ...registry, 'tasks.json': ['from the device'] });
  // Each entry stands for one case: lists that share an id or don't, logs that stay behind, a
  // database that both homes have, and one that only this home has.
  writeFiles(join(device, 'accounts', alias), {
    'workflows.json': { version: 1, items: [{ id: 1, name: 'theirs' }, { id: 2 }] },
    'quorvane-agent/cron/jobs.json': [{ job_id: 'a' }],
    'quorvane-agent/logs/today.log': 'noise',
    'roles/writer.md': 'my writer',
    'shared-memory.db': 'old facts',
    'shared-memory.db-wal': 'old changes',
    'notes.db': 'notes',
    'notes.db-wal': 'newest notes',
    '.account-migrated': '{}',
  });
  writeFiles(join(device, 'accounts', canonical), {
    'workflows.json': { version: 1, items: [{ id: 1, name: 'ours' }] },
    'quorvane-agent/cron/jobs.json': [{ job_id: 'b' }],
    'shared-memory.db': 'new facts',
  });
  return device;
}

test('the old home is added to the one in use whatever step fails, and replaces nothing', async () => {
  // The loop has no bound of its own. It ends once the merge finishes before reaching `step`, so
  // the last round also checks an undisturbed merge.
  for (let step = 1; ; step++) {
    const device = deviceWithOldHome();
    const merge = () => mergePendingForCanonical(new AccountScope(device), canonical, silentLog);
    // Odd steps fail in one way and even ones in the other, so both kinds of interruption occur
    // along the merge.
    const wasReached = interruptAt(step, step % 2 ? 'fromThere' : 'once', merge);
    const scope = await startAccounts(device);
    const home = scope.privateRoot();
    const read = (name: string) => contentOf(home, name);
    // Both homes have id 1, and the one in use keeps its version; only id 2 is added.
    assert.deepEqual(JSON.parse(read('workflows.json') ?? '').items, [{ id: 1, name: 'ours' }, { id: 2 }], `${step}`);
    assert.deepEqual(JSON.parse(read('quorvane-agent/cron/jobs.json') ?? ''), [{ job_id: 'b' }, { job_id: 'a' }]);
    assert.deepEqual([read('roles/writer.md'), read('notes.db-wal')], ['my writer', 'newest notes'], `${step}`);
    // A database that is there gets no foreign changes.
    assert.deepEqual([read('shared-memory.db'), read('shared-memory.db-wal')], ['new facts', undefined]);
    assert.equal(existsSync(join(home, 'quorvane-agent/logs')), false);
    assert.equal(read('tasks.json'), '["from the device"]', 'the mark of the old home does not stop the move');
    assert.deepEqual(
      readdirSync(home).filter((name) => name.includes('migrating')),
      [],
      `${step}`,
    );
    assert.deepEqual(Object.keys(scope.registry.readRegistry().accounts), [canonical]);
    // The old home keeps its files, so the merge copies and doesn't move.
    assert.equal(contentOf(device, 'accounts', alias, 'roles/writer.md'), 'my writer');
    if (!wasReached) break;
  }
});

test('what can not be copied holds up nothing else, and what people delete meanwhile stays deleted', async (context) => {
  const device = emptyDevice();
  const old = join(device, 'accounts', alias);
  const home = join(device, 'accounts', canonical);
  writeFiles(device, { ...links, ...registry });
  writeFiles(old, { 'attachments/a': 'held', 'conversations.json': ['chat'], 'transcripts/chat': 'words' });
  writeFiles(old, { [sessionFile]: { accessToken: 'from before the sign-out' } });
  writeFiles(home, { 'conversations.json': [] });
  // A named pipe is no regular file, and reading it would block without a writer. It must not keep
  // the merge from completing.
  execFileSync('mkfifo', [join(old, 'a')]);
  const { copyFileSync } = fs;
  const setCopy = (copy: typeof copyFileSync) => {
    fs.copyFileSync = copy;
    // Named imports of `copyFileSync` in other modules see the replacement only after this call.
    syncBuiltinESMExports();
  };
  context.after(() => setCopy(copyFileSync));
  setCopy((from, ...rest) => {
    if (from === join(old, 'attachments/a')) throw new Error('unreadable');
    copyFileSync(from, ...rest);
  });
  await startAccounts(device);
  assert.equal(contentOf(home, 'transcripts/chat'), 'words');
  assert.deepEqual(JSON.parse(contentOf(home, 'conversations.json') ?? ''), ['chat']);
  // The session of the old home stays behind; copied over, it would bring back tokens from before
  // a sign-out.
  assert.equal(contentOf(home, sessionFile), undefined);

  // Stands for people clearing a list and deleting a transcript between two starts. The second
  // start may fetch only the attachment that failed; merging everything again would bring 'chat'
  // and its words back.
  writeFiles(home, { 'conversations.json': [] });
  rmSync(join(home, 'transcripts/chat'));
  setCopy(copyFileSync);
  const scope = await startAccounts(device);
  assert.equal(contentOf(home, 'attachments/a'), 'held');
  assert.deepEqual([contentOf(home, 'conversations.json'), contentOf(home, 'transcripts/chat')], ['[]', undefined]);
  // The alias leaves the registry now that the attachment has arrived, although the pipe was not
  // copied.
  assert.deepEqual(Object.keys(scope.registry.readRegistry().accounts), [canonical]);
});

test('homes of different users are unlinked and never merged', async () => {
  const device = emptyDevice();
  writeFiles(device, {
    ...links,
    ...registry,
    [`accounts/${alias}/${sessionFile}`]: { user: { id: 1 } },
    [`accounts/${alias}/tasks.json`]: '[1]',
    [`accounts/${canonical}/${sessionFile}`]: { user: { userId: '2' } },
  });
  const scope = await startAccounts(device);
  // The link itself goes, so later starts don't take the two homes for one account.
  assert.deepEqual(scope.registry.listAccountLinks(), {});
  assert.equal(contentOf(scope.accountPath('tasks.json')), undefined);
});
