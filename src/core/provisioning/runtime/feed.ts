// What the vendor offers: the feed with the runtimes of each version and system, read over connections that can be trusted.

import { isSha256 } from '../../../base/digest.ts';
import { getUpdateResponse, textOf } from '../../../base/files/download.ts';
import type { Log } from '../../../base/log/log.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';
import { validZstdTransport, type ZstdTransport } from './archive.ts';
import { type DeltaRecord, isCount, MOST_ARCHIVE_BYTES, MOST_UNPACKED_BYTES, validDelta } from './deltaIndex.ts';
import { kindOfStatus, RuntimeFailure } from './failures.ts';

const MAX_FEED_BYTES = 1024 * 1024;
const FEED_MS = 30_000;
const LOCAL_HOSTS: readonly string[] = ['127.0.0.1', '[::1]', 'localhost'];

/** One runtime for one system. */
export interface RuntimeEntry {
  /** Relative to the feed. */
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
  readonly unpackedBytes: number;
  /** The application that it was built for. */
  readonly appVersion: string;
  readonly transport?: ZstdTransport;
  readonly delta?: DeltaRecord;
}

type Fetch = typeof globalThis.fetch;

export interface FeedConnection {
  /** Plain HTTP, but only to this computer. */
  readonly allowLocalHttp: boolean;
  readonly fetch?: Fetch;
}

const refusedFile = (status: number) => t('运行时下载失败（HTTP {p0}）', { p0: status });
const refusedFeed = (status: number) => t('运行时清单下载失败（HTTP {p0}）', { p0: status });

/** Asks like `fetch`, one address at a time, and only where nobody can listen or answer in the vendor's place. */
export const feedFetch =
  ({ allowLocalHttp, fetch = systemFetch }: FeedConnection, refused = refusedFile): Fetch =>
  async (address, init) => {
    const response = await fetch(checkedUrl(String(address), allowLocalHttp), init);
    if (response.status < 400) return response;
    await response.body?.cancel();
    throw new RuntimeFailure(kindOfStatus(response.status), refused(response.status));
  };

export function checkedUrl(address: string, allowLocalHttp: boolean): URL {
  const url = URL.parse(address);
  const isLocal = allowLocalHttp && url?.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname);
  if (!url || url.username || url.password || (url.protocol !== 'https:' && !isLocal)) {
    throw new RuntimeFailure('permanent', t('运行时下载地址必须使用 HTTPS'));
  }
  return url;
}

export async function fetchFeed(
  manifestUrl: string,
  connection: FeedConnection,
  signal: AbortSignal,
): Promise<unknown> {
  const tooLong = new AbortController();
  const late = new RuntimeFailure('network', t('运行时清单读取超时'));
  const timer = setTimeout(() => tooLong.abort(late), FEED_MS);
  try {
    const whole = AbortSignal.any([signal, tooLong.signal]);
    const fetch = feedFetch(connection, refusedFeed);
    const { body } = await getUpdateResponse(manifestUrl, { fetch, signal: whole });
    return jsonIn(await textOf(body, MAX_FEED_BYTES, () => new RuntimeFailure('permanent', t('运行时清单过大'))));
  } finally {
    clearTimeout(timer);
  }
}

export function compareRuntimeVersions(a: string, b: string): -1 | 0 | 1 {
  const [numbersOfA, numbersOfB] = [a, b].map((version) => (version.match(/\d+/g) ?? []).map(Number));
  const [one = [], other = []] = [numbersOfA, numbersOfB];
  for (let at = 0; at < Math.max(one.length, other.length); at++) {
    const difference = (one[at] ?? 0) - (other[at] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

export const isRuntimeVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z\d][\w.-]{0,80}$/i.test(value) && !value.includes('..');

export interface WantedRuntime {
  readonly platform: string;
  readonly appVersion: string;
  /** The one that this build was made with. */
  readonly buildVersion?: string | undefined;
}

export function resolveRuntimeVersion(
  feed: unknown,
  { platform, appVersion, buildVersion }: WantedRuntime,
  log?: Log,
): string | undefined {
  const { pins, versions } = record(feed);
  const offered = record(versions);
  const isAvailable = (version: unknown): version is string =>
    isRuntimeVersion(version) && Object.hasOwn(offered, version) && Object.hasOwn(record(offered[version]), platform);
  const pinned = Object.hasOwn(record(pins), appVersion) ? record(pins)[appVersion] : undefined;
  const meant = [pinned, buildVersion].find(isAvailable);
  if (meant) return meant;
  const highest = Object.keys(offered).filter(isAvailable).sort(compareRuntimeVersions).at(-1);
  if (highest && buildVersion) {
    log?.warn('runtime', '清单里没有本应用自带的运行时版本，改用最高版本', { buildVersion, highest, platform });
  }
  return highest ?? buildVersion;
}

/** Gives the entry as far as it is known to be sound: a delta or transport that isn't counts as absent. */
export function validateEntry(
  feed: unknown,
  platform: string,
  appVersion: string,
  runtimeVersion?: string,
): RuntimeEntry {
  const { schemaVersion, kind, latest, versions } = record(feed);
  const version = runtimeVersion ?? latest;
  if (schemaVersion !== 1 || kind !== 'quorvane-runtime') throw new Error(t('运行时清单格式无效'));
  if (!isRuntimeVersion(version)) {
    throw new Error(runtimeVersion === undefined ? t('运行时清单格式无效') : t('运行时版本无效'));
  }
  const offered = record(versions);
  const entry = record(Object.hasOwn(offered, version) ? record(offered[version])[platform] : undefined);
  const { archive, layout, url, sha256, size, unpackedBytes, transport, delta } = entry;
  const builtFor = text(entry.appVersion);
  const isSound =
    archive === 'tar.gz' &&
    layout === 'vendor-root-v1' &&
    isSha256(sha256) &&
    isCount(size, 1, MOST_ARCHIVE_BYTES) &&
    isCount(unpackedBytes, 1, MOST_UNPACKED_BYTES) &&
    text(url) !== '' &&
    builtFor !== '' &&
    (runtimeVersion !== undefined || builtFor === appVersion);
  if (!isSound) {
    throw new Error(t('缺少适用于当前 App {appVersion} / {platform} 的完整运行时', { appVersion, platform }));
  }
  const whole = { url: text(url), sha256, size, unpackedBytes, appVersion: builtFor };
  return {
    ...whole,
    ...(validZstdTransport(transport, whole) && { transport }),
    ...(validDelta(delta) && { delta }),
  };
}
