// What the vendor publishes of the whole application: for each system a short list with the version and its files.

import { createHash } from 'node:crypto';
import { createReadStream, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { getUpdateResponse, textOf } from '../../../base/files/download.ts';
import { HotError } from '../hotError.ts';

/**
 * Passed to textOf as the limit for a manifest: 1,048,576 bytes, the 1MB that the error message
 * names.
 */
const MOST_BYTES = 2 ** 20;

export interface PackageFile {
  readonly url: string;
  /** Base64. */
  readonly sha512: string;
  /**
   * 0 where the list names no size or one that isn't a number.
   */
  readonly size: number;
}

export interface PackageManifest {
  readonly version: string;
  readonly mandatory: boolean;
  readonly files: readonly PackageFile[];
}

export interface PackageFeed {
  readonly base: string;
  readonly channel: string;
}

/** The installation may name another feed; the environment goes before both. */
export function readPackageFeed(resources: string, usual: string, env: NodeJS.ProcessEnv = process.env): PackageFeed {
  const own = linesOf(join(resources, 'app-update.yml'));
  // `||` and not `??`: a blank variable is '' after trim, and must fall through to the next source
  // as an absent one does.
  const base = env.QUORVANE_UPDATE_FEED_BASE?.trim() || valueIn(own, 'url') || usual;
  return { base: base.replace(/\/+$/, ''), channel: valueIn(own, 'channel') || 'stable' };
}

/**
 * A missing or unreadable file counts as an empty one, so valueIn gives '' for each name and the
 * defaults hold.
 */
function linesOf(path: string): readonly string[] {
  try {
    return readFileSync(path, 'utf8').split(/\r?\n/);
  } catch {
    return [];
  }
}

/**
 * The name has to stand at the very start of the line, so the indented entries of a file are never
 * taken for a top-level value. The first such line wins.
 */
const valueIn = (lines: readonly string[], name: string): string =>
  lines
    .find((line) => line.startsWith(`${name}: `))
    ?.slice(name.length + 2)
    .trim() ?? '';

/** Lines that mean nothing here are left out. */
export function parsePackageManifest(content: string): PackageManifest {
  const lines = content.split(/\r?\n/);
  const files: { url: string; sha512: string; size: number }[] = [];
  for (const line of lines) {
    // A line that doesn't match leaves `name` undefined, and none of the branches below takes it.
    const [, name, value = ''] = /^\s+(- url|sha512|size): (.+)$/.exec(line) ?? [];
    // Digest and size belong to the last url seen; before the first url there is nothing to put
    // them in, and they are dropped.
    const file = files.at(-1);
    if (name === '- url') files.push({ url: value.trim(), sha512: '', size: 0 });
    else if (file && name === 'sha512') file.sha512 = value.trim();
    else if (file && name === 'size') file.size = Number(value) || 0;
  }
  return { version: valueIn(lines, 'version'), mandatory: valueIn(lines, 'mandatory') === 'true', files };
}

export async function fetchPackageManifest(address: string, signal?: AbortSignal): Promise<PackageManifest> {
  const { body } = await getUpdateResponse(address, { signal });
  const tooLong = () => new HotError('manifest', '更新清单超过 1MB 安全上限');
  return parsePackageManifest(await textOf(body, MOST_BYTES, tooLong));
}

/** Packages are too large to be read at once. */
export async function sha512Of(file: string): Promise<string> {
  const hash = createHash('sha512');
  // Resolves only when the whole file went through the hash, and rejects if reading fails, so no
  // digest of half a file is given.
  await pipeline(createReadStream(file), hash);
  return hash.digest('base64');
}
