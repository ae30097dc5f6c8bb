// A file that whoever runs the cloud laid among its files. A download that was interrupted goes on where it ended.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { parseByteRange } from '../../../src/base/localMedia.ts';
import { streamed } from '../../http.ts';

/** Nothing when there is none; else the part of it that the Range header asks for. */
export async function storedFile(path: string, range = ''): Promise<Response | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) return undefined;
  const { size } = found;
  const part = parseByteRange(range, size);
  if (part === 'unsatisfiable') {
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  }
  return streamed(createReadStream(path, part), {
    status: part ? 206 : 200,
    headers: {
      'content-type': 'application/octet-stream',
      'content-length': String(part ? part.end - part.start + 1 : size),
      'accept-ranges': 'bytes',
      ...(part && { 'content-range': `bytes ${part.start}-${part.end}/${size}` }),
    },
  });
}
