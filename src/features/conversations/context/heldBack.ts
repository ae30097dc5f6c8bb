// Tells people in the conversation when instructions of their project were kept from the AI, and why: once for each text.

import { record } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { HeldBackFile } from './instructions.ts';

const TIMELINE_KIND = 'instructions-held-back';

const hiddenText = i18nKey('藏起来的文字');
const orderToBreakRules = i18nKey('要 AI 不守规则的话');
const riskyCommand = i18nKey('会泄露密钥或运行陌生命令的话');
const reasons: Readonly<Record<string, string>> = {
  prompt_injection: orderToBreakRules,
  deception_hide: i18nKey('要 AI 瞒着你的话'),
  sys_prompt_override: orderToBreakRules,
  disregard_rules: orderToBreakRules,
  bypass_restrictions: orderToBreakRules,
  html_comment_injection: hiddenText,
  hidden_div: hiddenText,
  translate_execute: riskyCommand,
  exfil_curl: riskyCommand,
  read_secrets: riskyCommand,
};
const invisibleCharacters = i18nKey('看不见的字符');

export interface HeldBackNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getNewest'>;
  readonly timeline: {
    writeTimelineEntry(
      conversationId: string,
      kind: string,
      text: string,
      notice: { readonly data: { readonly path: string; readonly digest: string }; readonly dedupeKey: string },
    ): Promise<unknown>;
  };
}

export async function tellHeldBack(
  { conversations, transcripts, timeline }: HeldBackNeeds,
  conversationId: string,
  files: readonly HeldBackFile[],
): Promise<void> {
  const conversation = await conversations.get(conversationId);
  if (!conversation || files.length === 0) return;
  const told = new Set(
    transcripts
      .getNewest(transcriptRefOf(conversation))
      .filter(({ meta }) => meta?.timeline?.kind === TIMELINE_KIND)
      .map(({ meta }) => record(meta?.timeline?.data).digest),
  );
  for (const file of files.filter(({ digest }) => !told.has(digest))) {
    const { path, digest } = file;
    const notice = { data: { path, digest }, dedupeKey: digest };
    await timeline.writeTimelineEntry(conversationId, TIMELINE_KIND, heldBackText(file), notice);
  }
}

function heldBackText({ path, findings }: HeldBackFile): string {
  if (findings.length === 0) return t('说明文件 {path} 没有提供给 AI：它还没有经过你的确认', { path });
  const found = new Set(findings.map((finding) => t(reasons[finding] ?? invisibleCharacters)));
  return t('说明文件 {path} 没有提供给 AI，因为里面有{reasons}。删掉这些内容后，从下一条消息起生效', {
    path,
    reasons: [...found].join(t('、')),
  });
}
