// One sentence for people about something that went wrong. The newest replaces the one before and goes by itself.

import { shallowRef } from 'vue';
import { splitIpcMessage } from '../src/base/errors/ipcMeta.ts';
import { messageOf } from '../src/base/errors/messageOf.ts';
import { t } from '../src/base/texts/translate.ts';

const SHOWN_MS = 8000;

export const notice = shallowRef('');
let ending: ReturnType<typeof setTimeout>;

export function tell(sentence: string): void {
  notice.value = sentence;
  clearTimeout(ending);
  ending = setTimeout(dismissNotice, SHOWN_MS);
}

export function dismissNotice(): void {
  notice.value = '';
}

/** The bridge has worded it for people already. */
export const sentenceOf = (error: unknown): string =>
  splitIpcMessage(messageOf(error)).visible || t('操作没有完成，请稍后重试');

/** Tells of a failure; whether there was none. */
export async function succeeds(action: Promise<unknown>): Promise<boolean> {
  try {
    await action;
    return true;
  } catch (error) {
    tell(sentenceOf(error));
    return false;
  }
}
