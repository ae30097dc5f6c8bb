import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { parseMetaJsonl } from '../routing/metadata.ts';
import { correctSkillCategory, inferSkillCategory } from './categories.ts';
import { cleanSkillCacheIfChanged } from './cleaning.ts';
import { hasSkillUsageInstructions, skillContentUpdatedAt } from './described.ts';
import { collapseLibraryDuplicates } from './duplicates.ts';
import { SkillLibrary } from './installed.ts';
import { copyDir, newHardLinkState, removeStaleSiblings } from './place.ts';
import { addMissingRows, installRoutingMeta } from './routingRows.ts';
import { summaryI18nFromFields, withCatalogSummaryI18n } from './summaryTranslations.ts';
import { gateAgentHomeTemplateSkills, gateOne } from './templateGate.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'library-'));
/**
 * Makes the folders on the way, so a test can name a deep path at once. Without a text the file is
 * empty, which is enough where only its path matters.
 */
const write = (path: string, text = '') => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};
const logged: string[] = [];
const log = {
  info: (_: string, line: string) => logged.push(line),
  warn: (_: string, line: string) => logged.push(line),
};

test('files of a library are links until the disk proves unable; then they are copies of the same age', async () => {
  const root = emptyFolder();
  // Each file holds its own path. Two of the four may arrive: the others lie in the skipped folder
  // and in `.git`.
  for (const path of ['SKILL.md', 'more/a.md', 'more/skipped/b.md', '.git/HEAD']) write(join(root, 'from', path), path);
  const links = newHardLinkState();
  await copyDir(join(root, 'from'), join(root, 'to'), new Set([join(root, 'from/more/skipped')]), links);
  assert.deepEqual(readdirSync(join(root, 'to'), { recursive: true }).sort(), ['SKILL.md', 'more', 'more/a.md']);
  assert.equal(links.linked, 2);

  // The names are taken: no link can be made there.
  const state = { ...newHardLinkState(), failures: 20 };
  // EEXIST does not by itself prove that the disk can't link, so only the count decides. Starting
  // from 20, the first refusal makes 21, which is over the limit; the second file is then copied
  // without trying, and both count as copied.
  await copyDir(join(root, 'from'), join(root, 'to'), new Set([join(root, 'from/more/skipped')]), state);
  assert.deepEqual([state.enabled, state.copied, state.reason], [false, 2, 'EEXIST']);
  const [from, to] = ['from', 'to'].map((name) => statSync(join(root, name, 'SKILL.md')));
  // Rounded, since setting a time may lose fractions of a millisecond. The differing defaults make
  // a missing file fail the test.
  assert.equal(Math.round(from?.mtimeMs ?? 0), Math.round(to?.mtimeMs ?? 1));
  // Different inodes show that the earlier hard link was removed before copying, and not written
  // through.
  assert.notEqual(from?.ino, to?.ino);
});

test('what an interrupted change left behind goes after an hour', async () => {
  const root = emptyFolder();
  const now = 10_000_000;
  // At this `now`, "lib.old-1" is 9,999,999 ms old, well over the hour of 3,600,000, and
  // "lib.old-9999999" is 1 ms old. "x1" is no number, "kept" is not among the suffixes, and
  // "other" is another folder's. "lib.new-2" is old enough but is the path to keep.
  const names = ['lib', 'lib.old-1', 'lib.old-9999999', 'lib.old-x1', 'lib.new-2', 'lib.kept-3', 'other.old-1'];
  for (const name of names) mkdirSync(join(root, name));
  const removed: string[] = [];
  const keep = join(root, 'lib.new-2');
  await removeStaleSiblings(join(root, 'lib'), ['old', 'new'], keep, (name) => removed.push(name), now);
  assert.deepEqual(removed, ['lib.old-1']);
  assert.equal(readdirSync(root).length, names.length - 1);
});

test('a template is marked once, and nobody who shares its file sees that', async () => {
  const root = emptyFolder();
  const file = join(root, 'posters/SKILL.md');
  // Windows line ends, to show that the added line takes over the file's own.
  write(file, '---\r\nname: summer-poster\r\n---\r\nText');
  const links = newHardLinkState();
  // "shared" gets a hard link where the disk allows it, so writing in place would show up there
  // too.
  await copyDir(join(root, 'posters'), join(root, 'shared'), new Set(), links);
  assert.equal(await gateOne(file, 'posters', 'design', 'design/posters'), 'gated');
  assert.equal(
    readFileSync(file, 'utf8'),
    '---\r\ndisable-model-invocation: true\r\nname: summer-poster\r\n---\r\nText',
  );
  assert.doesNotMatch(readFileSync(join(root, 'shared/SKILL.md'), 'utf8'), /disable/);
  assert.equal(await gateOne(file, 'posters', 'design', 'design/posters'), 'already');
  assert.equal(await gateOne(join(root, 'nowhere'), 'poster', '', ''), 'no');
  // The key counts as present even with a quoted "yes" for its value; the file is not marked a
  // second time.
  write(file, '---\nname: x\ndisable-model-invocation: "yes"\n---\n');
  assert.equal(await gateOne(file, 'x', '', ''), 'already');
});

test("of the agent's own skills only those it shipped with are marked", async () => {
  const home = emptyFolder();
  for (const name of ['poster-a', 'poster-b']) write(join(home, 'skills/art', name, 'SKILL.md'), '# Poster');
  // Without a manifest nothing is known to have been shipped, so nothing is marked.
  assert.equal(await gateAgentHomeTemplateSkills(home, log), 0);
  write(join(home, 'skills/.bundled_manifest'), 'poster-a:12ab\n');
  assert.equal(await gateAgentHomeTemplateSkills(home, log), 1);
  assert.equal(readFileSync(join(home, 'skills/art/poster-b/SKILL.md'), 'utf8'), '# Poster');
});

test('a library takes over the routing rows of the skills that it holds', async () => {
  const [source, library] = [emptyFolder(), emptyFolder()];
  // The first two stay: a path may use backslashes and lead deeper into an installed skill. "bad"
  // lies below an excluded path, "gone" is not installed, "up" climbs with "..", and the last has
  // no name. "free" has no path that could rule it out.
  const rows = [
    { name: 'a', path: 'office/a' },
    { name: 'a2', path: 'office\\a\\deep\\SKILL.md' },
    { name: 'bad', path: 'office/a/bad/x' },
    { name: 'gone', path: 'office/gone' },
    { name: 'up', path: 'office/../a' },
    { name: 'free' },
    { path: 'office/a' },
  ].map((row) => JSON.stringify(row));
  // A byte order mark, Windows line ends, a broken line and an empty one: none may spoil the rows
  // around it.
  write(join(source, '.routing/meta.jsonl'), `\ufeff${[...rows, '{broken', ''].join('\r\n')}`);
  const installed = [{ category: 'office', name: 'a' }];
  assert.equal(await installRoutingMeta(source, library, installed, ['office/a/bad']), 3);
  const kept = readFileSync(join(library, '.routing/meta.jsonl'), 'utf8');
  // Kept rows are written back word for word, but with plain line ends and without the mark.
  assert.equal(kept, [rows[0], rows[1], rows[5], ''].join('\n'));
  // With nothing installed, only the row without a path is left. A source without any rows, as in
  // the next line, gives 0 rather than an error.
  assert.equal(await installRoutingMeta(library, emptyFolder(), [], []), 1);
  assert.equal(await installRoutingMeta(emptyFolder(), library, installed), 0);
});

test('a skill that no source describes is found by its own header', async () => {
  const library = emptyFolder();
  const headers = { told: 'description: Known.', plain: 'description: Makes tea.', 'by-name': 'description: Posters.' };
  for (const [name, header] of Object.entries(headers)) {
    // A skill that is only used when named must get no routing row, though it has a description.
    const more = name === 'by-name' ? '\ndisable-model-invocation: true' : '';
    write(join(library, 'office', name, 'SKILL.md'), `---\nname: ${name}\n${header}${more}\n---\nFine.`);
  }
  const meta = join(library, '.routing/meta.jsonl');
  write(meta, '{"name":"told","path":"office/told"}\n');
  const installed = Object.keys(headers).map((name) => ({ category: 'office', name }));
  await addMissingRows(library, installed);
  const rows = [...parseMetaJsonl(readFileSync(meta, 'utf8'))].map(({ path, summary }) => [path, summary]);
  assert.deepEqual(rows, [['office/plain', 'Makes tea.']]);
});

test('a source is cleaned once for each of its states', async () => {
  const cache = emptyFolder();
  const skill = join(cache, 'office/kimi-notes/SKILL.md');
  // The file is empty, so it is the path that gets the skill removed.
  write(skill);
  await cleanSkillCacheIfChanged(cache, 'c1', false, log);
  assert.ok(!existsSync(skill));
  write(skill);
  // The state is still "c1", so the mark left by the first run ends this one early and the file
  // put back survives. With "c2" the key differs and cleaning runs again.
  await cleanSkillCacheIfChanged(cache, 'c1', false, log);
  assert.ok(existsSync(skill));
  await cleanSkillCacheIfChanged(cache, 'c2', false, log);
  assert.ok(!existsSync(skill));
});

// "office" stays although finance scores 2, because only finance, legal, hr and algorithm are ever
// questioned. "video-cutter" scores 4 for media, which may not take from "algorithm". "sorting"
// names an algorithm, so its data words are not even counted.
for (const [category, name, summary, corrected] of [
  ['finance', 'invoice_check', '', 'finance'],
  ['finance', 'meeting-notes', 'Writes the minutes of meetings', 'office'],
  ['legal', 'something', 'Does it', 'other'],
  ['office', 'anything', 'Invoices, invoices', 'office'],
  ['algorithm', 'chart-maker', 'Draws charts of CSV data', 'data'],
  ['algorithm', 'video-cutter', 'Cuts videos and audio and videos', 'algorithm'],
  ['algorithm', 'sorting', 'An algorithm for charts of data', 'algorithm'],
  ['  ', 'invoice', '', ''],
] as const) {
  test(`${name} in "${category}" belongs in "${corrected}"`, () => {
    assert.equal(correctSkillCategory(category, name, summary), corrected);
  });
}

test('of two equal skills the one in the fitting category is shown, at the first one’s place', () => {
  const skill = (category: string, summary: string, absPath = '/skill-library/x') => ({
    ...{ name: 'minutes', title: 'Minutes', category, summary, absPath },
  });
  // `wrong` and `right` differ only in category and blanks, and blanks in a summary don't count.
  // `own` matches them too, but its on-demand path is its key, so it stays apart even with an
  // unfitting category.
  const [wrong, other, right, own] = [
    skill('legal', 'Writes minutes'),
    skill('office', 'Another one'),
    skill('office', 'Writes  minutes'),
    skill('legal', 'Writes minutes', 'C:\\data\\skill-library\\on-demand\\minutes'),
  ];
  // Replacing a value in a Map keeps the key's place, which is why `right` comes before `other`.
  assert.deepEqual(collapseLibraryDuplicates([wrong, other, right, own]), [right, other, own]);
  assert.equal(inferSkillCategory('nothing'), undefined);
});

test('descriptions in other languages become translations', () => {
  // The language may be joined by "_" or "-" and written in either case. A bare "|-" is a YAML
  // block sign and no text, so the next English field is used; French is dropped.
  const fields = {
    description_zh_hans: ' 纪要 ',
    'description-en': '|-',
    description_EN_us: 'Minutes',
    description_fr: 'x',
  };
  assert.deepEqual(summaryI18nFromFields(fields), { 'zh-CN': '纪要', en: 'Minutes' });
  // The translated fields leave the item and return as one object; `description` itself stays.
  const item = withCatalogSummaryI18n({ id: 'a', description: 'x', ...fields });
  assert.deepEqual(item, { id: 'a', description: 'x', summaryI18n: { 'zh-CN': '纪要', en: 'Minutes' } });
});

test('only what people may read is read', async () => {
  const root = emptyFolder();
  // Account and device folders lie apart here, so a skill found in one can't have come from the
  // other.
  const scope = {
    accountPath: (...names: string[]) => join(root, 'home', ...names),
    devicePath: (...names: string[]) => join(root, ...names),
  };
  const library = new SkillLibrary(scope);
  write(scope.accountPath('skill-library/office/weekly-report/SKILL.md'), '# Weekly');
  write(scope.devicePath('skill-library/on-demand/single/SKILL.md'), '# Single');
  assert.equal((await library.readSkillContent('office/weekly-report'))?.content, '# Weekly');
  // There is no category "any" on disk: the library has no such file, and the on-demand folder is
  // searched by name alone.
  assert.equal((await library.readSkillContent('single', { category: 'any' }))?.content, '# Single');
  // Too many parts, a leading dot, a name without a category, an empty one, and a backslash that
  // doesn't count as a separator. The last is well formed but has no file.
  for (const path of ['office/../x', 'a/b/c', '.routing/x', 'single', '', 'office\\weekly-report', 'office/kimi']) {
    assert.equal(await library.readSkillContent(path), undefined, path);
  }
});

// A usage heading needs 8 characters below it once marks and blanks are taken out: "x" is too
// short, the Chinese sentence has 9. An empty code block tells nothing, while a blank line before
// the first command does no harm.
for (const [body, isTold] of [
  ['# Minutes\n\nOne day.', false],
  ['## Usage\n\n- `x`', false],
  ['## 步骤\n\n先听完整段录音再写', true],
  ['Read the whole file first.', true],
  ['```bash\n```', false],
  ['```bash\n\nls\n```', true],
] as const) {
  test(`${JSON.stringify(body)} ${isTold ? 'tells' : "doesn't tell"} how something is done`, () =>
    assert.equal(hasSkillUsageInstructions(body), isTold));
}

test('a skill is as old as its header says, else as its file', () => {
  // The quotes and the trailing remark must go before the date can be read.
  assert.equal(skillContentUpdatedAt('name: a\nupdated: "2026-01-02" # x', 5), Date.parse('2026-01-02'));
  assert.equal(skillContentUpdatedAt('updated: soon', 5), 5);
  // Neither the header nor a file time of 0 gives an age, so there is none, rather than 1970.
  assert.equal(skillContentUpdatedAt('', 0), undefined);
});
