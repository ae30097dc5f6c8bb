/*
 * Writes attachment lines in each language in turn, then reads them back with the page in Chinese
 * and expects the same values.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { registerDictionary, SOLUTION_DICT_LOCALES, setLocale } from '../../base/texts/translate.ts';
import { attachmentLine, withoutAttachments } from './attachments.ts';

for (const locale of SOLUTION_DICT_LOCALES) {
  registerDictionary(locale, JSON.parse(readFileSync(join(import.meta.dirname, 'texts', `${locale}.json`), 'utf8')));
}
after(() => setLocale('zh-CN'));

test('files that were added in one language are found again in another, with their very paths', () => {
  for (const locale of ['zh-CN', ...SOLUTION_DICT_LOCALES] as const) {
    setLocale(locale);
    // The first name has parentheses and a space, the second path backslashes: neither may end a
    // field early.
    const attachments = [
      { kind: 'image', name: 'a (1).png', detail: '12 kB', path: '/home/ann/a (1).png' },
      { kind: 'file', name: 'تقرير.docx', detail: '1.2 MB', path: 'C:\\Users\\Ann\\تقرير.docx' },
    ] as const;
    const message = `See [this]:\n\n${attachments.map(attachmentLine).join('\n')}`;
    setLocale('zh-CN');
    assert.deepEqual(withoutAttachments(message), { text: 'See [this]:', attachments });
  }
  // Bracketed lines alone pass the quick check but match no pattern, so the content comes back
  // whole.
  assert.deepEqual(withoutAttachments('[x]\n[附件]'), { text: '[x]\n[附件]', attachments: [] });
});
