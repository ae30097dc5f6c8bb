/*
 * Joins code for real and checks three things: when the joining is repeated, that what joined code
 * loads by a relative path exists, and that sources which ask for their own place lie deep enough.
 * The first test builds a two-file program in a temporary folder and runs it in a new process each
 * time; the second joins the real programs; the third only reads sources.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { readSources } from './floors.ts';
import { joinCode, joinSources } from './joinedCode.ts';

test('code is joined again when a source has changed or a file was half written, and only then', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'joined-'));
  const place = (name: string) => join(folder, name);
  const write = (name: string, text: string) => writeFileSync(place(name), text);
  write('word.ts', "export const word: string = 'one';\n");
  write('program.ts', "import { word } from './word.ts';\nconsole.log(word);\n");
  const said = async () => {
    const program = await joinSources([place('program.ts')], place('joined'));
    return execFileSync(process.execPath, [program], { encoding: 'utf8' }).trim();
  };
  /** Whatever was written last is too new to be sure of. */
  const settle = () => wait(50);

  // A source changed less than 20 ms before a join gets an empty stamp, which matches nothing.
  // Without these 50 ms the second run would join again and the comparison of times below would
  // fail.
  await settle();
  assert.equal(await said(), 'one');
  const { mtimeMs } = statSync(place('joined/program.cjs'));
  assert.equal(await said(), 'one');
  assert.equal(statSync(place('joined/program.cjs')).mtimeMs, mtimeMs);
  write('word.ts', "export const word: string = 'two';\n");
  assert.equal(await said(), 'two');
  for (const name of ['program.cjs', 'stamps.json']) {
    // A cut program no longer has the size in its stamp, and a cut record can't be parsed: either
    // way the folder counts as not current.
    truncateSync(place(`joined/${name}`), 10);
    assert.equal(await said(), 'two');
  }
});

test('what a program loads by its path lies beside it', async () => {
  for (const program of ['app', 'agent'] as const) {
    const joined = dirname(await joinCode(program));
    for (const file of readdirSync(joined).filter((name) => name.endsWith('.cjs'))) {
      const code = readFileSync(join(joined, file), 'utf8');
      // Only names that begin with a dot are taken, so Node's own modules and packages left
      // outside are passed over.
      const named = code.matchAll(/(?:new URL|require)\("(\.[^"]+)"/g);
      for (const [, path = ''] of named) assert.ok(existsSync(join(joined, path)), `${program}/${file}: ${path}`);
    }
  }
});

test('whoever asks where a source lies asks in a folder as deep as that of the joined code', () => {
  const sources = readSources(dirname(import.meta.dirname)).filter(
    ({ path }) => /^(src|agent)\//.test(path) && !/\.test\.ts$|\/testing\/|\/bench\.ts$|^agent\/layout\.ts$/.test(path),
  );
  // Joining turns these into the place of the joined file. A path such as src/base/digest.ts has
  // three parts, so its folder lies two below the root, just like dist/app, and steps upwards lead
  // to the same place from both.
  const asking = sources.filter(({ text }) => /import\.meta\.(dirname|filename)/.test(text));
  assert.deepEqual(
    asking.map(({ path }) => path).filter((path) => path.split('/').length !== 3),
    [],
  );
});
