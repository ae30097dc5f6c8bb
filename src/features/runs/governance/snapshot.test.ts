/*
 * Runs snapshots and rollbacks against real temporary folders. The usual path is `takeSnapshot`,
 * then some work on the files, then `finishSnapshot`, whose manifest goes to `restoreManifest`
 * directly or to `rollbackRun` by its file name. The tests then compare the folder's files, and
 * often the reported lists, with what they should be. Several put links or damaged notes in the
 * way and check that files elsewhere, or the run's own, keep their content.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { readManifest, restoreManifest } from './restore.ts';
import { rollbackRun } from './rollback.ts';
import { finishSnapshot, type Manifest, takeSnapshot } from './snapshot.ts';

type Files = Readonly<Record<string, string>>;

function put(root: string, files: Files): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
}

function folderWith(files: Files = {}): string {
  const root = mkdtempSync(join(tmpdir(), 'run-'));
  put(root, files);
  return root;
}

/** Without what the application keeps there. */
function filesIn(root: string): Files {
  // An entry that is a link isn't a file here, so links and what lies behind them are left out.
  const names = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = names.map(({ name, parentPath }) => join(parentPath, name).slice(root.length + 1));
  const own = paths.filter((path) => !path.startsWith('.governance')).toSorted();
  return Object.fromEntries(own.map((path) => [path, readFileSync(join(root, path), 'utf8')]));
}

interface Work {
  readonly nodeId?: string;
  readonly at?: number;
  readonly written?: readonly string[];
  readonly overlapped?: boolean;
  readonly maxFileBytes?: number;
}

/**
 * Plays one whole step: snapshot, work, manifest. `work` must be synchronous, since nothing waits
 * for it. `at` becomes the time of the snapshot, by which a rollback orders the steps.
 */
async function step(root: string, work: () => void, options: Work = {}): Promise<Manifest> {
  // What remains in `limits` is at most `maxFileBytes`, and goes to `takeSnapshot` as it is.
  const { nodeId = 'a', at = 1, written = [], overlapped = false, ...limits } = options;
  const before = await takeSnapshot(root, nodeId, 1, { now: () => at, ...limits });
  assert.ok(before);
  work();
  const manifest = await finishSnapshot(before, { written, overlapped });
  assert.ok(manifest);
  return manifest;
}

test('what a step created, changed and deleted is as before once it is taken back', async () => {
  const before = { 'plan.md': 'old', 'data/sales.csv': '1,2', 'data/gone.txt': 'still here', 'same.md': 'same' };
  const root = folderWith(before);
  const manifest = await step(root, () => {
    put(root, { 'plan.md': 'new words', 'report/week 1.md': 'report', 'data/sales.csv': '1,2,3' });
    rmSync(join(root, 'data/gone.txt'));
  });
  // `same.md` is missing here: copies of files that the step left alone don't outlast
  // `finishSnapshot`.
  const kept = readdirSync(join(dirname(manifest.file), 'pre'), { recursive: true }).toSorted();
  assert.deepEqual(kept, ['data', 'data/gone.txt', 'data/sales.csv', 'plan.md']);
  const changed = filesIn(root);
  const told = await restoreManifest(manifest, root, { dryRun: true });
  assert.deepEqual(filesIn(root), changed);
  // Read back from disk on purpose, so that the stored form must lead to the same result as the
  // manifest in memory.
  const stored = await readManifest(manifest.file);
  assert.ok(stored);
  assert.deepEqual(await restoreManifest(stored, root), told);
  // Compares files only. The folder `report`, which the step made, stays behind empty and isn't
  // seen here.
  assert.deepEqual(filesIn(root), before);
});

test('of steps that ran at once, each takes back only what its own tools wrote', async () => {
  const root = folderWith({ 'shared.md': 'one' });
  const work = () => put(root, { 'mine.md': 'mine', 'theirs.md': 'theirs', 'shared.md': 'one, two' });
  // With `overlapped` set, `written` decides what belongs to the step. `./mine.md` matches
  // `mine.md`, an absolute path within the folder is accepted too, and `none.md`, which was never
  // made, turns up in no list.
  const manifest = await step(root, work, {
    overlapped: true,
    written: ['./mine.md', join(root, 'none.md'), '/etc/hosts'],
  });
  const { restored, unattributed, unrestorable } = await restoreManifest(manifest, root);
  assert.deepEqual([restored, unattributed], [['mine.md'], ['shared.md', 'theirs.md']]);
  assert.deepEqual(unrestorable, [{ path: '/etc/hosts', reason: 'outside_root' }]);
  assert.deepEqual(filesIn(root), { 'shared.md': 'one, two', 'theirs.md': 'theirs' });
});

test('a file that was too large to be copied stays, and is named', async () => {
  const root = folderWith({ 'film.mp4': 'x'.repeat(20), 'notes.md': 'a' });
  const work = () => put(root, { 'film.mp4': 'cut', 'notes.md': 'b' });
  // The film has 20 bytes against a limit of 10, so it gets no copy; `notes.md` with its one byte
  // does.
  const result = await restoreManifest(await step(root, work, { maxFileBytes: 10 }), root);
  assert.deepEqual(result.unrestorable, [{ path: 'film.mp4', reason: 'too_large' }]);
  assert.deepEqual(filesIn(root), { 'film.mp4': 'cut', 'notes.md': 'a' });
});

test('what somebody changed after the step stays as it is', async () => {
  const root = folderWith({ 'plan.md': 'old' });
  const manifest = await step(root, () => put(root, { 'plan.md': 'new', 'report.md': 'draft', 'list.md': 'list' }));
  // Both files change in size, `plan.md` from 3 to 22 bytes. So the edit is noticed even if it
  // comes within the few milliseconds that `restoreManifest` allows between times.
  put(root, { 'plan.md': 'new, with my own notes', 'report.md': 'draft, corrected by hand' });
  const { restored, unattributed } = await restoreManifest(manifest, root);
  assert.deepEqual([restored, unattributed.toSorted()], [['list.md'], ['plan.md', 'report.md']]);
  assert.deepEqual(filesIn(root), { 'plan.md': 'new, with my own notes', 'report.md': 'draft, corrected by hand' });
});

test('no link and no written note leads a rollback out of the folder', async () => {
  const outside = folderWith({ 'letter.md': 'dear', 'will.md': 'all to Ann' });
  const root = folderWith({ 'notes/will.md': 'draft' });
  const manifest = await step(root, () =>
    put(root, { 'notes/will.md': 'changed', 'notes/letter.md': 'x', 'a.md': 'a' }),
  );
  // The links come after the manifest is finished, so its paths were honest when noted and lead
  // elsewhere only at the rollback.
  rmSync(join(root, 'notes'), { recursive: true });
  symlinkSync(outside, join(root, 'notes'));
  rmSync(join(root, 'a.md'));
  // `ownPlace` checks the folder of a path, not its last part. `a.md` therefore still has a place,
  // but that is the link itself and not the letter it points to.
  symlinkSync(join(outside, 'letter.md'), join(root, 'a.md'));
  // The first five are refused by `ownPlace`: they climb, are absolute, aren't in normal form or
  // are empty. `notes` is plain and passes; there `rm` without `recursive` could take the link at
  // most, not the folder behind it.
  const forged = ['../x.md', `${outside}/letter.md`, 'notes/../a.md', '.', '', 'notes'];
  await restoreManifest({ ...manifest, created: [...manifest.created, ...forged], after: {} }, root);
  assert.deepEqual(filesIn(outside), { 'letter.md': 'dear', 'will.md': 'all to Ann' });
});

test('a snapshot is never made through a link', async () => {
  const outside = folderWith({ 'a/1/letter.md': 'dear' });
  const root = folderWith({ 'plan.md': 'old' });
  mkdirSync(join(root, '.governance'));
  // Through this link, the folder for attempt 1 of step `a` would be `outside/a/1`, where the
  // letter lies.
  symlinkSync(outside, join(root, '.governance/snapshots'));
  assert.equal(await takeSnapshot(root, 'a', 1), undefined);
  assert.deepEqual(filesIn(outside), { 'a/1/letter.md': 'dear' });
});

test('a link that a step puts in the place of its copies costs nobody a file', async () => {
  // Named like what `finishSnapshot` handles: the manifest it writes, and the copy of the
  // unchanged `plan.md`, which it would clear away. Following either link would cost one of these
  // files.
  const outside = folderWith({ 'plan.md': 'of somebody else', 'manifest.json': 'mine' });
  for (const place of ['.governance/snapshots/a/1', '.governance/snapshots/a/1/pre']) {
    const root = folderWith({ 'plan.md': 'old' });
    const before = await takeSnapshot(root, 'a', 1);
    assert.ok(before);
    // The real folder has to go first, as `symlinkSync` fails on a name that is taken.
    rmSync(join(root, place), { recursive: true });
    symlinkSync(outside, join(root, place));
    await finishSnapshot(before, { written: [], overlapped: false });
    assert.deepEqual(filesIn(outside), { 'plan.md': 'of somebody else', 'manifest.json': 'mine' });
  }
});

for (const [what, content] of [
  ['cut off', '{"nodeId": "a", "created": ["plan.md"'],
  ['without its lists', '{"nodeId": "a"}'],
  ['gone', undefined],
] as const) {
  test(`a manifest that is ${what} changes nothing`, async () => {
    const root = folderWith({ 'plan.md': 'mine' });
    const file = join(root, 'manifest.json');
    if (content !== undefined) writeFileSync(file, content);
    const gov = { snapshots: { a: { attempt: 1, manifest: file } } };
    // `retry_node` doesn't look at the workflow, so it may be empty. The unreadable manifest is
    // dropped before anything is restored, hence three empty lists and no error.
    const result = await rollbackRun({ runDir: root, gov, workflow: { nodes: [] }, nodeId: 'a', mode: 'retry_node' });
    assert.deepEqual(result, { restored: [], unattributed: [], unrestorable: [] });
    assert.equal(filesIn(root)['plan.md'], 'mine');
  });
}

test('a rollback from a step on goes back step by step, and leaves those before it alone', async () => {
  const root = folderWith({ 'book.md': '0' });
  const manifests = new Map<string, Manifest>();
  // The index serves three ends: time of the snapshot, name of the new file, and number of signs.
  // `book.md` grows from `0` to `0+`, `0++` and `0+++`.
  for (const [at, nodeId] of ['first', 'second', 'a step/with signs'].entries()) {
    const work = () => put(root, { 'book.md': `0${'+'.repeat(at + 1)}`, [`${at}.md`]: nodeId });
    manifests.set(nodeId, await step(root, work, { nodeId, at }));
  }
  const snapshots = Object.fromEntries([...manifests].map(([id, { file }]) => [id, { attempt: 1, manifest: file }]));
  // The slash in the step's id must not open a further folder level, so it is replaced in the
  // name.
  assert.match(
    manifests.get('a step/with signs')?.file ?? '',
    /[\\/]a_step_with_signs_[0-9a-f]{8}[\\/]1[\\/]manifest.json$/,
  );
  const nodes = [
    { id: 'first', type: 'llm_call', next: ['second'] },
    { id: 'second', type: 'llm_call', next: ['a step/with signs'] },
    { id: 'a step/with signs', type: 'llm_call', next: [] },
  ] as const;
  // `as const` makes the `next` lists readonly; spreading them gives ordinary arrays.
  const workflow = { nodes: nodes.map((node) => ({ ...node, next: [...node.next] })) };
  const rollback = { runDir: root, gov: { snapshots }, workflow, nodeId: 'second' };
  const alone = await rollbackRun({ ...rollback, mode: 'retry_node', dryRun: true });
  // The last step left `book.md` with 4 bytes while `second` had noted 3, so on its own `second`
  // can't claim it.
  assert.deepEqual(alone, { restored: ['1.md'], unattributed: ['book.md'], unrestorable: [] });
  // The last step is undone first and brings back `0++` with its old time. That matches what
  // `second` noted, so `second` can go on to `0+`. In the other order its check would fail as
  // above.
  const result = await rollbackRun({ ...rollback, mode: 'rerun_from' });
  assert.deepEqual(result.restored.toSorted(), ['1.md', '2.md', 'book.md']);
  assert.deepEqual(filesIn(root), { '0.md': 'first', 'book.md': '0+' });
});

test('only the copies of the last attempt are kept', async () => {
  const root = folderWith({ 'plan.md': '1' });
  for (const attempt of [1, 2, 3]) {
    const before = await takeSnapshot(root, 'a', attempt);
    put(root, { 'plan.md': '1'.repeat(attempt + 1) });
    assert.ok(before && (await finishSnapshot(before, { written: [], overlapped: false })));
  }
  assert.deepEqual(readdirSync(join(root, '.governance/snapshots/a')), ['3']);
  assert.ok(existsSync(join(root, '.governance/snapshots/a/3/pre/plan.md')));
  // Before attempt 3 the file held `111`, written by attempt 2; its 3 bytes show that the copy is
  // from before the work, which leaves 4.
  assert.equal(statSync(join(root, '.governance/snapshots/a/3/pre/plan.md')).size, 3);
});
