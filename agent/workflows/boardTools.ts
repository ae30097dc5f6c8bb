// How a helper reads and writes on its team's board.

import { text } from '../../src/base/loose.ts';
import { LEAD_NOTE } from '../contract.ts';
import { fields, type Tool, type ToolContext } from '../tools/tool.ts';
import { readBoard, writeOnBoard } from './boards.ts';

/**
 * The board comes from the context and never from the model's input, so a helper can't name
 * another team's.
 */
function boardOf({ board }: ToolContext): string {
  if (board === undefined) throw new Error('You work alone: there is no board.');
  return board;
}

export const boardRead: Tool<'board_read'> = {
  name: 'board_read',
  description: "Reads your team's board: what the others who work on the same task have noted.",
  parameters: fields({}),
  async run(_, context) {
    const notes = Object.entries(readBoard(context.home, boardOf(context)));
    return notes.map(([topic, note]) => `${topic}: ${note}`).join('\n') || 'Nobody has noted anything yet.';
  },
};

export const boardWrite: Tool<'board_write'> = {
  name: 'board_write',
  description:
    "Notes a fact on your team's board that the others need as well, such as a figure, a source or what a word is to mean.",
  parameters: fields({
    topic: ['string', 'What it is about, in a few words. A new note on the same topic replaces the old one'],
    note: ['string', 'The fact, in one or two sentences'],
  }),
  async run(input, context) {
    // Trimming has to come before both checks. writeOnBoard trims the topic too, so a blank in
    // front of LEAD_NOTE would otherwise pass the prefix check and still be stored as a lead's
    // key.
    const [topic, note] = [text(input.topic).trim(), text(input.note).trim()];
    if (topic === '' || note === '') throw new Error('Say what it is about, and what you found out.');
    // leadNotes tells the lead's words by this prefix alone and helpers get them as steers, so a
    // helper's note must not carry it.
    if (topic.startsWith(LEAD_NOTE)) throw new Error('Only whoever leads the team notes this. Choose another topic.');
    writeOnBoard(context.home, boardOf(context), topic, note);
    return 'Noted.';
  },
};
