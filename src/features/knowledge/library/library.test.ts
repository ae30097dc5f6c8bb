/*
 * Runs the knowledge folder against real files in a home made for each test, mostly through the
 * service and the functions that import, rename, link and remove. Many tests put an obstacle on
 * the disk by hand, such as a folder where a file belongs, and then check that nothing is lost or
 * overwritten. A second `home.start()` plays the restart of the application: it sees what reached
 * the disk, so tests wait for `saved()` where they compare the two.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { zipOf } from '../../../base/files/zip.ts';
import { addPaper, openHome } from '../testing/knowledgeHome.ts';
import { importAssets, updateAsset } from './assets.ts';
import { fillMissingHashes, importDocs, removeDoc, renameDoc } from './documents.ts';
import { saveLink } from './links.ts';
import { extractOfficeImages } from './officeImages.ts';
import { reconcile } from './reconcile.ts';
import { copyParts, removeParts } from './root.ts';

/**
 * Tests that need two different pictures have to give the other one other bytes, because equal
 * content is imported once.
 */
const PICTURE = Buffer.from('a picture');

// Four files come in: two share a name but not their content, one repeats the content of the first
// under another name, and one is a picture.
test('files are copied in once each, under names of their own, and are there after a restart', async () => {
  const home = openHome();
  const folder = await home.service.open();
  const first = home.file('report.txt', 'May');
  const other = home.file('june/report.txt', 'June');
  const result = await importDocs(folder, [
    first,
    other,
    home.file('again.txt', 'May'),
    home.file('logo.png', PICTURE),
  ]);
  assert.deepEqual(
    result.imported.map(({ name }) => name),
    ['report.txt', 'report (2).txt'],
  );
  // A duplicate is reported with the name of the file given, a picture is listed without its
  // ending.
  assert.deepEqual([result.duplicates, result.asAssets.map(({ name }) => name)], [['again.txt'], ['logo']]);
  // Both fail before anything is copied, each with its own reason, and the call itself doesn't
  // reject.
  const refused = await importDocs(folder, [home.file('empty.txt', ''), '/nowhere.txt']);
  assert.deepEqual(
    refused.failed.map(({ reason }) => reason),
    ['文件「empty.txt」是空的（0 字节），没有可读取的内容。', '文件不存在'],
  );
  await folder.saved();
  // The comparison covers whole records, so ids, hashes and times have to survive the way through
  // the file too.
  const later = await home.start().open();
  assert.deepEqual(later.docs(), folder.docs());
});

test('what people do in the folder by hand is found, and what they take away stays known', async () => {
  const home = openHome();
  const folder = await home.service.open();
  const id = await addPaper(home, 'kept.txt', 'text');
  // `deep(0)` is the documents folder itself, and each level adds one more "below".
  const deep = (levels: number) => join(folder.root, 'documents', ...Array.from({ length: levels }, () => 'below'));
  mkdirSync(deep(5), { recursive: true });
  // Only "two.txt" is to be found. `walkFiles` goes four levels below the folder, so the file on
  // the fifth is out of reach, and names with a leading dot or "~$" are passed over.
  for (const [levels, name] of [
    [2, 'two.txt'],
    [5, 'five.txt'],
    [1, '~$lock.docx'],
    [1, '.hidden'],
  ] as const) {
    writeFileSync(join(deep(levels), name), name);
  }
  rmSync(join(folder.root, 'documents', 'kept.txt'));
  // The answer names the document whose file is gone, not the one that was added.
  assert.deepEqual([...(await reconcile(folder))], [id]);
  // The missing document keeps its record and hash. The new one is listed without a hash, which is
  // left to `fillMissingHashes`.
  assert.deepEqual(
    folder.docs().map(({ name, hash }) => [name, hash === '']),
    [
      ['kept.txt', false],
      ['two.txt', true],
    ],
  );
  assert.equal(await fillMissingHashes(folder, () => true), true);
  // A SHA-1 written in hex has 40 digits.
  assert.equal(folder.docs()[1]?.hash.length, 40);
});

test('a file that changes while it is hashed is hashed again', async () => {
  const home = openHome();
  const folder = await home.service.open();
  await addPaper(home, 'a.txt', 'a');
  // Gives every document a new record without a hash, as if its file had just been changed.
  const change = (mtimeMs: number) =>
    folder.changeLib((lib) => ({ ...lib, docs: lib.docs.map((doc) => ({ ...doc, mtimeMs, hash: '' })) }));
  change(1);
  // Not awaited on purpose: the call runs up to its first wait and has picked up the records by
  // then, so the next change falls into the middle of the hashing.
  const filling = fillMissingHashes(folder, () => true);
  change(2);
  await filling;
  // The hash belonged to the record that was replaced, so the new one is still open and gets its
  // turn in a later run.
  assert.equal(folder.docs()[0]?.hash, '');
  rmSync(join(folder.root, 'documents', 'a.txt'));
  assert.equal(await fillMissingHashes(folder, () => true), false, 'one that can’t be read isn’t tried for ever');
});

test('pictures keep their tags while their folder is out of reach', async () => {
  const home = openHome();
  const folder = await home.service.open();
  await importAssets(folder, [home.file('logo.png', PICTURE)]);
  const assets = join(folder.root, 'assets');
  renameSync(assets, `${assets}-away`);
  // With a plain file in its place the folder can't be listed. That has to be an error: an empty
  // list would look as if all pictures had been deleted.
  writeFileSync(assets, 'no folder');
  await assert.rejects(reconcile(folder));
  assert.equal(folder.assets().length, 1);
});

test('a library that can’t be read is not an empty one, and a damaged one loses no confirmed fact', async () => {
  const home = openHome();
  const folder = await home.service.open();
  await addPaper(home, 'a.txt', 'a');
  const graphId = folder.currentGraphId();
  // Has the graph leave something on the disk besides the library, so that there is a graph to
  // come back to when the library is damaged below.
  folder.changeFacts(graphId, () => []);
  folder.changeState(graphId, 'd1', undefined);
  await folder.saved();
  const file = join(folder.root, '.knowledge', 'library.json');
  const content = readFileSync(file);
  rmSync(file);
  mkdirSync(file); // stands for a file that another program holds
  // Takes the folder without `open`, so the library is first read by the calls that follow.
  const locked = home.start().store.folder();
  assert.throws(() => locked.lib(), { code: 'KNOWLEDGE_UNREADABLE' });
  // A change starts from what is stored. If the failed read passed for an empty library, this one
  // would write it over the real one.
  assert.throws(() => locked.changeLib((lib) => ({ ...lib, docs: [] })), { code: 'KNOWLEDGE_UNREADABLE' });
  rmSync(file, { recursive: true });
  writeFileSync(file, content);
  // The same object recovers once the file is back, because a failed read leaves no value behind.
  assert.equal(locked.docs().length, 1);
  // Content that breaks off is another case than a file that can't be read: the folder opens, and
  // with the same graph as before.
  writeFileSync(file, '{"docs": [');
  assert.equal((await home.start().open()).currentGraphId(), graphId);
});

test('no record leads out of the folder', async () => {
  const { service, home } = openHome();
  const folder = await service.open();
  // One path climbs out directly, one is absolute, and one starts in the documents folder before
  // it climbs.
  for (const file of ['../secret.txt', join(home, 'secret.txt'), 'documents/../../secret.txt', '']) {
    assert.equal(folder.absPath(file), undefined, file);
  }
  writeFileSync(join(home, 'secret.txt'), 'mine');
  const doc = { name: 'x', ext: '.txt', size: 1, mtimeMs: 1, hash: '', addedAt: 1 };
  // The record is put in directly, past the import, which would have made a path inside the
  // folder.
  folder.changeLib((lib) => ({ ...lib, docs: [{ ...doc, id: 'd1', file: '../secret.txt' }] }));
  await removeDoc(folder, 'd1');
  // `removeDoc` gets no path for such a record and so deletes no file, though it drops the record.
  assert.ok(existsSync(join(home, 'secret.txt')));
});

test('a new name keeps the ending and never replaces another file', async () => {
  const home = openHome();
  const folder = await home.service.open();
  const [a, b] = [await addPaper(home, 'a.txt', 'a'), await addPaper(home, 'b.txt', 'b')];
  // "b" gets the ending ".txt", finds "b.txt" taken by the other document and moves on to "b
  // (2).txt".
  await renameDoc(folder, a, 'b');
  assert.equal(folder.doc(a)?.name, 'b (2).txt');
  const path = folder.absPath(folder.doc(b)?.file ?? '') ?? '';
  assert.equal(readFileSync(path, 'utf8'), 'b');
  // A folder in its place stands for a file that another program holds.
  rmSync(path);
  mkdirSync(path);
  // `renameWithin` first takes the name "c.txt" with an empty file, and then moving a folder onto
  // that file fails.
  await assert.rejects(renameDoc(folder, b, 'c'));
  // The empty file that held the name must be gone again, or each failed try would use up a name.
  assert.equal(existsSync(join(folder.root, 'documents', 'c.txt')), false);
});

test('a seal never becomes the logo of every letter, and only one picture is the logo', async () => {
  const home = openHome();
  const folder = await home.service.open();
  const files = [home.file('one.png', PICTURE), home.file('two.png', 'other')];
  const [one, two] = (await importAssets(folder, files)).imported.map(({ id }) => id);
  updateAsset(folder, one ?? '', { isDefaultLogo: true });
  updateAsset(folder, two ?? '', { isDefaultLogo: true });
  // The second call took the flag from the first picture, which needed no call of its own.
  assert.equal(folder.defaultLogo()?.id, two);
  // Nothing is said about the logo here. The tag alone ends it, and the flag doesn't go back to
  // the first picture.
  updateAsset(folder, two ?? '', { tags: ['seal'] });
  assert.equal(folder.defaultLogo(), undefined);
  saveLink(folder, one ?? '', two ?? '', '同一套');
  saveLink(folder, one ?? '', two ?? '', '同一套');
  // Saving the same link again adds no second one.
  assert.equal(folder.lib().links.length, 1);
  // Refused are a link from a picture to itself, one to an id that nothing has, a label of 41
  // characters and a blank one.
  for (const [from, to, label] of [
    [one, one, 'x'],
    [one, 'dx', 'x'],
    [one, two, 'x'.repeat(41)],
    [one, two, ' '],
  ]) {
    assert.throws(() => saveLink(folder, from ?? '', to ?? '', label ?? ''), { code: 'BAD_LINK' });
  }
});

test('of the pictures in a letter the one in its header comes first, and lines and dots are left out', () => {
  const { file } = openHome();
  // The sizes lie on both sides of the limit: 1500 bytes are kept and 1499 are dropped. The logo
  // is far smaller than the photo, so it comes first only because the header refers to it.
  const letter = zipOf([
    { path: 'word/document.xml', content: '<w/>' },
    { path: 'word/_rels/header1.xml.rels', content: '<R Target="media/logo.png"/>' },
    { path: 'word/media/logo.png', content: Buffer.alloc(1500, 1) },
    { path: 'word/media/photo.jpg', content: Buffer.alloc(90_000, 2) },
    { path: 'word/media/dot.png', content: Buffer.alloc(1499, 3) },
  ]);
  // The ending is given in capitals to show that case doesn't matter.
  const images = extractOfficeImages(file('letter.docx', letter), '.DOCX');
  assert.deepEqual(
    images.map(({ name, logoHint, data }) => [name, logoHint, data().length]),
    [
      ['logo.png', true, 1500],
      ['photo.jpg', false, 90_000],
    ],
  );
  // A file that is no archive gives no pictures instead of an error.
  assert.deepEqual(extractOfficeImages(file('broken.docx', 'no archive'), '.docx'), []);
});

test('the knowledge moves with all that is known, and nothing else of either folder is touched', async () => {
  const home = openHome();
  const { service } = home;
  await addPaper(home, 'a.txt', 'a');
  const before = (await service.open()).root;
  writeFileSync(join(before, 'mine.txt'), 'mine');
  const target = join(home.home, 'disk', 'papers');
  // A target inside the present folder is refused, as is opening a folder that holds no library.
  await assert.rejects(service.setRoot(join(before, 'below'), 'move'), { code: 'NESTED_PATH' });
  await assert.rejects(service.setRoot(target, 'open'), { code: 'NO_LIBRARY' });
  await service.setRoot(target, 'move');
  // A new start finds the moved folder by itself, so its place was remembered.
  const folder = await home.start().open();
  assert.equal(folder.root, target);
  // No document counts as missing after the move.
  assert.deepEqual([...(await reconcile(folder))], []);
  assert.equal(folder.docs()[0]?.hash.length, 40, 'nothing has to be read again');
  // Only the parts that belong to the knowledge leave the old folder.
  assert.ok(existsSync(join(before, 'mine.txt')) && !existsSync(join(before, 'documents')));
  // The disk is unplugged.
  renameSync(target, `${target}-away`);
  // Both a fresh start and the service that has been running all along must notice that the folder
  // is gone.
  for (const opened of [home.start(), service]) await assert.rejects(opened.open(), { code: 'ROOT_MISSING' });
  // A change must fail as well. Creating the folder anew would put an empty library where the disk
  // is expected.
  assert.throws(() => folder.changeLib((lib) => ({ ...lib, docs: [] })), { code: 'ROOT_MISSING' });
  assert.equal(existsSync(target), false, 'nothing takes its place');
  renameSync(`${target}-away`, target);
  // The library moved away from here, so there is nothing to open, and only "fresh" begins a new
  // one.
  await assert.rejects(service.setRoot(before, 'open'), { code: 'NO_LIBRARY' });
  await service.setRoot(before, 'fresh');
  assert.equal((await service.open()).docs().length, 0);
  assert.ok(existsSync(join(target, '.knowledge', 'library.json')), 'what is left stays where it is');
  chmodSync(target, 0o755);
});

test('what people put into the folder or change while it moves isn’t lost', async () => {
  const { home, file } = openHome();
  const [root, target] = [join(home, 'desk'), join(home, 'new')];
  const paths = ['documents/2026/a.txt', 'documents/b.txt', 'assets/logo.png', '.knowledge/library.json'];
  for (const path of paths) file(path, 'before');
  // The changes below come between copying and removing, the gap in which people may still work in
  // the old folder.
  await copyParts(root, target);
  file('documents/b.txt', 'changed since');
  file('documents/2026/late.txt', 'new');
  // The copy of the library differs from the old one because it is already in use. That is no
  // reason to keep the old one, unlike a document changed at its old place.
  writeFileSync(join(target, '.knowledge', 'library.json'), 'in use');
  await removeParts(root, target);
  const left = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // What stays is the document changed after copying and the one that never was copied. The rest
  // is removed.
  assert.deepEqual(left.map(({ name }) => name).sort(), ['b.txt', 'late.txt']);
});

test('what was changed a moment ago is there for whoever opens the folder next', async () => {
  const home = openHome();
  await addPaper(home, 'a.txt', 'a');
  // Forgets what is in memory without waiting for `saved()`, so the import has to reach the next
  // reader even if its write was still pending.
  home.service.store.resetCaches();
  assert.equal((await home.service.open()).docs().length, 1);
});

test('what couldn’t be written is written as soon as there is room again', async () => {
  const { service } = openHome();
  const folder = await service.open();
  const graphId = folder.currentGraphId();
  // Reads the state before the obstacle is there, so that it is the writing that fails and not the
  // reading.
  folder.graphState(graphId);
  const inTheWay = join(folder.graphFolder(graphId), 'graph.json');
  // A folder with something in it can't be replaced by a file, so the write fails.
  mkdirSync(join(inTheWay, 'full'), { recursive: true });
  folder.changeState(graphId, 'd1', undefined);
  await assert.rejects(folder.saved());
  rmSync(inTheWay, { recursive: true });
  // No new change is made in between: `saved` itself writes again what failed before.
  await folder.saved();
  assert.ok(existsSync(inTheWay));
});
