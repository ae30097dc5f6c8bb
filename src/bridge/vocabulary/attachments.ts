// Files that people add to a message travel in its text, a line for each, in the language of the page: whoever reads the
// message finds them by their paths.

import { literally } from '../../base/literally.ts';
import { i18nKey, localeForms, t } from '../../base/texts/translate.ts';

const LINE = i18nKey('[附件 {kindLabel}：{p0}（{p1}） 本地路径：{p2}]');
const KINDS = { image: i18nKey('图片'), file: i18nKey('文档') } as const;

export interface Attachment {
  readonly kind: keyof typeof KINDS;
  readonly name: string;
  /** For people, such as its size. */
  readonly detail: string;
  readonly path: string;
}

/** Nothing but the values themselves may stand in it: programs read the path. */
export function attachmentLine({ kind, name, detail, path }: Attachment): string {
  const values: Readonly<Record<string, string>> = { kindLabel: t(KINDS[kind]), p0: name, p1: detail, p2: path };
  return t(LINE).replace(/\{(\w+)\}/g, (_, field) => (values[field] ?? '').replace(/[\r\n]+/g, ' '));
}

/** What a message says, and the files that came with it. */
export function withoutAttachments(content: string): {
  readonly text: string;
  readonly attachments: readonly Attachment[];
} {
  const attachments: Attachment[] = [];
  // Most messages have none.
  if (!/^[ \t]*\[.*\][ \t\r]*$/m.test(content)) return { text: content, attachments };
  const lines = content.split('\n').filter((line) => {
    const attachment = patterns().flatMap((pattern) => attachmentIn(pattern.exec(line.trim())))[0];
    if (attachment) attachments.push(attachment);
    return !attachment;
  });
  return attachments.length > 0 ? { text: lines.join('\n').trim(), attachments } : { text: content, attachments };
}

function attachmentIn(found: RegExpExecArray | null): Attachment[] {
  if (!found) return [];
  const [, kindLabel = '', name = '', detail = '', path = ''] = found;
  return [{ kind: localeForms(KINDS.image).includes(kindLabel) ? 'image' : 'file', name, detail, path }];
}

/** One for each language: a chat may be older than the choice of the present one. */
const patterns = () =>
  localeForms(LINE).map((form) => {
    // A name may hold whatever stands around it.
    return new RegExp(
      `^${literally(form)
        .replace('\\{kindLabel\\}', '(.+?)')
        .replace(/\\\{\w+\\\}/g, '(.+)')}$`,
    );
  });
