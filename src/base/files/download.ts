// Downloads what others publish, such as updates, programs and models: over http or https, never from the second to the
// first. What was interrupted goes on where it ended, also when the process was killed; two that download into one file
// write the same bytes to the same places.

import { once } from 'node:events';
import { createWriteStream, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { record } from '../loose.ts';
import { systemFetch } from '../systemFetch.ts';
import { t } from '../texts/translate.ts';
import { assertRoomFor } from './freeSpace.ts';
import { metered } from './metered.ts';

const MOST_REDIRECTS = 5;
const PATIENCE_MS = 30_000;
const NOT_SATISFIABLE = 416;

export interface UpdateResponse {
  readonly statusCode: number;
  readonly headers: Headers;
  /** Whoever stops reading ends the request. */
  readonly body: AsyncIterable<Uint8Array>;
  /** For whoever doesn't begin to read. */
  readonly end: () => void;
}

export interface UpdateRequest {
  readonly redirects?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** So long nothing may come. */
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal | undefined;
  readonly fetch?: typeof fetch;
}

export async function getUpdateResponse(address: string | URL, request: UpdateRequest = {}): Promise<UpdateResponse> {
  const { redirects = MOST_REDIRECTS, headers, timeoutMs = PATIENCE_MS, fetch = systemFetch } = request;
  const silence = new AbortController();
  const tooLong = () => silence.abort(Object.assign(new Error(t('更新请求超时')), { code: 'ETIMEDOUT' }));
  const timer = setTimeout(tooLong, timeoutMs);
  const unwanted = new AbortController();
  const end = () => {
    clearTimeout(timer);
    unwanted.abort();
  };
  const signal = AbortSignal.any([silence.signal, unwanted.signal, ...(request.signal ? [request.signal] : [])]);
  const ask = async (url: URL, left: number): Promise<Response> => {
    const response = await fetch(url, {
      redirect: 'manual',
      credentials: 'omit',
      cache: 'no-store',
      // Lengths are those of the file.
      headers: { ...headers, 'accept-encoding': 'identity' },
      signal,
    });
    timer.refresh();
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || !location) return response;
    await response.body?.cancel();
    if (left === 0) throw new Error(t('更新请求重定向次数超限'));
    const next = allowed(new URL(location, url));
    if (url.protocol === 'https:' && next.protocol === 'http:') throw new Error(t('拒绝 https→http 明文降级重定向'));
    return ask(next, left - 1);
  };

  try {
    const response = await ask(allowed(URL.parse(address)), redirects);
    const { body, status } = response;
    if ((status !== 200 && status !== 206) || !body) {
      throw Object.assign(new Error(`HTTP ${status} ${address}`), { status });
    }
    return { statusCode: status, headers: response.headers, body: watched(body, timer), end };
  } catch (error) {
    end();
    throw error;
  }
}

function allowed(url: URL | null): URL {
  const isAllowed = (url?.protocol === 'https:' || url?.protocol === 'http:') && !url.username && !url.password;
  if (!url || !isAllowed) throw new Error(t('更新地址协议或凭据非法'));
  return url;
}

/** The whole of a short answer. */
export async function textOf(body: AsyncIterable<Uint8Array>, most: number, tooLong: () => Error): Promise<string> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body) {
    bytes += chunk.length;
    if (bytes > most) throw tooLong();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

async function* watched(body: AsyncIterable<Uint8Array>, timer: NodeJS.Timeout): AsyncGenerator<Uint8Array> {
  try {
    for await (const chunk of body) {
      timer.refresh();
      yield chunk;
      timer.refresh();
    }
  } finally {
    clearTimeout(timer);
  }
}

export interface DownloadOptions extends Pick<UpdateRequest, 'headers' | 'signal' | 'fetch' | 'timeoutMs'> {
  /** Gets the bytes that the file holds so far, and those that it will hold, unless nobody says. */
  readonly onProgress?: ((bytes: number, size: number | undefined) => void) | undefined;
  readonly onResume?: (offset: number) => void;
}

export interface Promised {
  /** Without it, the server's word counts. */
  readonly size?: number;
  /** Whether the file holds what was promised, to the last byte. */
  readonly isWhole: () => Promise<boolean>;
}

/**
 * Whatever is there of the file is used, and what turns out to be something else goes. False when the server doesn't send
 * what was promised.
 */
export async function downloadWhole(
  address: string | URL,
  file: string,
  promised: Promised,
  options: DownloadOptions = {},
): Promise<boolean> {
  const { size, isWhole } = promised;
  const held = sizeOf(file);
  if (held > 0 && held >= (size ?? 0)) {
    if (await isWhole()) return true;
    if (size !== undefined) {
      rmSync(file, { force: true });
      return downloadWhole(address, file, promised, options);
    }
  }
  await downloadResumable(address, file, size, options);
  if (await isWhole()) return true;
  rmSync(file, { force: true });
  // Perhaps only what was there before was of another file.
  return held > 0 && downloadWhole(address, file, promised, options);
}

/** Without a size, the server's word counts. */
export async function downloadResumable(
  address: string | URL,
  file: string,
  size: number | undefined,
  { headers, onProgress, onResume, ...request }: DownloadOptions = {},
): Promise<void> {
  const held = sizeOf(file);
  const offset = size === undefined || held < size ? held : 0;
  const range = offset > 0 && { range: `bytes=${offset}-` };
  const asked = { ...request, headers: { ...headers, ...range } };
  const response = await getUpdateResponse(address, asked).catch((error) => {
    if (size !== undefined || record(error).status !== NOT_SATISFIABLE) throw error;
  });
  if (!response) return; // nothing is left to come
  try {
    const goesOn = offset > 0 && response.statusCode === 206;
    const start = goesOn ? offset : 0;
    const total = goesOn ? sizeInRange(response, { offset, size, file }) : lengthOf(response, size);
    // What is written over needs no more room.
    await assertRoomFor(Math.max(0, (total ?? 0) - held), dirname(file));
    if (goesOn) onResume?.(start);
    let bytes = start;
    const counted = metered((added) => {
      bytes = start + added;
      if (total !== undefined && bytes > total) throw new Error(t('下载内容超过清单声明大小'));
      onProgress?.(bytes, total);
    });
    // Never emptied first: what is there may be what another one is writing.
    writeFileSync(file, '', { flag: 'a', mode: 0o600 });
    const target = createWriteStream(file, { flags: 'r+', start, flush: true });
    try {
      await pipeline(response.body, counted, target);
    } finally {
      // Something may still be on its way to the disk.
      if (!target.closed) await once(target, 'close');
    }
    if (total !== undefined && bytes !== total) {
      throw new Error(t('下载不完整：实={transferred} 期望={totalHint}', { transferred: bytes, totalHint: total }));
    }
    if (sizeOf(file) > bytes) truncateSync(file, bytes);
  } finally {
    response.end();
  }
}

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

interface Rest {
  readonly offset: number;
  readonly size: number | undefined;
  readonly file: string;
}

/** What doesn't go on where the file ends belongs to another one. */
function sizeInRange({ headers }: UpdateResponse, { offset, size, file }: Rest): number {
  const [, start, length] = /^bytes\s+(\d+)-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? [];
  const total = Number(length);
  if (Number(start) === offset && (size === undefined || total === size)) return total;
  rmSync(file, { force: true });
  throw new Error(t('断点续传应答异常（Content-Range 不符），已放弃本次更新'));
}

function lengthOf({ headers }: UpdateResponse, size: number | undefined): number | undefined {
  const said = headers.get('content-length');
  const length = said === null ? size : Number(said);
  if (size === undefined || length === size) return length;
  throw new Error(t('下载大小与清单不符：HTTP={total} manifest={totalHint}', { total: length, totalHint: size }));
}
