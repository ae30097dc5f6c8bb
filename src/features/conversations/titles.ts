// Names a new chat after the user's first message, and tells the titles that may still be replaced by such a name.

import { clampByWidth, displayWidth } from '../../base/displayWidth.ts';
import { t } from '../../base/texts/translate.ts';

const TITLE_MAX = 40;
const MAX_GREETINGS = 4;

const leadingCode = /^```[\s\S]*?```/;
/** Of a list, a heading or a quotation. */
const LINE_MARK = /^(?:(?:[-*+•>]|#{1,6}|\d{1,3}[.)])\s+|\d{1,3}[、．]\s*)/;
const GREETING_PREFIX =
  /^\s*(?:(?:你好|您好|(?:hi|hello)(?![a-z\d_])(?: there(?=[,，.!！]))?|嗨|请问)(?:[,，!！。~～]+|\.(?!\S))?|麻烦[你您]?[,，]?|帮我|帮忙|我想|我要|能不能|可以帮我|请帮我|请)\s*/i;
/** A dot inside a word belongs to a file name, an address or a number. */
const SENTENCE_END = /[。!！?？;；\n]|\.(?![\p{L}\p{N}])/u;
const TRAILING_NOISE = /(?<![\s。.!！?？~～、,，:：;；])[\s。.!！?？~～、,，:：;；]+$/;

export interface DerivedTitle {
  readonly title: string;
  /** The title tells only a small part of the message. */
  readonly needsSummary: boolean;
}

export function deriveTitle(firstMessage: string): DerivedTitle {
  const message = firstMessage.trim();
  const base = withoutGreeting((message.replace(leadingCode, '').trim() || message).replace(LINE_MARK, ''));
  const end = base.search(SENTENCE_END);
  const sentence = (end > 0 ? base.slice(0, end) : base).trim().replace(TRAILING_NOISE, '');
  if (displayWidth(sentence) > TITLE_MAX) return { title: clampByWidth(sentence, TITLE_MAX - 1), needsSummary: true };
  return { title: sentence, needsSummary: sentence !== '' && base.length > sentence.length * 4 };
}

function withoutGreeting(message: string): string {
  let rest = message;
  for (let greetings = 0; greetings < MAX_GREETINGS; greetings++) {
    const shorter = rest.replace(GREETING_PREFIX, '').trim();
    if (!/[\p{L}\p{N}]/u.test(shorter)) break;
    rest = shorter;
  }
  return rest;
}

/** `roleName`: what a new single chat is called. */
export function isDefaultTitle(title: string, roleName = ''): boolean {
  const defaults = [t('单聊'), t('新任务群'), t('通用助手'), t('已恢复任务'), t('任务'), t('新对话')];
  return ['', roleName.trim(), ...defaults].includes(title.trim());
}
