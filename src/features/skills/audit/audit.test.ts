/*
 * Exercises the checks that remove or hide installed skills: those that people have reviewed and
 * turned away, and those made for a competitor's product. Each test that needs files builds a tree
 * in the temporary directory, runs the check on it and looks at both the returned list and what is
 * left on disk. Digests tie a review to the exact content of a folder, so several tests change a
 * file after taking one. The last test is about ids alone and touches no files.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { competitorSkillFinding, removeCompetitorSkills } from './competitors.ts';
import { skillDirectoryDigest } from './folderDigest.ts';
import { planSkillIdMigration } from './idMigration.ts';
import { type DigestCache, ReviewedSkills } from './reviewed.ts';

/** A folder with these files. */
function tree(files: Readonly<Record<string, string>>): string {
  const root = mkdtempSync(join(tmpdir(), 'skills-'));
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

test('a skill that was turned away goes, with what its collection says of it; a changed one stays', async () => {
  // Two lines mention the bad skill, one by its name and one by a link to its file. The empty last
  // item gives the text a final line break.
  const collection = ['# All', '- `bad` does harm', '- [bad](skills/bad/SKILL.md)', '- `good` helps', ''].join('\n');
  const root = tree({
    'office/all/SKILL.md': collection,
    'office/all/skills/bad/SKILL.md': 'bad',
    'office/all/skills/good/SKILL.md': 'good',
    'office/copy/SKILL.md': 'good',
  });
  const shared = join(root, 'shared.md');
  // A hard link gives the collection a second name outside the tree, which shows later whether the
  // file was replaced or written in place.
  linkSync(join(root, 'office/all/SKILL.md'), shared);
  const [bad, good] = await Promise.all(
    ['bad', 'good'].map((name) => skillDirectoryDigest(join(root, 'office/all/skills', name))),
  );
  // A missing digest becomes '' to satisfy the type; both folders exist, so real digests are used.
  const reviewed = new ReviewedSkills({
    rejected: [{ path: 'office/all/skills/bad', digest: bad ?? '', reason: 'harmful' }],
    duplicates: [
      { digest: good ?? '', keep: 'office/all/skills/good', paths: ['office/copy', 'office/all/skills/good'] },
    ],
  });
  // Made after the digests were taken, this change means that the copy no longer matches its
  // listed duplicate, so it must stay.
  appendFileSync(join(root, 'office/copy/SKILL.md'), '!');

  const removed = await reviewed.removeReviewedSkills(join(root, 'office'), 'office');
  // "office/all/skills/good" is listed among the duplicates too but is the one to keep.
  assert.deepEqual(
    removed.map(({ path }) => path),
    ['office/all/skills/bad'],
  );
  assert.ok(!existsSync(join(root, 'office/all/skills/bad')) && existsSync(join(root, 'office/copy')));
  assert.equal(readFileSync(join(root, 'office/all/SKILL.md'), 'utf8'), '# All\n- `good` helps\n');
  // Writing into the existing file would have changed this name's text as well.
  assert.equal(readFileSync(shared, 'utf8'), collection, 'whoever shares the file keeps it');

  const missing = join(root, 'nowhere');
  // A folder that doesn't exist has no content to compare, so by default there is no finding. With
  // hideMissing the recorded path is enough.
  assert.equal(await reviewed.reviewedSkillFinding('./office\\copy', missing), undefined);
  assert.equal(
    (await reviewed.reviewedSkillFinding('office/copy', missing, { hideMissing: true }))?.reason,
    'duplicate',
  );
});

test('a known digest is used until a file changes; a folder with links is never known', async () => {
  const root = tree({ 'a/SKILL.md': 'text', 'a/.package-meta.json': '1' });
  const folder = join(root, 'a');
  const digest = await skillDirectoryDigest(folder);
  const cache: DigestCache & Map<string, { key: string; digest: string }> = new Map();
  const reviewed = new ReviewedSkills({ rejected: [{ path: 'a', digest, reason: 'x' }], duplicates: [] });
  // Every call shares one cache, so a later call can use what an earlier one stored.
  const isKnown = async () => (await reviewed.reviewedSkillFinding('a', folder, { cache })) !== undefined;
  assert.ok(await isKnown());
  // Keeps the key but swaps the digest for one that matches no review. The skill then counts as
  // unknown, which proves that the cached value was used.
  cache.set(folder, { key: cache.get(folder)?.key ?? '', digest: 'kept' });
  assert.ok(!(await isKnown()), 'the kept digest counts');
  // A new file, even an empty one, makes the stored key outdated. The digest is worked out anew,
  // replacing "kept", and differs from the reviewed one.
  writeFileSync(join(folder, 'more.md'), '');
  assert.ok(!(await isKnown()));
  assert.notEqual(cache.get(folder)?.digest, 'kept');
  // The digest is refused because of the link itself, whatever it points to.
  symlinkSync('/etc/hosts', join(folder, 'hosts'));
  await assert.rejects(skillDirectoryDigest(folder), { code: 'SKILL_HOLDS_LINK' });
});

// A brand in the name can be enough, as in "kimi_writer", and so can a description that has the
// skill use that brand. Several brands listed as supported, or one named for its style, are no
// sign. "cursor" is also an ordinary word, so "cursor-pagination" passes until a description
// speaks of the Cursor IDE.
for (const [name, description, brand] of [
  ['kimi_writer', '', 'Kimi'],
  ['notes', '使用豆包生成会议纪要', '豆包'],
  ['notes', 'Use ChatGPT to write notes', 'ChatGPT'],
  ['notes', 'Query the company Kimi account', 'Kimi'],
  ['notes', '使用本技能写纪要，支持豆包和千问', undefined],
  ['notes', 'Install skills for Cursor, Windsurf and others', undefined],
  ['notes', 'Minutes in the style of Gemini', undefined],
  ['cursor-pagination', 'Pages through long lists', undefined],
  ['cursor-position', 'For the Cursor IDE', 'Cursor'],
] as const) {
  test(`${name}, "${description}": ${brand ?? 'serves everybody'}`, () => {
    const finding = competitorSkillFinding({ path: 'office/x', name, title: '', description });
    assert.equal(finding?.brand, brand);
  });
}

test('what people have recorded counts without any sign', () => {
  const finding = { path: 'a/b', reason: 'competitor', brand: 'X', evidence: '简介中的专用用途' } as const;
  // The same path as the recorded "a/b", spelled differently. Nothing else about the skill hints
  // at a brand.
  const skill = { path: './a\\b', name: 'b', title: '', description: '' };
  // Strict equality expects the recorded object itself, not a copy.
  assert.equal(competitorSkillFinding(skill, [finding]), finding);
});

test("competitors' skills are found at any depth, in order, and never behind links", async () => {
  // One skill shows its brand in the folder name, another in its heading. The one in node_modules
  // would match by name but is expected to be left alone.
  const root = tree({
    'b/windsurf-rules/SKILL.md': '# Rules',
    'a/group/notes/SKILL.md': '---\nname: notes\n---\n# Coze notes',
    'a/group/other/SKILL.md': '# Other',
    'a/node_modules/kimi/SKILL.md': '',
  });
  const elsewhere = tree({ 'kimi/SKILL.md': '' });
  symlinkSync(elsewhere, join(root, 'linked'));
  // The second argument is put before the paths in the result; the calls below do without it.
  const removed = await removeCompetitorSkills(root, 'workspace');
  assert.deepEqual(
    removed.map(({ path }) => path),
    ['workspace/a/group/notes', 'workspace/b/windsurf-rules'],
  );
  assert.ok(existsSync(join(elsewhere, 'kimi')) && existsSync(join(root, 'a/group/other')));
  // A root that is itself a link is not followed, and one that doesn't exist gives an empty list
  // instead of an error.
  assert.deepEqual(await removeCompetitorSkills(join(root, 'linked')), []);
  assert.deepEqual(await removeCompetitorSkills(join(root, 'nowhere')), []);
});

test('installed skills move to the ids that the catalog gives them now', () => {
  const catalog = [
    { id: 'new', path: 'a/x', originalId: 'old' },
    { id: 'same', path: 'a/y' },
  ];
  // One skill under its former id, three with a current id but no path, the right path or a path
  // that is gone, and one that the catalog doesn't know.
  const installed = [
    { id: 'old', name: 'old' },
    { id: 'same', name: 'same' },
    { id: 'same', name: 'same', catalogPath: 'a/y' },
    { id: 'same', name: 'same', catalogPath: 'a/gone' },
    { id: 'unknown', name: 'unknown' },
  ];
  // "old" moves because it is the originalId of "new". The entry without a path gets "a/y" filled
  // in, and the other three are left as they are.
  assert.deepEqual(planSkillIdMigration(installed, catalog), {
    moves: [{ from: 'old', to: 'new', id: 'old', catalogPath: 'a/x' }],
    backfill: [{ name: 'same', catalogPath: 'a/y' }],
  });
});
