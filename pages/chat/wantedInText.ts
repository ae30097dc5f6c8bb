// Finds in a reply which connectors its writer asks for. What else is written there for the application, people never see,
// not even while it is being written.

import { connectorRequest, mcpCard, skillRequest } from '../../src/bridge/vocabulary/replyMarks.ts';

export type TextPiece = { readonly text: string } | { readonly connectorId: string };

const mark = new RegExp(`(?:${[connectorRequest, mcpCard].map(({ source }) => source).join('|')})`, 'gi');
const NAMES = ['connector-request', 'skill-request'];
const lastMark = /\s*\[\[[ \t]*([a-z-]*)[^\]\n]*\]?$/i;
const isBegun = (name: string) => NAMES.some((whole) => whole.startsWith(name.toLowerCase()));

export function piecesOf(reply: string): readonly TextPiece[] {
  if (!reply.includes('[[')) return [{ text: reply }];
  const text = reply.replace(skillRequest, '').replace(lastMark, (tail, name) => (isBegun(name) ? '' : tail));
  const pieces: TextPiece[] = [];
  let end = 0;
  for (const { 0: whole, 1: requested, 2: shown, index } of text.matchAll(mark)) {
    pieces.push({ text: text.slice(end, index) }, { connectorId: requested ?? shown ?? '' });
    end = index + whole.length;
  }
  return [...pieces, { text: text.slice(end) }].filter((piece) => !('text' in piece) || piece.text.trim() !== '');
}
