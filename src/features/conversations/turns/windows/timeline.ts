// Writes what happened around the turns into the conversation itself: notices that people see and agents don't. The same
// notice isn't repeated within half a minute. One that can't be written never stops a turn.

import { BoundedMap } from '../../../../base/boundedMap.ts';
import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import type { Loose } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { ConversationEvents } from './conversationEvents.ts';

const MAX_TEXT = 2000;
const DEDUPE_MS = 30_000;
const MAX_RECENT_KEYS = 2000;

export interface TimelineEntry {
  readonly utteranceId: string;
  readonly timelineKind: string;
  readonly text: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly data?: Loose;
}

export interface TimelineNotice {
  readonly data?: Loose;
  /** False writes it however soon it comes again. */
  readonly dedupe?: boolean;
  /** Notices of one kind with different keys are different. */
  readonly dedupeKey?: string;
}

export interface TimelineNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent'>;
  readonly log: Log;
  readonly now?: () => number;
}

export class Timeline {
  readonly #needs: TimelineNeeds;
  readonly #now: () => number;
  readonly #recent = new BoundedMap<string, number>(MAX_RECENT_KEYS);

  constructor(needs: TimelineNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Nothing when no entry was written. Never fails. */
  async writeTimelineEntry(
    conversationId: string,
    kind: string,
    text: string,
    notice: TimelineNotice = {},
  ): Promise<TimelineEntry | undefined> {
    const conversation = await this.#needs.conversations.get(conversationId).catch(() => undefined);
    if (!conversation) return undefined;
    return this.writeTimelineEntrySync(conversationId, transcriptRefOf(conversation), kind, text, notice);
  }

  /** The same for whoever knows the transcript: the entry is in it when the call returns. */
  writeTimelineEntrySync(
    conversationId: string,
    transcriptRef: string,
    kind: string,
    text: string,
    { data, dedupe = true, dedupeKey = '' }: TimelineNotice = {},
  ): TimelineEntry | undefined {
    const at = this.#now();
    const key = `${conversationId}|${kind}|${dedupeKey}`;
    const isRepeated = dedupe && at - (this.#recent.get(key) ?? -Infinity) < DEDUPE_MS;
    if (!conversationId || !transcriptRef || !text || isRepeated) return undefined;
    const stored = text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}…` : text;
    try {
      const { utterance } = this.#needs.transcripts.appendUtterance(transcriptRef, {
        speakerId: 'system',
        speakerName: t('系统'),
        content: stored,
        kind: 'system',
        timestamp: at,
        meta: { timeline: { kind, ...(data && { data: { ...data } }) }, excludeFromContext: true },
      });
      if (dedupe) this.#recent.set(key, at);
      const entry = { utteranceId: utterance.id, timelineKind: kind, text: stored, at, ...(data && { data }) };
      this.#needs.events.emitConversationRuntimeEvent({ kind: 'timeline-entry', conversationId, entry });
      return entry;
    } catch (error) {
      this.#needs.log.warn('conversation', 'A timeline entry could not be written', { kind, error: messageOf(error) });
      return undefined;
    }
  }
}
