import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { classifyPath } from './classify.ts';
import { RunArtifactLedger } from './ledger.ts';

const RUN = 'run';
/** Not where other tests write: what lies in a folder for temporary files is an intermediate. */
const root = mkdtempSync(join(homedir(), 'ledger-'));
after(() => rmSync(root, { recursive: true, force: true }));

function newDesk() {
  const home = mkdtempSync(join(root, 'desk-'));
  const write = (name: string, content = name) => {
    const path = join(home, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  };
  const ledger = new RunArtifactLedger();
  const listed = async () => {
    const { deliverables, intermediates } = await ledger.summary(RUN);
    return [deliverables, intermediates].map((files) => files.map(({ path }) => path.slice(home.length + 1)));
  };
  return { home, write, ledger, listed };
}

for (const [path, kind] of [
  ['/work/tmp/offer.docx', 'deliverable'],
  ['C:\\work\\Temp\\notes.md', 'intermediate'],
  ['/work/notes.md', 'deliverable'],
  ['/work/run.LOG', 'intermediate'],
  ['/work/drawings/list.json', 'intermediate'],
  ['/work/calc_totals.json', 'intermediate'],
  ['/work/calculator.json', 'deliverable'],
] as const) {
  test(`${path} is ${kind}`, () => assert.equal(classifyPath(path).kind, kind));
}

test('a run folder is read with what lies deeper, but neither hidden files nor linked folders', async () => {
  const { home, write, ledger, listed } = newDesk();
  write('run/out/offer.docx');
  write('run/.governance/offer.docx');
  write('run/1/2/3/4/deep.docx');
  write('run/1/2/3/4/5/deeper.docx');
  write('foreign/secret.docx');
  symlinkSync(join(home, 'foreign'), join(home, 'run/linked'));
  await ledger.scanDir(RUN, join(home, 'run'));
  assert.deepEqual((await listed())[0]?.sort(), ['run/1/2/3/4/deep.docx', 'run/out/offer.docx']);
  rmSync(join(home, 'run/out/offer.docx'));
  assert.deepEqual((await listed())[0], ['run/1/2/3/4/deep.docx']);
});

test('a file that was named twice or copied is listed once', async () => {
  const { home, write, ledger, listed } = newDesk();
  const first = write('a/offer.docx', 'same');
  symlinkSync(first, join(home, 'alias.docx'));
  const others = [join(home, 'alias.docx'), write('b/offer.docx', 'same'), write('c/offer.docx', 'sane')];
  await ledger.recordPaths(RUN, [first, ...others]);
  assert.deepEqual(await listed(), [['a/offer.docx', 'c/offer.docx'], []]);
});

for (const [request, isScriptWanted] of [
  ['Make an offer', false],
  ['An offer, and the .py that makes it', true],
  ['An offer, keep make.py', true],
  ['A happy offer', false],
] as const) {
  test(`"${request}": the script ${isScriptWanted ? 'counts' : 'only served to make it'}`, async () => {
    const { write, ledger, listed } = newDesk();
    ledger.noteRequest(RUN, request);
    const script = write('make.py');
    await ledger.recordPaths(RUN, [script, write('chart.png')]);
    assert.deepEqual((await listed())[0], ['make.py', 'chart.png']);
    await ledger.recordPaths(RUN, [write('offer.docx')]);
    assert.equal((await listed())[0]?.includes('make.py'), isScriptWanted);
  });
}

test('a kept summary comes back, judged by the rules of today, beside what was recorded meanwhile', async () => {
  const { write, ledger, listed } = newDesk();
  const artifact = (path: string) => ({ path, kind: 'intermediate', reason: '', size: 1 }) as const;
  await ledger.recordPaths(RUN, [write('new.docx')]);
  const intermediates = [artifact(write('old.docx')), artifact(write('old.log'))];
  ledger.restore({ runId: RUN, deliverables: [], intermediates, changes: ['kept'], reclaimableBytes: 0 });
  assert.deepEqual(await listed(), [['old.docx', 'new.docx'], ['old.log']]);
  assert.deepEqual((await ledger.summary(RUN)).changes, ['kept']);
});

test("only what really lies in the run's folder is deleted, when somebody means it, and not of a recent run", async () => {
  const { home, write, ledger } = newDesk();
  const folder = join(home, 'run');
  const own = write('run/raw/own.json', '12345');
  const foreign = write('raw/ledger.json');
  symlinkSync(join(home, 'raw'), join(folder, 'raw-link'));
  const linked = join(folder, 'raw-link', 'ledger.json');
  const delivered = write('run/notes.md');
  await ledger.recordPaths(RUN, [own, foreign, linked, delivered]);
  const clean = async (policy?: Parameters<typeof ledger.cleanup>[2]) =>
    (await ledger.cleanup(RUN, folder, policy)).removed.map((path) => basename(path));

  assert.deepEqual(await clean(), []);
  assert.deepEqual(await clean({ keepRecentRuns: 1, dryRun: false }), []);
  assert.ok(existsSync(own));
  const result = await ledger.cleanup(RUN, folder, { keepRecentRuns: 0, dryRun: false });
  assert.deepEqual(result, { removed: [own], skipped: [foreign, linked], freedBytes: 5, dryRun: false });
  assert.deepEqual([own, foreign, delivered].map(existsSync), [false, true, true]);
});
