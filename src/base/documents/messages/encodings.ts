// How mails write what isn't plain ASCII: in quoted-printable, in Base64, and in words of a header that name their charset.
// In a mail that was read as bytes, each character stands for one of them. Nothing here fails.

export function decodeBytes(bytes: Uint8Array, charset = 'utf-8'): string {
  const label = charset.replace(/["']/g, '').trim().toLowerCase();
  try {
    return new TextDecoder(label === 'utf8' || label === 'ascii' || label === 'us-ascii' ? 'utf-8' : label).decode(
      bytes,
    );
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

const bytesOf = (text: string, isBytes: boolean): Buffer => Buffer.from(text, isBytes ? 'latin1' : 'utf8');

export const decodeQuotedPrintable = (text: string, charset = 'utf-8', isBytes = false): string =>
  decodeBytes(quotedPrintableBytes(text, isBytes), charset);

function quotedPrintableBytes(text: string, isBytes: boolean): Buffer {
  const [first = '', ...others] = text.replace(/=\r?\n/g, '').split('=');
  const pieces = others.flatMap((piece) =>
    /^[\da-f]{2}/i.test(piece)
      ? [Buffer.from(piece.slice(0, 2), 'hex'), bytesOf(piece.slice(2), isBytes)]
      : [bytesOf(`=${piece}`, isBytes)],
  );
  return Buffer.concat([bytesOf(first, isBytes), ...pieces]);
}

/** By the part's transfer encoding. */
export function decodeBody(body: string, encoding: string, charset: string, isBytes: boolean): string {
  switch (encoding.trim().toLowerCase()) {
    case 'quoted-printable':
      return decodeQuotedPrintable(body, charset, isBytes);
    case 'base64':
      return decodeBytes(Buffer.from(body, 'base64'), charset);
    default:
      return isBytes ? decodeBytes(bytesOf(body, true), charset) : body;
  }
}

/** Headers may hold only ASCII, but many programs write them as they please. */
export function decodeRawHeader(value: string, isBytes: boolean): string {
  if (!isBytes || !/[\x80-\xff]/.test(value)) return value;
  const bytes = bytesOf(value, true);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}

const ENCODED_WORD = /=\?([^?*]+)[^?]*\?([bq])\?([^?]*)\?=/gi;

/** Words that follow each other are one text: some programs cut them inside a character. */
export function decodeEncodedWords(header: string): string {
  let text = '';
  let end = 0;
  let run: { readonly charset: string; readonly bytes: Buffer[] } | undefined;
  const endRun = () => {
    if (run) text += decodeBytes(Buffer.concat(run.bytes), run.charset);
  };
  for (const match of header.matchAll(ENCODED_WORD)) {
    const [whole, name = '', kind = '', content = ''] = match;
    const charset = name.toLowerCase();
    const between = header.slice(end, match.index);
    const follows = run !== undefined && between.trim() === '';
    const bytes =
      kind.toLowerCase() === 'b'
        ? Buffer.from(content, 'base64')
        : quotedPrintableBytes(content.replaceAll('_', ' '), false);
    if (follows && run?.charset === charset) run.bytes.push(bytes);
    else {
      endRun();
      if (!follows) text += between;
      run = { charset, bytes: [bytes] };
    }
    end = match.index + whole.length;
  }
  endRun();
  return text + header.slice(end);
}
