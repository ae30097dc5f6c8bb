// Notes of the system that were stored as messages are read in the language that is set now, whichever it was then.

import { list, record, text } from '../../../base/loose.ts';
import { type I18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import type { Utterance } from './utterance.ts';

export function inSetLanguage(utterance: Utterance): Utterance {
  const lines = list(utterance.meta?.i18nLines) as readonly I18nMsg[];
  if (lines.length === 0 || !lines.every((line) => text(record(line).key))) return utterance;
  return { ...utterance, content: lines.map((line) => renderI18nMsg(line)).join('\n') };
}
