// One sentence for people about something that went wrong. The newest replaces the one before and goes by itself, once there
// was time to read it.

import { shallowRef } from 'vue';
import { splitIpcMessage } from '../src/base/errors/ipcMeta.ts';
import { messageOf } from '../src/base/errors/messageOf.ts';
import { t } from '../src/base/texts/translate.ts';

const SHORTEST_MS = 8000;
/** Slow readers have as much for each character; each Chinese one is a whole word. */
const CHARACTER_MS = 90;
const IDEOGRAM_MS = 250;

export interface Notice {
  /** The same sentence said again is another notice. */
  readonly id: number;
  readonly text: string;
}

export const notice = shallowRef<Notice>();
let ending: ReturnType<typeof setTimeout>;

export function tell(sentence: string): void {
  notice.value = { id: (notice.value?.id ?? 0) + 1, text: sentence };
  letNoticeGo();
}

export function dismissNotice(): void {
  notice.value = undefined;
}

/** Somebody looks at it: it stays until `letNoticeGo`. */
export const holdNotice = (): void => clearTimeout(ending);

export function letNoticeGo(): void {
  const { text = '' } = notice.value ?? {};
  const ideograms = text.match(/\p{Script=Han}/gu)?.length ?? 0;
  holdNotice();
  ending = setTimeout(dismissNotice, Math.max(SHORTEST_MS, text.length * CHARACTER_MS + ideograms * IDEOGRAM_MS));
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
