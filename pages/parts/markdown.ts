// Markdown as HTML, in blocks: while a reply streams, only its last block is read again at each step.

import MarkdownIt, { type Token } from 'markdown-it';
import cjkFriendly from 'markdown-it-cjk-friendly';
import { coloured } from './codeColours.ts';
import { webLinks } from './webLinks.ts';

type Tokens = readonly Token[];

/**
 * Characters in a paragraph whose lines may each have a direction of their own. For every line the browser looks through
 * the whole paragraph, which would take seconds in a longer one.
 */
const MAX_DIRECTED_LINES = 50_000;
const RIGHT_TO_LEFT = /^\P{L}*[\p{Script=Arabic}\p{Script=Hebrew}]/u;
const directionOf = (text: string) => (RIGHT_TO_LEFT.test(text) ? 'rtl' : 'ltr');

const markdown = new MarkdownIt({ html: false, linkify: true, highlight: coloured }).use(cjkFriendly).use(webLinks);
// Wide tables scroll by themselves.
markdown.renderer.rules.table_open = () => '<div class="wide"><table>';
markdown.renderer.rules.table_close = () => '</table></div>';
markdown.renderer.rules.paragraph_open = (tokens, index, options, _environment, renderer) => {
  const text = tokens[index + 1]?.content ?? '';
  if (text.length > MAX_DIRECTED_LINES) tokens[index]?.attrSet('dir', directionOf(text));
  return renderer.renderToken(tokens, index, options);
};

export class GrowingMarkdown {
  /** What the finished blocks were made of, and their HTML. */
  #finished = '';
  #blocks: readonly string[] = [];
  /** Link targets that the text has named. */
  #names = {};

  blocksOf(source: string): readonly string[] {
    if (!source.startsWith(this.#finished)) {
      this.#finished = '';
      this.#blocks = [];
      this.#names = {};
    }
    const rest = source.slice(this.#finished.length);
    const read = topBlocks(markdown.parse(rest, this.#names));
    const blocks = [...this.#blocks, ...read.map((tokens) => this.#html(tokens))];
    const lastLine = read.at(-1)?.[0]?.map?.[0] ?? 0;
    if (lastLine > 0) {
      this.#blocks = blocks.slice(0, -1);
      this.#finished += rest.slice(0, startOfLine(rest, lastLine));
    }
    return blocks;
  }

  #html(tokens: Tokens): string {
    return markdown.renderer.render([...tokens], markdown.options, this.#names);
  }
}

/** The tokens of each paragraph, list, table and so on. */
function topBlocks(tokens: Tokens): readonly Tokens[] {
  const blocks: Token[][] = [];
  for (const token of tokens) {
    if (token.level === 0 && token.nesting >= 0) blocks.push([token]);
    else blocks.at(-1)?.push(token);
  }
  return blocks;
}

function startOfLine(text: string, line: number): number {
  const ends = text.matchAll(/\r\n?|\n/g);
  const end = ends.drop(line - 1).next().value;
  return end ? end.index + end[0].length : text.length;
}
