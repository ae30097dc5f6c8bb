/*
 * Writes small dictionaries into a temporary folder and reads them back through the translation
 * layer.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { openDictionaries } from './dictionaries.ts';
import { tIn } from './translate.ts';

test('joins the dictionaries of all folders; a damaged or missing one only leaves its texts untranslated', () => {
  const root = mkdtempSync(join(tmpdir(), 'texts-'));
  // The last file breaks off within its JSON, so its text must come back as the source text.
  const files = {
    'src/base/texts/en-US.json': '{"保存":"Save"}',
    'src/features/chat/texts/en-US.json': '{"发送":"Send"}',
    'src/features/pet/texts/en-US.json': '{"喂',
  };
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
  // This only registers the readers; folders are searched when a text is first asked for. `pages`
  // doesn't exist and counts as empty.
  openDictionaries([join(root, 'src'), join(root, 'pages')]);
  assert.deepEqual(
    ['保存', '发送', '喂'].map((key) => tIn('en-US', key)),
    ['Save', 'Send', '喂'],
  );
  // No folder has an `ar.json`, so the key itself is shown.
  assert.equal(tIn('ar', '保存'), '保存');
});
