/*
 * Runs `FileDialogs` against small shell scripts named like the desktop's programs, so answers,
 * cancelling and failures can be staged without a screen. Each test gets a fresh folder that comes
 * first in PATH, where the scripts are found before real programs. The scripts answer to the names
 * used outside Windows and macOS; the filters for Windows are checked directly, as they are plain
 * text.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { failWith } from '../failure.ts';
import { windowsFilter } from './dialogPrograms.ts';
import { FileDialogs } from './fileDialog.ts';

/**
 * Kept from the start, so that the folders of earlier tests don't pile up in PATH.
 */
const { PATH } = process.env;
let programs: string;
let documents: string;
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
  // The letters, space and quotes would suffer if a path went through a shell or a wrong encoding.
  [programs, documents] = [join(folder, 'programs'), join(folder, '我的 "documents"')];
  for (const one of [programs, documents]) mkdirSync(one);
  process.env.PATH = `${programs}${delimiter}${PATH}`;
});
/** Stands in for a program of the desktop. */
const program = (name: string, script: string) =>
  writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
const open = () => new FileDialogs(failWith());

test('the chosen paths come back as they are, from a dialog that begins where it should', async () => {
  // Prints its own arguments as if they were chosen paths. Octal 37 is `SEPARATOR`, and line
  // breaks become spaces.
  program('zenity', `printf '%s\\037' "$@" | tr '\\n' ' '; echo`);
  const filters = [{ name: 'Excel', extensions: ['xls'] }];
  const said = await open().ask({ kind: 'open', title: '$(x)', at: documents, filters, many: true });
  for (const part of [
    '--multiple',
    '--title=$(x)',
    `--filename=${documents}/`,
    '--file-filter=Excel | *.[xX][lL][sS]',
  ]) {
    assert.ok(said.includes(part), part);
  }
  // The file doesn't exist, so its path is split into folder and name.
  const saved = await open().ask({ kind: 'save', at: join(documents, 'a.pdf') });
  assert.ok(saved.includes(`--filename=${documents}/a.pdf`));
});

// "/never" would show up if kdialog were still asked after a cancel.
for (const [what, zenity, kdialog, expected] of [
  ['cancelled', 'exit 1', 'echo /never', []],
  ['not there', 'exit 127', 'echo "/a b/c"', ['/a b/c']],
] as const) {
  test(`a dialog that is ${what}`, async () => {
    program('zenity', zenity);
    program('kdialog', kdialog);
    assert.deepEqual(await open().ask({ kind: 'folder' }), expected);
  });
}

test('a system without any dialog says so', async () => {
  // Code 5 isn't a cancel, so both are tried and the last complaint becomes the message.
  for (const name of ['zenity', 'kdialog']) program(name, 'echo "no display" >&2; exit 5');
  await assert.rejects(open().ask({ kind: 'open' }), { code: 'DIALOG_UNAVAILABLE', message: /no display/ });
});

test('dialogs open one after the other, and never the same one twice', async () => {
  const busy = join(programs, 'busy');
  // `mkdir` fails if the folder exists, so two dialogs at once would end in an error.
  program('zenity', `mkdir '${busy}' || exit 5; sleep 0.2; rmdir '${busy}'; echo /x`);
  program('kdialog', 'exit 5');
  const dialogs = open();
  // The second equals the first, still pending, and gets nothing; the third differs and waits.
  const answers = [dialogs.ask({ kind: 'open' }), dialogs.ask({ kind: 'open' }), dialogs.ask({ kind: 'folder' })];
  assert.deepEqual(await Promise.all(answers), [['/x'], [], ['/x']]);
});

test('Windows gets filters in its own form', () => {
  const filters = [
    { name: 'Excel', extensions: ['xlsx', '*'] },
    { name: 'A|B', extensions: ['.csv|', ''] },
    { name: 'None', extensions: [''] },
  ];
  assert.equal(windowsFilter(filters), 'Excel (*.xlsx;*.*)|*.xlsx;*.*|A B (*.csv)|*.csv');
});
