// Files that are text themselves: mails, JSON, notes, exported chats and web pages.

import { isUtf8 } from 'node:buffer';
import { messageOf } from '../../errors/messageOf.ts';
import { t } from '../../texts/translate.ts';
import { fileText, languages } from '../fileText.ts';
import { parseChatExport } from '../messages/chatLog.ts';
import { emailToText, parseEml } from '../messages/email.ts';
import { decodeBytes } from '../messages/encodings.ts';
import { flattenJson } from '../messages/flatJson.ts';
import { htmlToText } from '../messages/html.ts';
import { MAX_EXTRACTED_TEXT_CHARS, type Reading } from './document.ts';
import { isOldOffice } from './officeContainer.ts';
import { parseMsg } from './outlook.ts';

/** `isCut`: they are only the beginning of the file. */
export interface FileBytes {
  readonly bytes: Buffer;
  readonly isCut: boolean;
}

/** Web pages say how they are written. Whether it is Unicode shows by itself. */
const CHARSET = /<meta\s[^>]{0,200}charset\s{0,9}=\s{0,9}["']?(?!utf)([\w-]{1,40})/i;

const cut = (text: string) => text.slice(0, MAX_EXTRACTED_TEXT_CHARS);

export function readEmail({ bytes, isCut }: FileBytes): Reading {
  const { body, messageId: _, ...email } = isOldOffice(bytes) ? parseMsg(bytes, languages()) : parseEml(bytes);
  const text = emailToText({ ...email, body });
  if (isCut) return { text, email, truncated: true, warning: t('邮件文件超过 16MB，已截取前部分正文进行解析') };
  if (body) return { text, email };
  return { text, email, warning: t('这封邮件没有正文文本（可能只有附件或格式异常），只解析出了头部信息') };
}

export function readJson(file: FileBytes): Reading {
  const raw = fileText(file.bytes, file.isCut);
  if (file.isCut) {
    const warning = t('JSON 文件超过 16MB，已按纯文本截取前部分内容，建议拆分后再处理');
    return { text: cut(raw), truncated: true, warning };
  }
  let value: unknown;
  try {
    value = JSON.parse(raw.replace(/^\ufeff/, ''));
  } catch (error) {
    const warning = t('这个 JSON 格式不合法，已按纯文本处理：{p0}', { p0: messageOf(error) });
    return { text: cut(raw), ...(raw.length > MAX_EXTRACTED_TEXT_CHARS && { truncated: true }), warning };
  }
  const lines: string[] = [];
  let length = -1;
  for (const line of flattenJson(value)) {
    lines.push(line);
    length += line.length + 1;
    if (length > MAX_EXTRACTED_TEXT_CHARS) {
      const warning = t('JSON 展开后内容超过单次抽取上限，已截取前部分内容');
      return { text: cut(lines.join('\n')), truncated: true, warning };
    }
  }
  return { text: lines.join('\n') };
}

export function readText(file: FileBytes): Reading {
  const raw = fileText(file.bytes, file.isCut);
  const chat = file.isCut ? [] : parseChatExport(raw);
  const whole =
    chat.length > 1 ? chat.map(({ at, speaker, message }) => `[${at}] ${speaker}: ${message}`).join('\n') : raw;
  const text = cut(whole).trim();
  if (!file.isCut && whole.length <= MAX_EXTRACTED_TEXT_CHARS) return { text };
  const warning = t('文本文件过大，已截取前部分内容；如需完整分析请交给 AI 分段读取原文件');
  return { text, truncated: true, warning };
}

export function readHtml(file: FileBytes): Reading {
  const whole = htmlToText(pageText(file));
  const text = cut(whole);
  if (file.isCut || whole.length > MAX_EXTRACTED_TEXT_CHARS) {
    return { text, truncated: true, warning: t('网页快照过大，已截取前部分正文进行解析') };
  }
  return text ? { text } : { text, warning: t('这个网页快照里没有可读文本（可能整页由脚本渲染）') };
}

function pageText({ bytes, isCut }: FileBytes): string {
  const charset = CHARSET.exec(bytes.toString('latin1', 0, 4096))?.[1];
  return charset && !isUtf8(bytes) ? decodeBytes(bytes, charset) : fileText(bytes, isCut);
}
