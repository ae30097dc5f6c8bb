// Downloads what the program that reads pictures is made of. Nothing is kept but the promised bytes.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { record } from '../../../base/loose.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

export interface OcrAsset {
  /** Of the file, once it is here. */
  readonly name: string;
  readonly url: string;
  /**
   * Compared as text with the digest of the download, so it must be written just as `sha256Hex`
   * writes it.
   */
  readonly sha256: string;
}

/**
 * Limits the wait for the next piece of data, not the whole download: a slow one may take far
 * longer.
 */
const SILENCE_MS = 45_000;
/** It is held in memory. */
const MOST_BYTES = 100 * 1024 * 1024;

interface FetchOptions {
  readonly silenceMs?: number;
  readonly fetch?: typeof fetch;
}

/**
 * Loads one address into memory and returns the bytes only if their digest is right. It tries
 * once; going on to other addresses is up to `downloadOcrAsset`.
 */
export async function fetchAsset(
  url: string,
  { sha256 }: Pick<OcrAsset, 'sha256'>,
  { silenceMs = SILENCE_MS, fetch = systemFetch }: FetchOptions = {},
): Promise<Buffer> {
  const silence = new AbortController();
  const chunks: Uint8Array[] = [];
  // The reason is put together when the time is up: with no chunk so far it was the connection
  // that failed, otherwise the download broke off. `fetch` rejects with this very error, so its
  // text gets to `reasonOf` unchanged.
  const giveUp = () =>
    silence.abort(
      new CodedError('OCR_SERVER_SILENT', chunks.length > 0 ? t('下载中断（长时间没有数据）') : t('连接超时')),
    );
  const timer = setTimeout(giveUp, silenceMs);
  try {
    const response = await fetch(url, { signal: silence.signal });
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`);
    let bytes = 0;
    for await (const chunk of response.body) {
      // The answer's headers don't restart the countdown, so connecting and the first chunk share
      // one period.
      timer.refresh();
      bytes += chunk.length;
      // Checked before the chunk is stored, so the list never holds more than the limit, whatever
      // length the server announced.
      if (bytes > MOST_BYTES) throw new CodedError('OCR_ASSET_TOO_LARGE', t('OCR 下载超过大小限制'));
      chunks.push(chunk);
    }
    const content = Buffer.concat(chunks);
    if (sha256Hex(content) !== sha256) throw new CodedError('OCR_ASSET_DAMAGED', t('文件校验不一致'));
    return content;
  } finally {
    clearTimeout(timer);
    // Whatever is left of the answer isn't wanted.
    silence.abort();
  }
}

export interface AssetDownloadOptions extends FetchOptions {
  readonly folder: string;
  /** For people. */
  readonly report: (line: string) => void;
  /** Other addresses of the same file, the best first. */
  readonly variantsOf?: (url: string) => readonly string[];
}

/** Gives the file's path. */
export async function downloadOcrAsset(asset: OcrAsset, options: AssetDownloadOptions): Promise<string> {
  const { folder, report, variantsOf, ...fetching } = options;
  const { name, url, sha256 } = asset;
  const path = join(folder, name);
  // A file that is missing or can't be read counts as not held and is downloaded. One with the
  // right digest is returned without a request or a report.
  const held = await readFile(path).catch(() => undefined);
  if (held && sha256Hex(held) === sha256) return path;

  report(t('下载 {p0}', { p0: name }));
  const variants = [...new Set(variantsOf?.(url))];
  const [only = url, ...others] = variants;
  // Two or more different addresses are tried once each. A single one, or `url` itself when there
  // are no variants, is tried twice, so a brief failure doesn't end it.
  const candidates = others.length > 0 ? variants : [only, only];
  const reasons: string[] = [];
  for (const [tried, candidate] of candidates.entries()) {
    if (tried > 0) {
      report(t('下载 {p0}（换地址重试 {p1}/{p2}）', { p0: name, p1: tried + 1, p2: candidates.length }));
    }
    try {
      // The bytes are checked before anything is written, so a failed attempt leaves the file at
      // `path` as it was. A failure to write also lands below and leads to the next address.
      await writeFileAtomic(path, await fetchAsset(candidate, asset, fetching));
      return path;
    } catch (error) {
      // An address that can't be parsed has no host and is shown whole.
      reasons.push(`${URL.parse(candidate)?.host ?? candidate}：${reasonOf(error)}`);
    }
  }
  const values = { p0: name, p1: candidates.length, p2: reasons.join('；') };
  const message = t('{p0} 下载失败，已试 {p1} 个地址都没成功，请检查网络后重试（{p2}）', values);
  throw new CodedError('OCR_DOWNLOAD_FAILED', message);
}

/**
 * Our own errors already have a text for people. `terminated` and `fetch failed` are what Node's
 * fetch says when a body breaks off or no connection comes about; other messages, such as `HTTP
 * 404`, pass through.
 */
function reasonOf(error: unknown): string {
  const message = messageOf(error);
  if (error instanceof CodedError) return message;
  if (/^(?:Abort|Timeout)Error$/.test(String(record(error).name))) return t('连接超时');
  if (message === 'terminated') return t('网络连接中断');
  return message === 'fetch failed' ? t('网络连接失败') : message;
}
