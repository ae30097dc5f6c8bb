/*
 * Runs the knowledge service on real folders in three situations: a change of account, a move to
 * another root, and settings that can't be read. In the first two a build is queued against a
 * model that answers nothing until its signal aborts, so work that reaches the model ends through
 * cancellation alone. The refusals are told apart by code: `KNOWLEDGE_MOVED` for a target captured
 * earlier, `KNOWLEDGE_CLOSED` for a folder object that may no longer be changed.
 */
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { addPaper, openHome } from './testing/knowledgeHome.ts';

/** Reading a paper goes on until somebody stops it. */
const neverAnswers = (_: string, signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

test('another account sees nothing of the one before, and nothing of it gets there', async () => {
  let account = 'ann';
  const before: (() => void)[] = [];
  const after: (() => void)[] = [];
  const home = openHome({
    askModel: neverAnswers,
    scope: {
      // `account` is read at each call, so assigning it below redirects the paths of the running
      // service.
      accountPath: (...parts) => join(home.home, account, ...parts),
      beforeAccountKeyChange: (listener) => {
        before.push(listener as () => void);
        return () => {};
      },
      onAccountKeyChange: (listener) => {
        after.push(listener as () => void);
        return () => {};
      },
    },
  });
  const { service } = home;
  const id = await addPaper(home, 'a.txt', 'a');
  const folder = await service.open();
  const assertSame = service.store.captureTarget();
  service.builder.enqueue(folder, folder.currentGraphId(), [id]);
  // The order is that of a real switch: builds are cancelled while the paths still lead to ann,
  // and the caches are dropped once they lead to bob.
  for (const listener of before) listener();
  account = 'bob';
  for (const listener of after) listener();
  await service.builder.idle();
  assert.equal(folder.graphState(folder.currentGraphId()).docs.size, 0);
  assert.deepEqual((await service.open()).docs(), []);
  assert.throws(assertSame, { code: 'KNOWLEDGE_MOVED' });
  assert.throws(() => folder.changeLib((lib) => ({ ...lib, docs: [] })), { code: 'KNOWLEDGE_CLOSED' });
  account = 'ann';
  for (const listener of after) listener();
  // A new folder object reads this from disk, so ann's import must have been written out when the
  // caches were reset.
  assert.equal((await service.open()).docs().length, 1);
});

test('while the knowledge moves nothing is read or changed, and what people change there comes along', async () => {
  const home = openHome({ askModel: neverAnswers });
  const { service } = home;
  const ids: string[] = [];
  for (let count = 0; count < 50; count++) ids.push(await addPaper(home, `${count}.txt`, `${count}`.padEnd(100_000)));
  const folder = await service.open();
  service.builder.enqueue(folder, folder.currentGraphId(), ids);
  const target = join(home.home, 'new');
  const moving = service.setRoot(target, 'move');
  const copies = join(target, 'documents');
  while (!existsSync(copies) || readdirSync(copies).length < 2) await wait(1);
  assert.throws(() => folder.changeLib((lib) => ({ ...lib, docs: [] })), { code: 'KNOWLEDGE_CLOSED' });
  const copied = readdirSync(copies);
  // These files had already been copied, so one pass over the folder wouldn't bring the change
  // along.
  for (const name of copied) appendFileSync(join(folder.root, 'documents', name), 'changed');
  await moving;
  assert.equal(service.builder.busy(), false);
  for (const name of copied) assert.match(readFileSync(join(copies, name), 'utf8'), /changed$/);
});

test('while the settings can’t be read no other folder seems to be the chosen one', async () => {
  const { home, start } = openHome();
  mkdirSync(join(home, 'knowledge-base.settings.json')); // stands for a file that another program holds
  // `open()` looks up the root before it has a promise to return, so it throws directly; the async
  // wrapper turns that into a rejection.
  await assert.rejects(async () => start().open(), { code: 'KNOWLEDGE_UNREADABLE' });
});
