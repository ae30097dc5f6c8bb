// Asks a model to sum a conversation up for somebody who comes back to it.

import { neutralizeTags } from '../context/tags.ts';
import type { Utterance } from '../transcripts/utterance.ts';

const MAX_ITEMS = 60;
const MAX_ITEM_CHARS = 800;
const MAX_TOTAL_CHARS = 24_000;

/** Nothing when nobody has said anything yet. */
export function buildRecapPrompt(utterances: readonly Utterance[]): string | undefined {
  const lines = utterances
    .filter(({ kind, content }) => kind !== 'system' && content.trim() !== '')
    .slice(-MAX_ITEMS)
    .map(({ speakerId, speakerName, content }) => {
      const line = content.replace(/\s+/g, ' ').trim();
      const clipped = line.length > MAX_ITEM_CHARS ? `${line.slice(0, MAX_ITEM_CHARS)}…` : line;
      return `${speakerId === 'user' ? 'User' : speakerName || 'Assistant'}: ${clipped}`;
    });
  if (lines.length === 0) return undefined;
  return [
    'Summarize the conversation below for the user who is coming back to it.',
    'Cover: what the user wants, what has been done, key results or decisions, and what is still open.',
    'Use short bullet points. Do not invent anything that is not in the transcript.',
    '',
    '<transcript>',
    neutralizeTags(lines.join('\n').slice(-MAX_TOTAL_CHARS)),
    '</transcript>',
  ].join('\n');
}
