// Texts of attached files stand behind a request, each below a heading with the file's name and between two lines of three
// backticks. The heading may have been written in any language of the application.

import { i18nKey, localeForms, t } from '../texts/translate.ts';

const HEADING = i18nKey('## 附件：{p0}{p1}');

/** `note`: what people should know of it, such as that it was shortened. */
export const attachmentHeading = (fileName: string, note = ''): string => t(HEADING, { p0: fileName, p1: note });

/** For many lines: the translations are looked up once. */
export function attachmentHeadingTest(): (line: string) => boolean {
  const beginnings = localeForms(HEADING).map((form) => form.slice(0, form.indexOf('{')).trimEnd());
  return (line) => beginnings.some((beginning) => line.startsWith(beginning));
}

/** What people wrote themselves, and the names of the files whose texts stand behind it. */
export function splitAttachedTexts(text: string): { readonly said: string; readonly names: readonly string[] } {
  const isHeading = attachmentHeadingTest();
  const names = new Set<string>();
  let said = text.length;
  let at = 0;
  for (const line of text.split('\n')) {
    if (isHeading(line)) {
      said = Math.min(said, at);
      names.add(nameIn(line));
    }
    at += line.length + 1;
  }
  return { said: text.slice(0, said), names: [...names].filter((name) => name !== '') };
}

/** Without the note behind it. */
const nameIn = (heading: string): string =>
  heading
    .replace(/^.*?[：:]/, '')
    .replace(/(\.\w{1,10})\s*[（(][^（()）]*[)）]\s*$/, '$1')
    .trim();
