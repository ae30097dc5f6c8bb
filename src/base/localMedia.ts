// Addresses under which pages show pictures, sounds, films and fonts of this computer. No other kind of file is given out:
// that is what makes it safe that every page of ours may read them.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import { Readable } from 'node:stream';
import { MEDIA_SCHEME } from '../host/origins.ts';

const PREFIX = `${MEDIA_SCHEME}//local/`;

const typeOf: Readonly<Record<string, string>> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.flac': 'audio/flac',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

const MAY_BE_READ = {
  'access-control-allow-origin': '*',
  'access-control-expose-headers': 'Content-Length, Content-Range, Accept-Ranges',
};

/** Of a file by its whole path. */
export const localMediaAddress = (path: string): string => PREFIX + encodeURIComponent(path);

export const isLocalMedia = (address: string): boolean => address.startsWith(PREFIX);

/** Streams the file, or the part of it that the Range header asks for. */
export async function createLocalMediaResponse(address: string, range = ''): Promise<Response> {
  const path = pathIn(address);
  if (!path) return new Response('bad path', { status: 400 });
  const type = typeOf[extname(path).toLowerCase()];
  if (!type) return new Response('file type not allowed', { status: 403 });
  const file = await stat(path).catch(() => undefined);
  if (!file) return new Response('not found', { status: 404 });
  if (!file.isFile() || file.size === 0) return new Response('not a media file', { status: 404 });
  const part = parseByteRange(range, file.size);
  if (part === 'unsatisfiable') {
    return new Response(null, { status: 416, headers: { ...MAY_BE_READ, 'content-range': `bytes */${file.size}` } });
  }
  const { start, end } = part ?? { start: 0, end: file.size - 1 };
  const headers = {
    ...MAY_BE_READ,
    'content-type': type,
    'accept-ranges': 'bytes',
    'content-length': String(end - start + 1),
    ...(part && { 'content-range': `bytes ${start}-${end}/${file.size}` }),
  };
  const body = Readable.toWeb(createReadStream(path, { start, end })) as ReadableStream;
  return new Response(body, { status: part ? 206 : 200, headers });
}

/** Both ends count. Nothing means the whole file. */
export function parseByteRange(
  header: string,
  size: number,
): { readonly start: number; readonly end: number } | 'unsatisfiable' | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (first === '' && last === '') return undefined;
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first);
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1);
  return start >= size || start > end ? 'unsatisfiable' : { start, end };
}

function pathIn(address: string): string | undefined {
  if (!isLocalMedia(address)) return undefined;
  try {
    const path = decodeURIComponent(address.slice(PREFIX.length).split(/[?#]/, 1).join(''));
    return isAbsolute(path) && !path.includes('\0') ? path : undefined;
  } catch {
    return undefined;
  }
}
