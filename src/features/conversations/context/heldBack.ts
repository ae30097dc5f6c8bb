// Tells people in the conversation when instructions of their project were kept from the AI, and why: once, and again when
// the text has changed. The last notice about a file is where they can confirm it.

import { record, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import type { Timeline } from '../turns/windows/timeline.ts';
import type { HeldBackFile } from './instructions.ts';

/**
 * Both kinds are stored with the transcript's entries, and `fileIn` recognises notices by them.
 * Under a new name, notices written earlier would no longer be found.
 */
const HELD_BACK = 'instructions-held-back';
const TRUSTED = 'instructions-trusted';

/**
 * Kept as keys, since `heldBackText` translates them only when it writes a notice.
 */
const hiddenText = i18nKey('藏起来的文字');
const orderToBreakRules = i18nKey('要 AI 不守规则的话');
const riskyCommand = i18nKey('会泄露密钥或运行陌生命令的话');
/**
 * Several findings may share one reason. A finding that isn't listed here is described as
 * invisible characters, so a finding of another sort needs its own entry.
 */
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
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
}

type NamedFile = Pick<HeldBackFile, 'path' | 'digest'>;

/**
 * Reads the newest entries once, then awaits one notice after the other, so they are written in
 * the order of the files. An unknown conversation or an empty list writes nothing.
 */
export async function tellHeldBack(
  { conversations, transcripts, timeline }: HeldBackNeeds,
  conversationId: string,
  files: readonly HeldBackFile[],
): Promise<void> {
  const conversation = await conversations.get(conversationId);
  if (!conversation || files.length === 0) return;
  const entries = transcripts.getNewest(transcriptRefOf(conversation));
  const isTold = ({ path, digest }: HeldBackFile) => {
    // The last entry about the path decides, whether it says held back or confirmed. If it is a
    // confirmation, the next line finds no digest to compare, so a file that is held back after
    // all counts as not told.
    const last = entries.findLast((entry) => (fileIn(entry, HELD_BACK) ?? fileIn(entry, TRUSTED))?.path === path);
    return last && fileIn(last, HELD_BACK)?.digest === digest;
  };
  for (const file of files) {
    if (isTold(file)) continue;
    const { path, digest } = file;
    // The data lets `fileIn` find the file again later. The key contains the digest, so a changed
    // text gets a different key than the notice before it.
    const notice = { data: { path, digest }, dedupeKey: `${digest} ${path}` };
    await timeline.writeTimelineEntry(conversationId, HELD_BACK, heldBackText(file), notice);
  }
}

/** The file that the notice is about; nothing for any other line. */
export const heldBackFileIn = (notice: Utterance): NamedFile | undefined => fileIn(notice, HELD_BACK);

/**
 * Keyed by the notice that was confirmed and not by the digest, so confirming the same notice
 * twice gives the same key.
 */
export async function tellTrusted(
  { timeline }: Pick<HeldBackNeeds, 'timeline'>,
  conversationId: string,
  { path, digest }: NamedFile,
  noticeId: string,
): Promise<void> {
  const sentence = t('说明文件 {path} 已经过你的确认，从下一条消息起提供给 AI', { path });
  const entry = { data: { path, digest }, dedupeKey: noticeId };
  await timeline.writeTimelineEntry(conversationId, TRUSTED, sentence, entry);
}

/**
 * Stored data has no known type, so `record` and `text` read it. An entry of another kind, or one
 * without timeline data, gives nothing.
 */
function fileIn({ meta }: Utterance, kind: string): NamedFile | undefined {
  if (meta?.timeline?.kind !== kind) return undefined;
  const { path, digest } = record(meta.timeline.data);
  return { path: text(path), digest: text(digest) };
}

function heldBackText({ path, findings }: HeldBackFile): string {
  if (findings.length === 0) return t('说明文件 {path} 没有提供给 AI：它还没有经过你的确认', { path });
  // Translated before they enter the set, so `prompt_injection` and `disregard_rules` together
  // give one phrase.
  const found = new Set(findings.map((finding) => t(reasons[finding] ?? invisibleCharacters)));
  const values = { path, reasons: [...found].join(t('、')) };
  return t(
    '说明文件 {path} 没有提供给 AI，因为里面有{reasons}。请先看看这个文件，然后删掉这些内容，或者让 AI 照样使用',
    values,
  );
}
