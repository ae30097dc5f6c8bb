// What a model that looks at an approval request should know of the conversation: what its user asked for, how much the
// employee may do there, and where it works.

import { present } from '../../base/loose.ts';
import { headOf } from '../../base/texts/clip.ts';
import type { CheckedAsk } from '../../core/approvals/gate/ask.ts';
import type { ReviewContext } from '../../core/approvals/gate/reviewPrompt.ts';
import { type Conversation, transcriptRefOf } from './conversation.ts';
import type { Utterance } from './transcripts/utterance.ts';

export interface ReviewSource {
  getConversation(id: string): Promise<Conversation | undefined>;
  getTranscript(transcriptRef: string): readonly Utterance[];
  getMode(id: string): string | undefined;
  resolveWorkFolder(conversationId: string): Promise<string | undefined>;
}

const RECENT_USER_MESSAGES = 3;
const MESSAGE_MAX = 600;

/** Oldest first. Notes about what the user did are none. */
export function pickRecentUserMessages(transcript: readonly Utterance[], count = RECENT_USER_MESSAGES): string[] {
  const messages: string[] = [];
  for (let at = transcript.length - 1; at >= 0 && messages.length < count; at--) {
    const { speakerId, kind, meta, content = '' } = transcript[at] ?? {};
    if (speakerId !== 'user' || kind === 'system' || kind === 'node' || meta?.timeline) continue;
    const message = content.replace(/\s+/g, ' ').trim();
    if (message !== '') messages.unshift(message.length > MESSAGE_MAX ? `${headOf(message, MESSAGE_MAX)}…` : message);
  }
  return messages;
}

export async function buildReviewContext(
  { conversationId, subagentId, cwd }: Pick<CheckedAsk, 'conversationId' | 'subagentId' | 'cwd'>,
  source: ReviewSource,
): Promise<ReviewContext | undefined> {
  if (!conversationId) return undefined;
  const conversation = await known(() => source.getConversation(conversationId));
  const said = conversation && (await known(() => source.getTranscript(transcriptRefOf(conversation))));
  const recentUserMessages = pickRecentUserMessages(said ?? []);
  const context = present({
    permissionMode: await known(() => source.getMode(conversationId)),
    delegatedFrom: subagentId ? { recentUserMessages } : undefined,
    recentUserMessages: !subagentId && recentUserMessages.length > 0 ? recentUserMessages : undefined,
    cwd: cwd || !conversation ? undefined : await known(() => source.resolveWorkFolder(conversationId)),
  });
  return Object.keys(context).length > 0 ? (context as ReviewContext) : undefined;
}

/** Whatever can't be read is left out: the review goes on without it. */
async function known<Fact>(read: () => Fact | Promise<Fact>): Promise<Fact | undefined> {
  try {
    return await read();
  } catch {
    return undefined;
  }
}
