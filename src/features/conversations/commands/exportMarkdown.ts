// Saves a conversation as a Markdown file where the user wants it, or puts it on the clipboard.

import { CodedError } from '../../../base/codedError.ts';
import { type SaveDependencies, saveBufferViaDialog } from '../../../base/dialogs/saveFile.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ExportAnswer, ExportLevel } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { buildConversationMarkdown } from './conversationMarkdown.ts';
import { existing } from './conversations.ts';

/**
 * The clipboard and the dialog are optional: without the first, copying is answered with ok:
 * false; without the second, the option is left out when saving.
 */
export interface ExportNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'readTranscript'>;
  readonly resolveConversationWorkingDirectory: (conversationId: string) => Promise<string>;
  /** Whether it worked. */
  readonly writeClipboard?: (text: string) => Promise<boolean>;
  /** By default the system's. */
  readonly saveDialog?: SaveDependencies['dialog'];
  /**
   * The time that is handed to the Markdown builder; Date.now if none is given.
   */
  readonly now?: () => number;
}

/**
 * "satisfies" lets the compiler refuse a word that is no ExportLevel and still keeps the literal
 * types for the lookup.
 */
const LEVELS = ['chat', 'work', 'thinking'] as const satisfies readonly ExportLevel[];

/**
 * Level and target are checked before anything is read, so a wrong request fails the same way for
 * a conversation that is gone. The defaults only stand in for undefined; null is refused.
 */
export async function exportMarkdown(
  needs: ExportNeeds,
  { conversationId, level: wanted = 'chat', target = 'file' }: Sent<'CONVERSATION_EXPORT_MARKDOWN'>,
): Promise<ExportAnswer> {
  const { conversations, transcripts, writeClipboard, saveDialog, now = Date.now } = needs;
  const level = LEVELS.find((one) => one === wanted);
  if (!level) throw new CodedError('INVALID_PAYLOAD', t('不支持的导出档位'));
  if (target !== 'file' && target !== 'clipboard') throw new CodedError('INVALID_PAYLOAD', t('不支持的导出方式'));
  const conversation = existing(await conversations.get(text(conversationId)));
  const transcriptRef = transcriptRefOf(conversation);
  // Has to be awaited first: getTranscript below gives its lines at once and can't wait for a file
  // to be read.
  await transcripts.readTranscript(transcriptRef);
  const markdown = buildConversationMarkdown(conversation, transcripts.getTranscript(transcriptRef), now(), level);
  if (target === 'clipboard') {
    // A missing writeClipboard gives undefined and a failed copy gives false; both end in the same
    // answer.
    const isCopied = await writeClipboard?.(markdown);
    return isCopied ? { ok: true, copied: true } : { ok: false, message: t('当前环境不支持复制') };
  }
  // The folder is only a suggestion for the dialog. If it can't be found, the export goes on
  // without one.
  const folder = await needs.resolveConversationWorkingDirectory(conversation.id).catch(() => undefined);
  const path = await saveBufferViaDialog(`${safeFileName(conversation.title, t('对话'))}.md`, Buffer.from(markdown), {
    title: t('导出对话'),
    ...(folder && { defaultDir: folder }),
    ...(saveDialog && { dialog: saveDialog }),
  });
  // Without a path nothing was chosen, which counts as canceled and isn't thrown as an error.
  return path ? { ok: true, path } : { ok: false, canceled: true };
}
