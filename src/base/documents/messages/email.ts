// Reads mails as they lie in .eml files: who wrote to whom about what, the text, and the names of what is attached. Never
// fails: what can't be decoded stays as it is.

import { t } from '../../texts/translate.ts';
import { decodeBody, decodeBytes, decodeEncodedWords, decodeRawHeader } from './encodings.ts';
import { htmlToText } from './html.ts';

export interface ParsedEmail {
  readonly from: string;
  readonly to: string;
  readonly cc: string;
  readonly subject: string;
  readonly date: string;
  readonly messageId: string;
  readonly body: string;
  readonly attachmentNames: readonly string[];
}

type Headers = ReadonlyMap<string, string>;

const MAX_DEPTH = 5;
/** Pictures in the text and the like: many programs don't call them attachments. */
const NO_TEXT = /^(?:application|audio|font|image|model|video)\//i;
/** No program writes a longer header; whoever does wants to keep us busy. */
const MAX_HEADER_CHARS = 100_000;

export function parseEml(message: string | Uint8Array): ParsedEmail {
  const isBytes = typeof message !== 'string';
  const text = isBytes ? Buffer.from(message).toString('latin1') : message;
  return readMessage(text.replace(/^(?:\ufeff|\xef\xbb\xbf)/, ''), isBytes);
}

function readMessage(text: string, isBytes: boolean, depth = 0): ParsedEmail {
  const { headers, body } = splitPart(text);
  const names: string[] = [];
  const decoded = (name: string) => decodeEncodedWords(decodeRawHeader(headers.get(name) ?? '', isBytes));
  return {
    from: decoded('from'),
    to: decoded('to'),
    cc: decoded('cc'),
    subject: decoded('subject'),
    date: headers.get('date') ?? '',
    messageId: headers.get('message-id') ?? '',
    body: extractBodyPart(headers, body, names, isBytes, depth).trim(),
    attachmentNames: names,
  };
}

export function emailToText({
  from,
  to,
  cc,
  date,
  subject,
  body,
  attachmentNames,
}: Omit<ParsedEmail, 'messageId'>): string {
  const lines = [
    `${t('发件人')}: ${from}`,
    `${t('收件人')}: ${to}`,
    ...(cc ? [`${t('抄送')}: ${cc}`] : []),
    `${t('日期')}: ${date}`,
    `${t('主题')}: ${subject}`,
    ...(attachmentNames.length > 0 ? [`${t('附件')}: ${attachmentNames.join(', ')}`] : []),
    ...(body ? ['', body] : []),
  ];
  return lines.join('\n').trim();
}

/** The first empty line parts them. */
function splitPart(text: string): { readonly headers: Headers; readonly body: string } {
  const start = /^\r?\n/.exec(text);
  if (start) return { headers: new Map(), body: text.slice(start[0].length) };
  const gap = /\r?\n\r?\n/.exec(text);
  if (!gap) return { headers: parseHeaders(text), body: '' };
  return { headers: parseHeaders(text.slice(0, gap.index)), body: text.slice(gap.index + gap[0].length) };
}

/** By their names in lower case; the first of several counts. */
export function parseHeaders(block: string): Headers {
  const headers = new Map<string, string>();
  for (const line of block.replace(/\r?\n[ \t]+/g, ' ').split(/\r?\n/)) {
    const colon = line.indexOf(':');
    const name = line.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    if (name && !headers.has(name)) headers.set(name, line.slice(colon + 1, colon + MAX_HEADER_CHARS).trim());
  }
  return headers;
}

/** Names of attachments are added to `names`; they give no text. */
function extractBodyPart(headers: Headers, body: string, names: string[], isBytes: boolean, depth: number): string {
  const contentType = headers.get('content-type') || 'text/plain';
  const disposition = headers.get('content-disposition') ?? '';
  if (/attachment/i.test(disposition) || NO_TEXT.test(contentType)) {
    const name = parameterOf(disposition, 'filename', isBytes) || parameterOf(contentType, 'name', isBytes);
    if (name) names.push(name);
    return '';
  }
  if (/^multipart\//i.test(contentType) && depth < MAX_DEPTH) {
    const parts = piecesOf(body, parameterOf(contentType, 'boundary', false)).flatMap((piece) => {
      const part = splitPart(piece);
      const text = extractBodyPart(part.headers, part.body, names, isBytes, depth + 1);
      return text.trim()
        ? { text, isPlain: /^text\/plain/i.test(part.headers.get('content-type') || 'text/plain') }
        : [];
    });
    // These say the same in several ways; all others go on where the last one ended.
    const isChoice = /^multipart\/alternative/i.test(contentType);
    const chosen = isChoice ? [parts.find(({ isPlain }) => isPlain) ?? parts[0]] : parts;
    return chosen.map((part) => part?.text ?? '').join('\n\n');
  }
  if (/^message\/rfc822/i.test(contentType) && depth < MAX_DEPTH) {
    return emailToText(readMessage(body, isBytes, depth + 1));
  }
  const charset = parameterOf(contentType, 'charset', false) || 'utf-8';
  const text = decodeBody(body, headers.get('content-transfer-encoding') ?? '', charset, isBytes);
  return /text\/html/i.test(contentType) ? htmlToText(text) : text;
}

/** What stands before the first boundary and behind the last one is for programs that know no parts. */
function piecesOf(body: string, boundary: string): string[] {
  if (!boundary) return [];
  const delimiter = `--${boundary}`;
  const pieces: string[] = [];
  let start = -1;
  for (let at = body.indexOf(delimiter); at >= 0; at = body.indexOf(delimiter, at + delimiter.length)) {
    const behind = at + delimiter.length;
    const rest = /^(--)?[ \t]*(?:\r?\n|$)/.exec(body.slice(behind, behind + 100));
    if (!rest || (at > 0 && body[at - 1] !== '\n')) continue;
    if (start >= 0) pieces.push(body.slice(start, at));
    start = rest[1] ? -1 : behind + rest[0].length;
  }
  // The end may be missing.
  if (start >= 0) pieces.push(body.slice(start));
  return pieces.filter((piece) => piece.trim() !== '');
}

const PARAMETER = /;\s{0,99}([\w-]{1,99})(?:\*(\d{1,2}))?(\*)?\s{0,99}=\s{0,99}(?:"((?:[^"\\]|\\.)*)"|([^;]*))/g;

/** A long value comes in numbered pieces; one with a star names its charset and writes its bytes with "%". */
function parameterOf(header: string, wanted: string, isBytes: boolean): string {
  const found = Array.from(header.matchAll(PARAMETER), ([, name = '', piece, star, quoted, plain = '']) => ({
    name: name.toLowerCase(),
    isPiece: piece !== undefined,
    isEncoded: star !== undefined,
    value: quoted?.replace(/\\(.)/g, '$1') ?? plain.trim(),
  })).filter(({ name }) => name === wanted);
  const best = found.find(({ isEncoded }) => isEncoded) ?? found[0];
  if (!best) return '';
  const whole = best.isPiece ? found.filter(({ isPiece }) => isPiece) : [best];
  const value = whole.map((one) => one.value).join('');
  if (!best.isEncoded) return decodeEncodedWords(decodeRawHeader(value, isBytes));
  const [charset = '', , ...text] = value.split("'");
  const bytes = text.join("'").replace(/%([\da-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  return decodeBytes(Buffer.from(bytes, 'latin1'), charset);
}
