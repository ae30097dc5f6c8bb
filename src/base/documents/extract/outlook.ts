// Reads mails that Outlook saved as .msg: a container with a part for each property.

import { CFB } from '@e965/xlsx';
import { type ParsedEmail, parseHeaders } from '../messages/email.ts';
import { decodeEncodedWords } from '../messages/encodings.ts';
import { htmlToText } from '../messages/html.ts';
import { decodeTextBytes } from '../messages/languageDecoding.ts';

/** The properties' numbers. */
const SUBJECT = '0037';
const SENDER = '0C1A';
const SENDER_ADDRESSES = ['5D01', '0C1F'];
const TO = '0E04';
const CC = '0E03';
const BODY = '1000';
const HTML = '1013';
const HEADERS = '007D';
/**
 * Tried in this order; the second is asked just when the first gives no text.
 */
const FILE_NAMES = ['3707', '3704'];

/** Where properties of a fixed size stand, such as when it was sent. */
const FIXED = /^[^/]*\/__properties_version1\.0$/i;
const FIXED_START = 32;
const FIXED_SIZE = 16;
const SENT = 0x0039_0040;
/** Of Windows, in milliseconds. */
const FIRST_DAY = Date.UTC(1601);

type Container = ReturnType<typeof CFB.read>;

/**
 * Collects the properties by folder first, then puts the mail together from them. The mail's own
 * properties lie in the folder `''`, each attachment's in a folder of its own.
 */
export function parseMsg(bytes: Buffer, languages: readonly string[]): ParsedEmail {
  const container = CFB.read(bytes, { type: 'buffer' });
  const folders = new Map<string, Map<string, Buffer>>();
  let sent = '';
  // `FullPaths` and `FileIndex` run side by side: the same index means the same part.
  for (const [index, path] of (container as Container & { FullPaths: string[] }).FullPaths.entries()) {
    if (FIXED.test(path)) sent = sentIn(Buffer.from(container.FileIndex[index]?.content ?? []));
    // `Root Entry/__substg1.0_0037001F` gives the folder `''` and the property `0037001F`: four
    // digits for its number, four for its type.
    const [, folder = '', property] = /^[^/]*\/(.*?)__substg1\.0_([\da-f]{8})$/i.exec(path) ?? [];
    if (!property) continue;
    const properties = folders.get(folder) ?? new Map<string, Buffer>();
    folders.set(folder, properties.set(property.toUpperCase(), Buffer.from(container.FileIndex[index]?.content ?? [])));
  }
  // Takes the first name that has a text. Type 001F is UTF-16; 001E and 0102 are bytes whose
  // encoding has to be found out, with the help of `languages`. Zeros at the end are cut off.
  const textIn = (folder: string, ...names: readonly string[]): string => {
    const properties = folders.get(folder);
    for (const name of names) {
      const unicode = properties?.get(`${name}001F`);
      const old = properties?.get(`${name}001E`) ?? properties?.get(`${name}0102`);
      const text = unicode ? unicode.toString('utf16le') : old && decodeTextBytes(old, languages);
      if (text) return text.replace(/\0+$/, '').trim();
    }
    return '';
  };
  const headers = parseHeaders(textIn('', HEADERS));
  const header = (name: string) => decodeEncodedWords(headers.get(name) ?? '');
  const [sender, address] = [textIn('', SENDER), textIn('', ...SENDER_ADDRESSES)];
  // Inside a company the address is a path in its directory.
  const isAddress = address.includes('@') && address !== sender;
  // For people the headers win over the properties, for the subject it is the other way round.
  // Only attachment folders directly below the root count, so the files of a mail that is itself
  // attached are not listed.
  return {
    from: header('from') || (isAddress ? `${sender} <${address}>`.trim() : sender),
    to: header('to') || textIn('', TO),
    cc: header('cc') || textIn('', CC),
    subject: textIn('', SUBJECT) || header('subject'),
    // What lies in "Sent" has no headers.
    date: headers.get('date') ?? sent,
    messageId: headers.get('message-id') ?? '',
    body: textIn('', BODY) || htmlToText(textIn('', HTML)),
    attachmentNames: [...folders.keys()]
      .filter((folder) => /^__attach[^/]*\/$/i.test(folder))
      .map((folder) => textIn(folder, ...FILE_NAMES))
      .filter(Boolean),
  };
}

/**
 * Walks through the entries of 16 bytes behind the head and stops at the time of sending. A rest
 * shorter than an entry is ignored, and no entry gives `''`.
 */
function sentIn(properties: Buffer): string {
  for (let at = FIXED_START; at + FIXED_SIZE <= properties.length; at += FIXED_SIZE) {
    if (properties.readUInt32LE(at) !== SENT) continue;
    // Divided while still a BigInt, since steps of 100 nanoseconds since 1601 are too large for an
    // exact number. `FIRST_DAY` is negative and moves the count to 1970.
    const sentAt = new Date(Number(properties.readBigUInt64LE(at + 8) / 10_000n) + FIRST_DAY);
    return Number.isNaN(sentAt.getTime()) ? '' : sentAt.toUTCString();
  }
  return '';
}
