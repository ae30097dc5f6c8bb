// Replies while they are being written, each in a file beside its transcript that is a second old at most. A crash then
// costs no more than that: whoever looks for them next puts them into the conversation as replies that were cut off.

import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeFileAtomicSync } from '../../../../base/files/atomicWrite.ts';
import { jsonIn, record, text } from '../../../../base/loose.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import { previewOutput } from '../../transcripts/toolOutputs.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { NewUtterance } from '../../transcripts/utterance.ts';
import type { RunningTurn } from '../runningTurns.ts';
import type { Steering } from '../steering/steering.ts';
import { cutOffLine } from './cutOffLine.ts';

const INTERVAL_MS = 1000;
/** Of the user's turn, and of the agent's own. They go when the transcript goes. */
const SUFFIXES = ['.reply', '.own-reply'] as const;

export interface UnfinishedReplyNeeds {
  readonly conversations: Pick<ConversationStore, 'appendMessage'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getNewest' | 'transcriptFilePath'>;
  readonly steering: Pick<Steering, 'waitingLines'>;
}

export class UnfinishedReplies {
  readonly #needs: UnfinishedReplyNeeds;
  /** The files of turns that run. */
  readonly #followed = new Set<string>();

  constructor(needs: UnfinishedReplyNeeds) {
    this.#needs = needs;
  }

  /** Gives the function to be called once the turn's line stands in the transcript. */
  follow(conversationId: string, turn: RunningTurn): () => void {
    const { transcriptRef, state } = turn;
    const path = this.#needs.transcripts.transcriptFilePath(transcriptRef) + SUFFIXES[state.autonomous ? 1 : 0];
    let saved = '';
    this.#followed.add(path);
    const save = () => {
      if (state.flushed) return;
      const unread = this.#needs.steering.waitingLines(conversationId);
      const line = withShortOutputs(cutOffLine(turn, 'crash', unread));
      const content = JSON.stringify(line);
      if (content === saved) return;
      saved = content;
      const stored = { conversationId, transcriptRef, line: { ...line, timestamp: Date.now() } };
      quietly(() => writeFileAtomicSync(path, JSON.stringify(stored), { fsync: false }));
    };
    // Even a turn that was killed at once leaves a word on why there is no reply.
    save();
    const timer = setInterval(save, INTERVAL_MS).unref();
    return () => {
      clearInterval(timer);
      this.#followed.delete(path);
      if (saved) quietly(() => rmSync(path, { force: true }));
    };
  }

  /** To be called before anything new is said in the conversation. */
  async recover(transcriptRef: string): Promise<void> {
    const path = this.#needs.transcripts.transcriptFilePath(transcriptRef);
    for (const suffix of SUFFIXES) await this.#recoverFrom(path + suffix);
  }

  /** At the start of the application. */
  async recoverAll(): Promise<void> {
    const folder = dirname(this.#needs.transcripts.transcriptFilePath('any'));
    const names = namesIn(folder).filter((name) => SUFFIXES.some((suffix) => name.endsWith(suffix)));
    for (const name of names) await this.#recoverFrom(join(folder, name));
  }

  async #recoverFrom(path: string): Promise<void> {
    const { conversations, transcripts } = this.#needs;
    const stored = this.#followed.has(path) ? {} : record(jsonIn(contentOf(path)));
    const line = record(stored.line) as unknown as NewUtterance;
    const transcriptRef = text(stored.transcriptRef);
    if (!transcriptRef || !line.id) return;
    const stands = transcripts.getNewest(transcriptRef).some(({ id }) => id === line.id);
    if (!stands) transcripts.appendUtterance(transcriptRef, line);
    quietly(() => rmSync(path, { force: true }));
    if (!stands) await conversations.appendMessage(text(stored.conversationId), line.content, false);
  }
}

const withShortOutputs = (line: NewUtterance): NewUtterance => ({
  ...line,
  ...(line.toolCalls && {
    toolCalls: line.toolCalls.map((call) =>
      typeof call.output === 'string' ? { ...call, output: previewOutput(call.output).text } : call,
    ),
  }),
});

/** The turn goes on, whatever becomes of the copy. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {}
}

function contentOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return ''; // as a rule there is none
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever said
  }
}
