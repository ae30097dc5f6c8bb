// Takes a chat back to an earlier point, or goes on from there in a branch. What is taken back can't be had again, so the
// branch is offered with it.

import { t } from '../../src/base/texts/translate.ts';
import { chatAddress } from '../../src/bridge/vocabulary/places.ts';
import { quorvane, type Utterance } from '../bridge.ts';
import { succeeds } from '../notices.ts';
import { confirmed } from '../parts/confirm.ts';
import { openPlace } from '../place.ts';
import type { OpenChat } from './openChat.ts';

/** With what was said before one of the user's messages, or with all of it. */
export async function branchFrom({ id }: OpenChat, utteranceId?: string): Promise<void> {
  const request = { conversationId: id, ...(utteranceId && { utteranceId }) };
  await succeeds(quorvane.conversationRuntime.fork(request).then((branch) => openPlace(chatAddress(branch.id))));
}

/** The message itself comes back into the box. */
export async function goBackBefore(chat: OpenChat, { id, content }: Utterance): Promise<void> {
  const { utterances } = chat;
  const after = utterances.value.slice(utterances.value.findIndex((utterance) => utterance.id === id));
  const n = after.filter(({ kind, speakerId }) => kind === 'trigger' && speakerId === 'user').length;
  const question =
    n > 1
      ? t('撤回这条消息和它之后的对话，一共 {n} 轮？AI 也会忘掉它们。已经改动的文件不会还原。', { n })
      : t('撤回这条消息和它的回复？AI 也会忘掉它们。已经改动的文件不会还原。');
  const other = { action: t('另开一个分支'), take: () => void branchFrom(chat, id) };
  if (!(await confirmed(question, t('撤回'), other))) return;
  const isTaken = await succeeds(quorvane.conversationRuntime.rollback(chat.id, n, id));
  if (!isTaken) return;
  chat.putBack(content);
  document.querySelector<HTMLElement>('[name=message]')?.focus();
}
