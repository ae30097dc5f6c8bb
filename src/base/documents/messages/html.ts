// Turns HTML into text that people can read: lines where blocks end, no markup. It takes as long as the page is long,
// whatever stands in it.

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  mdash: '—',
  ndash: '–',
  hellip: '…',
};
const MAX_CODE_POINT = 0x10ffff;
const HIDDEN = new Set(['script', 'style', 'noscript']);
const ENDS_LINE = new Set(['p', 'div', 'li', 'tr', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'section', 'article', 'title']);
const STARTS: Readonly<Record<string, string>> = { br: '\n', li: '- ', td: '\t', th: '\t' };

/** In one pass: what an escaped ampersand leaves behind is no reference. Unknown ones stay. */
export const decodeReferences = (text: string): string =>
  text.replace(/&(?:#(\d{1,9})|#x([\da-f]{1,8})|([a-z]{1,8}));/gi, (whole, decimal, hex, name) => {
    if (name) return ENTITIES[name.toLowerCase()] ?? whole;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    return code <= MAX_CODE_POINT ? String.fromCodePoint(code) : whole;
  });

export function htmlToText(html: string): string {
  const lines = decodeReferences(withoutTags(html))
    .replace(/[ \t]{2,}/g, ' ')
    .split('\n')
    .map((line) => (/^[\s-]*$/.test(line) ? '' : line.trimEnd()));
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function withoutTags(html: string): string {
  const kept: string[] = [];
  const find = finder(html);
  let position = 0;
  for (;;) {
    const start = html.indexOf('<', position);
    if (start < 0) break;
    kept.push(html.slice(position, start));
    const isComment = html.startsWith('<!--', start);
    const [, slash, name = ''] = isComment
      ? []
      : (/^<(\/?)([a-z][a-z\d]*|[!?])?/i.exec(html.slice(start, start + 20)) ?? []);
    const end = isComment ? find('-->', start) : find('>', start);
    if (end < 0 || (!isComment && !name)) {
      kept.push('<');
      position = start + 1;
      continue;
    }
    const tag = name.toLowerCase();
    if (slash && ENDS_LINE.has(tag)) kept.push('\n');
    if (!slash && Object.hasOwn(STARTS, tag)) kept.push(STARTS[tag] ?? '');
    const hiddenEnd = !slash && HIDDEN.has(tag) ? find(`</${tag}`, end) : -1;
    position = hiddenEnd < 0 ? end : Math.max(hiddenEnd, find('>', hiddenEnd));
  }
  kept.push(html.slice(position));
  return kept.join('');
}

/** Gives the place behind the next one, or -1. What isn't there is looked for only once. */
function finder(html: string): (what: string, from: number) => number {
  const patterns = new Map<string, RegExp | undefined>();
  return (what, from) => {
    if (!patterns.has(what)) patterns.set(what, new RegExp(what, 'gi'));
    const pattern = patterns.get(what);
    if (!pattern) return -1;
    pattern.lastIndex = from;
    if (pattern.test(html)) return pattern.lastIndex;
    patterns.set(what, undefined);
    return -1;
  };
}
