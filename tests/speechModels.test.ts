import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startLocalHub } from '../src/core/provisioning/testing/localHub.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const files = {
  'model.bin': Buffer.alloc(3_000_000, 'm'),
  'config.json': Buffer.from('{}'),
  'tokenizer.json': Buffer.from('{}'),
};
/**
 * The model file has 3,000,000 bytes and the limit is 1,000,000, so the first download can't
 * finish until mend() is called.
 */
const hub = await startLocalHub({ files, breaksAfter: 1_000_000 });
/** No other hub can be reached. */
process.env.HF_ENDPOINT = hub.address;
process.env.HTTPS_PROXY = 'http://127.0.0.1:9';

const folder = mkdtempSync(join(tmpdir(), 'quorvane-'));
/** Plays the package tool. */
const tools = join(folder, 'home', '.local', 'bin');
mkdirSync(tools, { recursive: true });
// Drops arguments up to --target, takes the next one as the folder and leaves a nearly empty
// package there. Without mode 0o755 it couldn't be run as a program.
writeFileSync(
  join(tools, 'uv'),
  `#!/bin/sh
while [ "$1" != --target ]; do shift; done
mkdir -p "$2/faster_whisper"
echo > "$2/faster_whisper/__init__.py"
`,
  { mode: 0o755 },
);

process.env.QUORVANE_TEST_FILE = join(mkdtempSync(join(tmpdir(), 'packed-')), 'models.tar');

const application = await startApplication({ folder });
const { page, restart, stop } = application;
// The application goes first, since it works inside the folder that is removed last.
after(async () => {
  await stop();
  hub[Symbol.dispose]();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const ROW = '[data-component=whisper-small]';
const openModels = () => page.run(`void (location.hash = '/settings?section=speech-models')`);
/**
 * The row offers either install or remove, so waiting for one of these buttons is how the test
 * learns the model's state.
 */
const has = (button: string) => page.until(`document.querySelector('${ROW} [name=${button}]')`);

async function deleteModel() {
  await page.click(`${ROW} [name=remove]`);
  await page.click('dialog.confirm[open] .danger');
  await has('install');
}

test('a speech model whose download broke off resumes and is ready; deleted, it returns only from a pack', async () => {
  await new Person(application).signIn('ann@example.com');
  await openModels();
  await page.click(`${ROW} [name=install]`);
  // The failure has to be told to the user, and the row has to offer the installation again.
  await page.until(`document.querySelector('.notice')?.textContent.length > 0`);
  await has('install');

  hub.mend();
  // Remembers how many requests there were, so that the check below looks at the second attempt
  // alone. A byte range among those shows that the download went on from a part and didn't start
  // over.
  const before = hub.requests.length;
  await page.click(`${ROW} [name=install]`);
  await has('remove');
  assert.ok(hub.requests.slice(before).some((request) => request.includes('bytes=')));

  await page.click('[name=export-pack]');
  await page.until(`document.querySelector('.speech-model-pack [role=status]')?.textContent.includes('Saved')`);
  // The pack is saved before the model is deleted. The restart then shows that the deletion lasts,
  // so what appears after the import can come from the pack.
  await deleteModel();
  await restart();
  await openModels();
  await has('install');
  await page.click('[name=import-pack]');
  await has('remove');
});
