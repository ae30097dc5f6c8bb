/*
 * Checks when the language files are copied to the shared folder, when a copy is reused or
 * replaced, and what is left after a failure. A helper builds the folders of a Windows computer
 * below the temporary one and passes the platform, the environment and the closing of folders as
 * options, so these tests run on other systems too. The state file links one call to the next: it
 * names the copy that a later call may reuse or remove. The last test covers the closing itself,
 * with the system's programs replaced by a function that records its calls.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { restrictToCurrentUser, tesseractDataDir } from './languageData.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'tessdata-'));

/**
 * `user` decides the outcome, since the folder bears that name: plain English letters need no
 * copy, others do.
 */
function windows(user: string) {
  const [folder, shared, stateFile] = [join(emptyFolder(), user), emptyFolder(), join(emptyFolder(), 'state.json')];
  mkdirSync(join(folder, 'configs'), { recursive: true });
  writeFileSync(join(folder, 'eng.traineddata'), 'eng');
  writeFileSync(join(folder, 'configs', 'pdf'), 'pdf');
  const restricted: string[] = [];
  // Notes the folder together with what is in it at that moment, so files copied too early would
  // show up in the list.
  const restrict = async (path: string) => void restricted.push(...[path, ...readdirSync(path)]);
  const options = { env: { ProgramData: shared }, platform: 'win32', stateFile, restrict } as const;
  return { folder, shared, stateFile, restricted, options, find: () => tesseractDataDir(folder, options) };
}

test('languages below a foreign name get a closed copy, made anew only when they change', async () => {
  const { folder, shared, restricted, find } = windows('张伟');
  const copy = await find();
  // The path returned is the `tessdata` folder inside the copy, hence two steps up to the shared
  // one.
  assert.equal(dirname(dirname(copy)), shared);
  assert.equal(readFileSync(join(copy, 'configs', 'pdf'), 'utf8'), 'pdf');
  // It was closed while it was still empty.
  assert.deepEqual(restricted, [dirname(copy)]);
  assert.equal(await find(), copy);

  // The new content changes the digest, so the former copy no longer matches. It is removed once
  // the new one is complete and noted.
  writeFileSync(join(folder, 'eng.traineddata'), 'newer');
  const renewed = await find();
  assert.notEqual(renewed, copy);
  assert.deepEqual([existsSync(copy), readdirSync(shared).length], [false, 1]);
});

test('languages that can be opened where they are stay there', async () => {
  const { folder, shared, find } = windows('wei');
  assert.deepEqual([await find(), readdirSync(shared)], [folder, []]);
});

test('when the copy can’t be closed, there is none', async () => {
  const { folder, shared, options } = windows('张伟');
  // The copy's folder exists by then, still empty. It has to be removed again, and the caller gets
  // the original folder.
  const restrict = () => Promise.reject(new Error('refused'));
  assert.deepEqual([await tesseractDataDir(folder, { ...options, restrict }), readdirSync(shared)], [folder, []]);
});

test('a folder that wasn’t made here is never removed', async () => {
  const { shared, stateFile, find } = windows('张伟');
  // The first has the right parent but a foreign name, the second a fitting name but a foreign
  // parent. Both must fit before a folder counts as a former copy.
  for (const foreign of [join(shared, 'Other'), join(emptyFolder(), `Quorvane-ocr-${crypto.randomUUID()}`)]) {
    mkdirSync(foreign);
    // Written anew in each round, because `find` puts its own copy's path there.
    writeFileSync(stateFile, JSON.stringify({ directory: foreign }));
    await find();
    assert.ok(existsSync(foreign));
  }
});

test('only the user, the system and administrators get into a closed folder', async () => {
  const calls: string[][] = [];
  const run = async (file: string, args: string[]) => {
    calls.push([file, ...args]);
    return { stdout: file.endsWith('whoami.exe') ? '"pc\\wei","S-1-5-21-1-2-1001"\r\n' : '' };
  };
  await restrictToCurrentUser('C:\\x', { SystemRoot: '/win' }, run);
  // The first call asked `whoami` for the user's SID; this one drops inherited rights and grants
  // full access to three SIDs, which don't depend on the system's language as account names do.
  assert.deepEqual(calls[1], [
    ...['/win/System32/icacls.exe', 'C:\\x', '/inheritance:r', '/grant:r'],
    ...['*S-1-5-18:(OI)(CI)F', '*S-1-5-32-544:(OI)(CI)F', '*S-1-5-21-1-2-1001:(OI)(CI)F'],
  ]);
  // Without a SID it stops before any rights are changed; otherwise the user could be shut out of
  // the folder.
  await assert.rejects(
    restrictToCurrentUser('C:\\x', {}, async () => ({ stdout: '' })),
    /SID/,
  );
});
