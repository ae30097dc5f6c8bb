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
