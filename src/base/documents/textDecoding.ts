// Turns bytes of unknown encoding into text: files of users (UTF-8, UTF-16 or the GB18030 of Chinese Windows systems)
// and the output of child processes, which arrives in pieces that may end inside a character. Never fails.

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030';

export interface DecodedText {
  readonly text: string;
  readonly encoding: TextEncoding;
}

const byteOrderMarks: readonly { readonly encoding: TextEncoding; readonly mark: readonly number[] }[] = [
  { encoding: 'utf-8', mark: [0xef, 0xbb, 0xbf] },
  { encoding: 'utf-16le', mark: [0xff, 0xfe] },
  { encoding: 'utf-16be', mark: [0xfe, 0xff] },
];
const REPLACEMENT = '\ufffd';
/** So many whole characters beyond ASCII for each damaged one say that a text is UTF-8: GB18030 read as such has few. */
const WHOLE_FOR_EACH_DAMAGED = 4;
const LINE_FEED = 0x0a;

const decode = (bytes: Uint8Array, encoding: TextEncoding) =>
  new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes);

/** `truncated`: the bytes are the beginning of a longer file, so a character cut off at their end is left out. */
export function decodeTextBytes(bytes: Uint8Array, { truncated = false } = {}): DecodedText {
  const whole = (part: Uint8Array, encoding: TextEncoding) =>
    truncated ? part.subarray(0, completePrefixLength[encoding](part)) : part;
  for (const { encoding, mark } of byteOrderMarks) {
    if (!mark.every((byte, index) => bytes[index] === byte)) continue;
    return { text: decode(whole(bytes.subarray(mark.length), encoding), encoding), encoding };
  }
  try {
    const strict = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
    return { text: strict.decode(whole(bytes, 'utf-8')), encoding: 'utf-8' };
  } catch {
    const text = decode(whole(bytes, 'utf-8'), 'utf-8');
    if (isDamagedUtf8(text)) return { text, encoding: 'utf-8' };
    return { text: decode(whole(bytes, 'gb18030'), 'gb18030'), encoding: 'gb18030' };
  }
}

/** Whether a text with replacement characters was UTF-8 all the same, apart from a few bytes. */
function isDamagedUtf8(text: string): boolean {
  let whole = 0;
  let damaged = 0;
  for (const character of text) {
    if (character === REPLACEMENT) damaged += 1;
    else if (character > '\x7f') whole += 1;
  }
  return whole >= damaged * WHOLE_FOR_EACH_DAMAGED;
}

/** How many bytes can be decoded without cutting the last character. */
export function completeUtf8PrefixLength(bytes: Uint8Array): number {
  const length = bytes.length;
  for (let back = 0; back < 4 && back < length; back++) {
    const byte = bytes[length - 1 - back] ?? 0;
    const isContinuation = (byte & 0xc0) === 0x80;
    if (isContinuation) continue;
    if (byte < 0x80) return length - back;
    const needed = byte >= 0xf8 ? 1 : byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
    return back + 1 >= needed ? length : length - back - 1;
  }
  return length;
}

export function completeGbkPrefixLength(bytes: Uint8Array): number {
  let position = 0;
  while (position < bytes.length) {
    const next = bytes[position + 1] ?? 0;
    const size = (bytes[position] ?? 0) < 0x80 ? 1 : next >= 0x30 && next <= 0x39 ? 4 : 2;
    if (position + size > bytes.length) break;
    position += size;
  }
  return position;
}

function completeUtf16PrefixLength(bytes: Uint8Array, highByteOffset: 0 | 1): number {
  const length = bytes.length - (bytes.length % 2);
  const endsInHighSurrogate = length > 0 && ((bytes[length - 2 + highByteOffset] ?? 0) & 0xfc) === 0xd8;
  return endsInHighSurrogate ? length - 2 : length;
}

const completePrefixLength: Readonly<Record<TextEncoding, (bytes: Uint8Array) => number>> = {
  'utf-8': completeUtf8PrefixLength,
  gb18030: completeGbkPrefixLength,
  'utf-16le': (bytes) => completeUtf16PrefixLength(bytes, 1),
  'utf-16be': (bytes) => completeUtf16PrefixLength(bytes, 0),
};

/**
 * One decoder for each output stream, called with its pieces in order. With `gbkFallback`, lines on Windows that aren't
 * UTF-8 are read as GB18030.
 */
export function createChunkDecoder(
  gbkFallback = false,
  platform: NodeJS.Platform = process.platform,
): (chunk: Uint8Array) => string {
  let pending: Uint8Array = new Uint8Array();
  /** The line under way has been found not to be UTF-8. */
  let lineIsGbk = false;

  /** Keeps an incomplete last character for the next piece. */
  const decodeStart = (bytes: Uint8Array, encoding: 'utf-8' | 'gb18030') => {
    const length = completePrefixLength[encoding](bytes);
    pending = bytes.slice(length);
    return decode(bytes.subarray(0, length), encoding);
  };

  const decodeLine = (line: Uint8Array) => {
    const text = decode(line, 'utf-8');
    const isGbk = lineIsGbk || text.includes(REPLACEMENT);
    lineIsGbk = false;
    return isGbk ? decode(line, 'gb18030') : text;
  };

  const decodeTail = (tail: Uint8Array) => {
    const text = lineIsGbk ? REPLACEMENT : decodeStart(tail, 'utf-8');
    if (!text.includes(REPLACEMENT)) return text;
    lineIsGbk = true;
    return decodeStart(tail, 'gb18030');
  };

  return (chunk) => {
    const bytes = pending.length > 0 ? Buffer.concat([pending, chunk]) : chunk;
    if (!gbkFallback || platform !== 'win32') return decodeStart(bytes, 'utf-8');
    let text = '';
    let start = 0;
    for (let end = bytes.indexOf(LINE_FEED); end >= 0; end = bytes.indexOf(LINE_FEED, start)) {
      text += decodeLine(bytes.subarray(start, end + 1));
      start = end + 1;
    }
    return text + decodeTail(bytes.subarray(start));
  };
}
