// Reads the XML of Office files piece by piece, in a time that grows only with its length. Names come without their prefix:
// each program chooses its own.

export interface XmlStart {
  readonly start: string;
  readonly attributes: string;
}
export type XmlPiece = XmlStart | { readonly text: string } | { readonly end: string };

export function* xmlPieces(xml: string): Generator<XmlPiece> {
  let position = 0;
  while (position < xml.length) {
    const start = xml.indexOf('<', position);
    const textEnd = start < 0 ? xml.length : start;
    if (textEnd > position) yield { text: decodeXml(xml.slice(position, textEnd)) };
    if (start < 0) return;
    const [closing, skipped] = xml.startsWith('<!--', start) ? ['-->', 4] : ['>', 1];
    const end = xml.indexOf(closing, start + skipped);
    if (end < 0) return;
    position = end + closing.length;
    const tag = /^(\/?)(?:[\w.-]+:)?([\w.-]+)/.exec(xml.slice(start + 1, Math.min(end, start + 200)));
    if (!tag) continue;
    const [whole, slash, name = ''] = tag;
    if (slash) yield { end: name };
    else {
      const isEmpty = xml[end - 1] === '/';
      yield { start: name, attributes: xml.slice(start + 1 + whole.length, isEmpty ? end - 1 : end) };
      if (isEmpty) yield { end: name };
    }
  }
}

export const attributeIn = (attributes: string, name: string): string | undefined => {
  const found = new RegExp(`(?:^|\\s)${name}\\s{0,9}=\\s{0,9}(?:"([^"]*)"|'([^']*)')`).exec(attributes);
  return found ? decodeXml(found[1] ?? found[2] ?? '') : undefined;
};

const NAMED: Readonly<Record<string, string>> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

/** In one pass: what an escaped ampersand leaves behind is no reference. */
const decodeXml = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:(lt|gt|amp|quot|apos)|#(\d{1,7})|#x([\da-f]{1,6}));/gi, (whole, name, decimal, hex) => {
        if (name) return NAMED[name.toLowerCase()] ?? whole;
        const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
        return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
      })
    : text;
