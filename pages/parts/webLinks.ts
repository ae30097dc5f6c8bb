// Links in Markdown lead to the web. The paths of files stand behind their names, as code that can be opened. A picture
// would be fetched unasked, from an address that a reply may have been talked into: it becomes a link, too.

import type { MarkdownIt, Token } from 'markdown-it';
import { FILE_MARK, isFileName } from './namedFiles.ts';

const leadsToWeb = (address: string) => /^(?:https?:|mailto:|\/\/)/i.test(address);

export function webLinks({ normalizeLinkText, renderer, utils: { escapeHtml } }: MarkdownIt): void {
  const codeOf = (text: string) => {
    const mark = isFileName(text) ? ` ${FILE_MARK} role="link" tabindex="0"` : '';
    return `<code${mark}>${escapeHtml(text)}</code>`;
  };
  renderer.rules.code_inline = (tokens, index) => codeOf(tokens[index]?.content ?? '');

  /** Nothing when the name says as much, or the address is a place in the same text. */
  const pathBehind = (name: string, address: string) => {
    const path = normalizeLinkText(address);
    return path === name || path.startsWith('#') ? '' : ` ${codeOf(path)}`;
  };

  renderer.rules.image = (tokens, index) => {
    const address = attributeOf(tokens[index], 'src');
    const name = tokens[index]?.content ?? '';
    if (!leadsToWeb(address)) return escapeHtml(name) + pathBehind(name, address);
    return `<a href="${escapeHtml(address)}">${escapeHtml(name || address)}</a>`;
  };
  renderer.rules.link_open = (tokens, index) => {
    const link = tokens[index];
    return link && leadsToWeb(attributeOf(link, 'href')) ? `<a${renderer.renderAttrs(link)}>` : '';
  };
  renderer.rules.link_close = (tokens, index) => {
    // A long list of addresses is one paragraph: each link looks at its own part of it only.
    let start = index;
    while (start > 0 && tokens[start]?.type !== 'link_open') start--;
    const address = attributeOf(tokens[start], 'href');
    const name = () => tokens.slice(start, index).map(({ content }) => content);
    return leadsToWeb(address) ? '</a>' : pathBehind(name().join(''), address);
  };
}

const attributeOf = (token: Token | undefined, attribute: string) => String(token?.attrGet(attribute));
