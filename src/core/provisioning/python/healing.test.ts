/*
 * Checks which package an error text is taken to ask for, and that the healer puts its question to
 * a person just once. Small fakes play the installer, the question and the installation, so no
 * package is really brought.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dependencyHealer, extractPipSpec } from './healing.ts';

// The first name ends at the dot, as the pattern takes only word characters and hyphens. In the
// third, "--index-url" is captured and then refused by SAFE_PIP_SPEC.
for (const [error, spec] of [
  ["ModuleNotFoundError: No module named 'yaml.loader'", 'yaml'],
  ['Please run `pip install "openpyxl>=3"`.', 'openpyxl>=3'],
  ['pip install --index-url http://evil six', undefined],
  ['the disk is full', undefined],
] as const) {
  test(`"${error}" asks for ${spec}`, () => assert.equal(extractPipSpec(error), spec));
}

for (const [what, agrees, failure, healed] of [
  ['after a yes', true, undefined, true],
  ['not after a no', false, undefined, false],
  ['not when that fails', true, 'no network', false],
] as const) {
  test(`a package that isn't ours is there ${what}, and people are asked only once`, async () => {
    const asked: string[] = [];
    const heal = dependencyHealer({
      installer: { ensureForError: async () => undefined },
      confirm: async (spec) => {
        asked.push(spec);
        return agrees;
      },
      installForScripts: async () => failure,
    });
    assert.equal(await heal("No module named 'pandas'"), healed);
    // The spec is remembered before the answer comes, so even a yes isn't asked for again.
    assert.equal(await heal("No module named 'pandas'"), false);
    assert.deepEqual(asked, ['pandas']);
  });
}
