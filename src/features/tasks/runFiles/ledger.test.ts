/*
 * Checks how files of a run are told apart, listed and deleted, mostly with real files in a
 * temporary working folder. `write` creates a file below the run's folder and returns its path,
 * the tests record such paths or scan for them, and `listed` reads the summary back as
 * deliverables first, then intermediates. Verdicts can change between two summaries, because files
 * on disk, the request and the other recorded files are looked at each time.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { classifyPath } from './classify.ts';
import { RunArtifactLedger } from './ledger.ts';
import { workflowWorkspacePath } from './runFolder.ts';

const RUN = 'run';

/** `home` is the run's own folder. */
function newDesk() {
  const workingRoot = mkdtempSync(join(tmpdir(), 'ledger-'));
  const home = workflowWorkspacePath(workingRoot, RUN);
  // The content defaults to the name, so files with different names don't pass for copies of each
  // other.
  const write = (name: string, content = name) => {
    const path = join(home, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  };
  const ledger = new RunArtifactLedger();
  const listed = async () => {
    const { deliverables, intermediates } = await ledger.summary(RUN);
    // Cuts off the folder and its slash, which is right only for paths below `home`.
    return [deliverables, intermediates].map((files) => files.map(({ path }) => path.slice(home.length + 1)));
  };
  return { workingRoot, home, write, ledger, listed };
}

// A document's extension wins over a folder such as `tmp`. For JSON, the whole path below the
// run's folder counts, so `drawings` matches by its `raw`; `crawford` further up doesn't, and
// outside a run folder only the file's name is tested. `calculator.json` stays a deliverable
// because `calc` needs a separator after it.
for (const [path, kind] of [
  ['/work/tmp/offer.docx', 'deliverable'],
  ['C:\\work\\Temp\\notes.md', 'intermediate'],
  ['/work/notes.md', 'deliverable'],
  ['/work/run.LOG', 'intermediate'],
  [`${workflowWorkspacePath('/work', RUN)}/drawings/list.json`, 'intermediate'],
  [`${workflowWorkspacePath('/home/crawford/tmp', RUN)}/list.json`, 'deliverable'],
  [`${workflowWorkspacePath('/tmp/scratch', RUN)}/notes.md`, 'deliverable'],
  [`${workflowWorkspacePath('/work', RUN)}/tmp/notes.md`, 'intermediate'],
  ['/home/crawford/offers/list.json', 'deliverable'],
  ['/work/raw_list.json', 'intermediate'],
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
  // One level deeper than `deep.docx`, just past the depth that the scan still reads.
  write('run/1/2/3/4/5/deeper.docx');
  write('foreign/secret.docx');
  symlinkSync(join(home, 'foreign'), join(home, 'run/linked'));
  await ledger.scanDir(RUN, join(home, 'run'));
  assert.deepEqual((await listed())[0]?.sort(), ['run/1/2/3/4/deep.docx', 'run/out/offer.docx']);
  // Nothing is scanned again: the summary itself leaves out recorded files that are gone.
  rmSync(join(home, 'run/out/offer.docx'));
  assert.deepEqual((await listed())[0], ['run/1/2/3/4/deep.docx']);
});

test('a file that was named twice or copied is listed once', async () => {
  const { home, write, ledger, listed } = newDesk();
  const first = write('a/offer.docx', 'same');
  symlinkSync(first, join(home, 'alias.docx'));
  // `sane` is as long as `same` and the file name is equal too, so only the content tells `c` from
  // the copies. The alias leads to the first file; of all these, the one recorded first stays.
  const others = [join(home, 'alias.docx'), write('b/offer.docx', 'same'), write('c/offer.docx', 'sane')];
  await ledger.recordPaths(RUN, [first, ...others]);
  assert.deepEqual(await listed(), [['a/offer.docx', 'c/offer.docx'], []]);
});

// A request can name the extension or the whole file. The `py` in `happy` doesn't count, since a
// letter stands before it.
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
    // A picture is no document, so the script still counts as a deliverable. Only the `.docx`
    // recorded next can turn it into a tool, without the script being recorded again.
    assert.deepEqual((await listed())[0], ['make.py', 'chart.png']);
    await ledger.recordPaths(RUN, [write('offer.docx')]);
    assert.equal((await listed())[0]?.includes('make.py'), isScriptWanted);
  });
}

test('a kept summary comes back, judged by the rules of today, beside what was recorded meanwhile', async () => {
  const { write, ledger, listed } = newDesk();
  const artifact = (path: string) => ({ path, kind: 'intermediate', reason: '', size: 1 }) as const;
  await ledger.recordPaths(RUN, [write('new.docx')]);
  // Both were kept as intermediates. Today's rules make `old.docx` a deliverable, listed before
  // `new.docx` because restored files come first; `old.log` stays where it was.
  const intermediates = [artifact(write('old.docx')), artifact(write('old.log'))];
  ledger.restore({ runId: RUN, deliverables: [], intermediates, changes: ['kept'], reclaimableBytes: 0 });
  assert.deepEqual(await listed(), [['old.docx', 'new.docx'], ['old.log']]);
  assert.deepEqual((await ledger.summary(RUN)).changes, ['kept']);
});

test("only what really lies in the run's folder is deleted, when somebody means it, and not of a recent run", async () => {
  const { workingRoot, home, write, ledger } = newDesk();
  const own = write('raw/own.json', '12345');
  // An intermediate by its name, but outside the run's folder. The link below lies inside, yet its
  // real path is this file, so both must be skipped.
  const foreign = write('../../raw_ledger.json');
  const linked = join(home, 'raw_link.json');
  symlinkSync(foreign, linked);
  const delivered = write('notes.md');
  const askedForLater = write('make.py');
  const offer = write('offer.docx');
  await ledger.recordPaths(RUN, [own, foreign, linked, delivered, askedForLater, offer]);
  // For the first run `make.py` only served to make the offer, but this run delivers it, which
  // protects it from the cleanup of the other.
  ledger.noteRequest('next', 'Give me the script make.py');
  await ledger.recordPaths('next', [askedForLater, offer]);
  // With an endless `finishedAt` no file counts as changed after the run, so the other conditions
  // decide.
  const clean = (keepRecentRuns: number, finishedAt = Number.POSITIVE_INFINITY) =>
    ledger.cleanup(RUN, { workingRoot, finishedAt }, { keepRecentRuns, dryRun: false });

  // Without a policy the cleanup is a dry run. In the next call the run is one of the two newest,
  // and after that its files are younger than its end a minute ago.
  assert.deepEqual((await ledger.cleanup(RUN, { workingRoot, finishedAt: Date.now() })).removed, []);
  assert.deepEqual((await clean(2)).removed, []);
  assert.deepEqual((await clean(0, Date.now() - 60_000)).removed, [], 'somebody worked on after the run');
  assert.ok(existsSync(own));
  const result = await clean(0);
  // `notes.md` and the offer are deliverables, so they appear in neither list. The 5 bytes are the
  // content `12345` of `own`.
  assert.deepEqual(result, { removed: [own], skipped: [foreign, linked, askedForLater], freedBytes: 5, dryRun: false });
  assert.deepEqual([own, foreign, delivered, askedForLater].map(existsSync), [false, true, true, true]);
});
