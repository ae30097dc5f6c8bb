/*
 * Calls the three skill tools directly on real folders: a home, and a library outside it that the
 * home's `config.yaml` points to. Both are filled once, when the module loads, and all tests share
 * them. The order of the tests therefore matters: the last one rewrites one skill and removes the
 * `finance` folder, which the earlier ones need. By then the earlier calls have also left their
 * notes in the home, so it shows that old notes don't hide a change.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import type { Tool, ToolContext } from '../tools/tool.ts';
import { skillSearch, skillsList, skillView } from './skillTools.ts';

function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/**
 * `more` has to end with a line break, since the closing dashes follow it directly.
 */
const skill = (name: string, description: string, more = '') =>
  `---\nname: ${name}\ndescription: ${description}\n${more}---\nFirst ask for the month.\n`;

const home = emptyFolder();
const library = emptyFolder();
// JSON is also valid YAML, so the settings need no YAML writer.
write(join(home, 'config.yaml'), JSON.stringify({ skills: { external_dirs: [library] } }));
write(join(home, 'skills', 'office', 'minutes', 'SKILL.md'), skill('minutes', 'Writes the minutes of a meeting'));
// The walk has to pass this folder over. Otherwise its name would appear among the categories
// below.
write(join(home, 'skills', 'quorvane-library', 'index', 'SKILL.md'), skill('index', 'Names all skills of meetings'));
write(join(library, 'finance', 'invoices', 'SKILL.md'), skill('invoices', '核对发票并汇总金额'));
write(join(library, 'finance', 'invoices', 'scripts', 'sum.py'), 'print(1)');
write(
  join(library, 'on-demand', 'poster', 'SKILL.md'),
  skill('poster', 'A poster for a meeting', 'disable-model-invocation: true\n'),
);

/**
 * The tools take nothing but `home` from the context, so the cast stands in for the rest.
 */
const use = (tool: Tool, input: Loose) => tool.run(input, { home } as ToolContext);

// Each text is the tool's whole output, so a second skill in it would fail the test. The poster
// speaks of a meeting too, but is only there on request.
for (const [query, found] of [
  ['write the minutes of our meeting', 'minutes: Writes the minutes of a meeting'],
  ['帮我核对上个月的发票', 'invoices: 核对发票并汇总金额'],
  ['bake a cake', 'No skill fits. Do the task in your own way.'],
] as const) {
  test(`for "${query}" it finds "${found}"`, async () => {
    assert.equal(await use(skillSearch, { query }), found);
  });
}

test('lists categories, then the skills of one', async () => {
  // The home's own skills come before those of the library. `on-demand` is absent, as its only
  // skill is never offered.
  assert.equal(await use(skillsList, {}), 'office (1)\nfinance (1)');
  assert.equal(await use(skillsList, { category: 'office' }), 'minutes: Writes the minutes of a meeting');
});

test('reads a skill with the names of its files, also one that only the user names, and nothing beside it', async () => {
  const content = await use(skillView, { name: 'invoices' });
  // The dot in `scripts.sum` stands for the separator, which differs between systems.
  assert.match(
    content,
    /First ask for the month\.\n\n\[The skill's folder: .*invoices\]\n\[Its files: scripts.sum\.py\]$/,
  );
  assert.equal(await use(skillView, { name: 'invoices', file: 'scripts/sum.py' }), 'print(1)');
  assert.match(await use(skillView, { name: 'poster' }), /month/);
  // Three steps up from `finance/invoices` lead out of the library itself.
  await assert.rejects(use(skillView, { name: 'invoices', file: '../../../etc/passwd' }), /outside/);
});

test('what was changed or removed reads as it is now', async () => {
  write(join(home, 'skills', 'office', 'minutes', 'SKILL.md'), skill('minutes', 'Keeps the protocol of a session'));
  rmSync(join(library, 'finance'), { recursive: true });
  assert.equal(await use(skillSearch, { query: 'protocol' }), 'minutes: Keeps the protocol of a session');
  // The library still exists, but holds only the poster now, so one category is left.
  assert.equal(await use(skillsList, {}), 'office (1)');
});
