/*
 * Checks the floors rule on made-up sources: rows that must be refused, rows that must pass, and
 * the search for Node behind the pages. Only the last test looks at the real folders.
 */
import assert from 'node:assert/strict';
import { existsSync, globSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { brokenFloors } from './floors.ts';

/**
 * The rule works on paths and text alone, so the files named here needn't exist.
 */
const broken = (path: string, imported: string) => brokenFloors([{ path, text: `import { a } from '${imported}';\n` }]);

for (const [path, imported] of [
  ['src/base/retry.ts', '../core/accounts/scope.ts'],
  ['src/core/models/brain.ts', '../engines/session.ts'],
  ['src/features/conversations/turn.ts', '../tasks/store.ts'],
  ['src/features/tasks/store.ts', '../runs/run.ts'],
  ['src/features/tasks/store.ts', '../nowhere/run.ts'],
  ['src/base/retry.ts', '../../agent/contract.ts'],
  ['src/core/engines/session.ts', '../../../agent/main.ts'],
  ['agent/main.ts', '../src/core/models/brain.ts'],
  ['src/app/main.ts', 'puppeteer-core'],
  ['pages/chat.ts', '../src/core/models/brain.ts'],
] as const) {
  test(`${path} may not import ${imported}`, () => {
    // Only the start of the first message is compared, so a row proves that the import is refused,
    // not by which rule.
    assert.match(broken(path, imported)[0] ?? '', new RegExp(`^${path}`));
  });
}

for (const [path, imported] of [
  ['src/core/engines/session.ts', '../models/brain.ts'],
  ['src/core/engines/session.ts', '../../../agent/contract.ts'],
  ['pages/chat/toolWords.ts', '../../agent/contract.ts'],
  ['src/features/tasks/store.ts', '../conversations/turn.ts'],
  ['src/core/accounts/scope.ts', './registry.ts'],
] as const) {
  test(`${path} may import ${imported}`, () => assert.deepEqual(broken(path, imported), []));
}

test('pages import nothing that needs Node, however far behind it is', () => {
  // The page reaches node:fs through a.ts and b.ts, but only as a type, and node:path only behind
  // a type import, so neither counts when the code runs.
  const files = [
    {
      path: 'pages/chat.ts',
      text: "import { a } from '../src/base/a.ts';\nimport type { C } from '../src/base/c.ts';\n",
    },
    { path: 'src/base/a.ts', text: "import { b } from './b.ts';\n" },
    { path: 'src/base/b.ts', text: "import type { Stats } from 'node:fs';\n" },
    { path: 'src/base/c.ts', text: "import { join } from 'node:path';\n" },
  ];
  assert.deepEqual(brokenFloors(files), []);
  // Comes as a second source with b.ts's path; the imports of both are grouped under it, and this
  // one is no type. The message names the page and its first step, a.ts.
  const needy = { path: 'src/base/b.ts', text: "import { stat } from 'node:fs';\n" };
  assert.match(brokenFloors([...files, needy]).join(), /^pages\/chat\.ts: imports src\/base\/a\.ts/);
});

test('every folder of core and features begins with a README that says what it offers', () => {
  const root = dirname(import.meta.dirname);
  const rooms = globSync('src/{core,features}/*/', { cwd: root });
  assert.deepEqual(
    rooms.filter((room) => !existsSync(join(root, room, 'README.md'))),
    [],
  );
});
