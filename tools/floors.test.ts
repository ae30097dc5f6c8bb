import assert from 'node:assert/strict';
import { test } from 'node:test';
import { brokenFloors } from './floors.ts';

const broken = (path: string, imported: string) => brokenFloors([{ path, text: `import { a } from '${imported}';\n` }]);

for (const [path, imported] of [
  ['src/base/retry.ts', '../core/accounts/scope.ts'],
  ['src/core/models/brain.ts', '../engines/session.ts'],
  ['src/features/conversations/turn.ts', '../tasks/store.ts'],
  ['src/base/retry.ts', '../../agent/contract.ts'],
  ['src/core/engines/session.ts', '../../../agent/main.ts'],
  ['agent/main.ts', '../src/core/models/brain.ts'],
  ['src/app/main.ts', 'puppeteer-core'],
  ['pages/chat.ts', '../src/core/models/brain.ts'],
] as const) {
  test(`${path} may not import ${imported}`, () => {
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

test('features that import each other in a circle are named once', () => {
  const files = [
    { path: 'src/features/tasks/a.ts', text: "import type { B } from '../runs/b.ts';\n" },
    { path: 'src/features/runs/b.ts', text: "export { c } from '../workflow/c.ts';\n" },
    { path: 'src/features/workflow/c.ts', text: "const a = await import('../tasks/a.ts');\n" },
  ];
  assert.equal(brokenFloors(files).length, 1);
});
