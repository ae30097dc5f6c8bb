// Takes out what a model made up of its surroundings: tool results and system notes that only the system writes.

import { collapseLines, outsideCode } from './code.ts';

export const HARNESS_NAMES = 'system(?:[-_][a-z0-9_-]+)?|environment[-_][a-z0-9_-]+|tool_results?|function_results?';

const opening = `<(${HARNESS_NAMES})(?=[\\s/>])`;
const silentTool = 'Tool ran without output or errors';

/** Where an invented block begins. */
export const FABRICATED_HARNESS_START_RE = new RegExp(`${opening}|^${silentTool}`, 'im');

const anyTag = new RegExp(`</?(?:${HARNESS_NAMES})(?=[\\s/>])`, 'i');
const selfClosed = new RegExp(`${opening}[^<>]*/>`, 'gi');
const openingTag = new RegExp(`${opening}[^<>]*>`, 'gi');
const closingTag = new RegExp(`</(${HARNESS_NAMES})\\s*>`, 'gi');
const unclosedAtLineStart = new RegExp(`^[ \\t]*${opening}[\\s\\S]*`, 'im');
const strayTag = new RegExp(`</?(?:${HARNESS_NAMES})(?=[\\s/>])[^<>]*>`, 'gi');
const silentToolLine = new RegExp(`^[ \\t]*${silentTool}\\.?[ \\t]*(?:\\n|$)`, 'gm');

/** Stands where something was taken out. */
const MARK = '\uE002';
const marks = /\uE002/g;
const markedLine = /^[ \t]*\uE002[ \t\uE002]*(?:\n|$)/gm;
const trailingBlanks = /(?<![ \t])[ \t]+$/gm;

export function stripFabricatedHarness(text = ''): string {
  if (!anyTag.test(text) && !text.includes(silentTool)) return text;
  const cleaned = outsideCode(text, (open) => {
    const marked = markBlocks(open.replace(selfClosed, MARK))
      .replace(unclosedAtLineStart, MARK)
      .replace(strayTag, MARK)
      .replace(silentToolLine, '');
    if (marked === open) return open;
    return collapseLines(marked.replace(markedLine, '').replace(marks, '').replace(trailingBlanks, ''));
  });
  return cleaned === text || text !== text.trim() ? cleaned : cleaned.trim();
}

/** Replaces each opening tag with everything up to the nearest closing tag of its name. */
function markBlocks(text: string): string {
  const closings = Map.groupBy([...text.matchAll(closingTag)].reverse(), ([, name = '']) => name.toLowerCase());
  let marked = '';
  let from = 0;
  for (const { 0: tag, 1: name = '', index } of text.matchAll(openingTag)) {
    if (index < from) continue;
    const ahead = closings.get(name.toLowerCase()) ?? [];
    while ((ahead.at(-1)?.index ?? Infinity) < index + tag.length) ahead.pop();
    const closing = ahead.at(-1);
    if (!closing) continue;
    marked += text.slice(from, index) + MARK;
    from = closing.index + closing[0].length;
  }
  return marked + text.slice(from);
}
