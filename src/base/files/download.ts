// Downloads what the vendor publishes for updates: over http or https, never from the second to the first, and never into a
// file that holds anything but a part of what was promised. What was interrupted goes on where it ended.

import { createWriteStream, rmSync, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { systemFetch } from '../systemFetch.ts';
import { t } from '../texts/translate.ts';

const MOST_REDIRECTS = 5;
const PATIENCE_MS = 30_000;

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
      await body?.cancel();
      throw new Error(`HTTP ${status} ${address}`);
    }
    const end = () => {
      clearTimeout(timer);
      unwanted.abort();
    };
    return { statusCode: status, headers: response.headers, body: watched(body, timer), end };
  } catch (error) {
    clearTimeout(timer);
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
  /** Gets the bytes that the file holds so far. */
  readonly onProgress?: ((bytes: number) => void) | undefined;
  readonly onResume?: (offset: number) => void;
}

export async function downloadResumable(
  address: string | URL,
  file: string,
  size: number,
  { headers, onProgress, onResume, ...request }: DownloadOptions = {},
): Promise<void> {
  const held = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  const offset = held < size ? held : 0;
  const range = offset > 0 && { range: `bytes=${offset}-` };
  const response = await getUpdateResponse(address, { ...request, headers: { ...headers, ...range } });
  try {
    const goesOn = offset > 0 && response.statusCode === 206;
    if (goesOn) checkRange(response, { offset, size, file });
    else checkLength(response, size);
    if (goesOn) onResume?.(offset);
    let bytes = goesOn ? offset : 0;
    const counted = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        bytes += chunk.length;
        if (bytes > size) throw new Error(t('下载内容超过清单声明大小'));
        onProgress?.(bytes);
        yield chunk;
      }
    };
    const target = createWriteStream(file, { flags: goesOn ? 'a' : 'w', mode: 0o600, flush: true });
    await pipeline(response.body, counted, target, { signal: request.signal });
    if (bytes === size) return;
    throw new Error(t('下载不完整：实={transferred} 期望={totalHint}', { transferred: bytes, totalHint: size }));
  } finally {
    response.end();
  }
}

interface Rest {
  readonly offset: number;
  readonly size: number;
  readonly file: string;
}

/** What doesn't go on where the file ends belongs to another one. */
function checkRange({ headers }: UpdateResponse, { offset, size, file }: Rest): void {
  const [, start, total] = /^bytes\s+(\d+)-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? [];
  if (Number(start) === offset && Number(total) === size) return;
  rmSync(file, { force: true });
  throw new Error(t('断点续传应答异常（Content-Range 不符），已放弃本次更新'));
}

function checkLength({ headers }: UpdateResponse, size: number): void {
  const length = Number(headers.get('content-length') ?? size);
  if (length === size) return;
  throw new Error(t('下载大小与清单不符：HTTP={total} manifest={totalHint}', { total: length, totalHint: size }));
}
