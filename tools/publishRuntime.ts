// Puts a runtime into a feed as the vendor does: its archive, the same in a smaller form, and what has changed since the
// version before.

import { createReadStream, createWriteStream, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { lstat, readdir, readlink, rename, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGzip, createZstdCompress } from 'node:zlib';
import { create, extract } from 'tar';
import { sha256OfFile } from '../src/base/digest.ts';
import { writeJsonAtomic } from '../src/base/files/atomicWrite.ts';
import { type Loose, record, text } from '../src/base/loose.ts';

const FEED = 'runtime-feed.json';
/**
 * Just these two are packed and indexed; anything else in the tree is left out.
 */
const TOP = ['runtime-release.json', 'vendor'];
/** Whoever packs waits for it. */
const GZIP_LEVEL = 4;

export interface Publication {
  readonly platform: string;
  readonly version: string;
  readonly appVersion: string;
}

/**
 * Only files carry a digest and a size. Mode and the target of a link come in through Loose.
 */
type IndexEntry = Loose & {
  readonly path: string;
  readonly type: string;
  readonly sha256?: string;
  readonly size?: number;
};

/** `folder` is what the cloud serves. Gives the entry of the feed. */
export async function publishRuntime(
  tree: string,
  folder: string,
  { appVersion, platform, version }: Publication,
): Promise<{ readonly sha256: string; readonly size: number }> {
  mkdirSync(folder, { recursive: true });
  // The first publication into a folder starts with an empty feed.
  const feed = existsSync(join(folder, FEED)) ? record(JSON.parse(readFileSync(join(folder, FEED), 'utf8'))) : {};
  const versions = record(feed.versions);
  const name = `${version}-${platform}`;
  const tar = join(folder, `${name}.tar`);
  // Portable leaves out what belongs to this machine, such as owners, and strict turns warnings
  // into errors, so that an incomplete archive is not published.
  await create({ cwd: tree, file: tar, portable: true, strict: true }, TOP);
  // Both forms are made from the same tar, so they unpack to the same bytes.
  const [archive, smaller, files] = await Promise.all([
    compressed(tar, join(folder, `${name}.tar.gz`), createGzip({ level: GZIP_LEVEL })),
    compressed(tar, join(folder, `${name}.tar.zst`), createZstdCompress()),
    indexOf(tree),
  ]);
  // Folders and links have no size and count as 0.
  const unpackedBytes = files.reduce((sum, { size = 0 }) => sum + size, 0);
  // The smaller form names the digest of the tar.gz that it stands for, and digest and size of the
  // bare tar. These have to be taken before the tar is removed below.
  const transport = {
    ...{ archive: 'tar.zst', ...smaller, canonicalSha256: archive.sha256 },
    ...{ tarSha256: await sha256OfFile(tar), tarSize: (await stat(tar)).size },
  };
  rmSync(tar);
  const before = text(feed.latest);
  // A version published again gets no delta to itself: the archive of that name has just been
  // replaced. Otherwise the base is what the feed called latest, for the same platform; without a
  // digest there, the delta is left out.
  const base = before === version ? {} : record(record(versions[before])[platform]);
  const entry = {
    ...{ archive: 'tar.gz', layout: 'vendor-root-v1', ...archive, unpackedBytes, appVersion, transport },
    ...(text(base.sha256) && {
      delta: await publishDelta({ tree, folder, files, platform, version, before, base, targetSha256: archive.sha256 }),
    }),
  };
  // Written last, when every file that the new entry names is in place. Other versions stay, and
  // so do other platforms of this version.
  writeJsonAtomic(
    join(folder, FEED),
    {
      ...{ schemaVersion: 1, kind: 'quorvane-runtime', latest: version, pins: record(feed.pins) },
      versions: { ...versions, [version]: { ...record(versions[version]), [platform]: entry } },
    },
    0o644,
  );
  return archive;
}

async function compressed(tar: string, file: string, compressor: NodeJS.ReadWriteStream) {
  // Under its final name the file appears only once it is whole; a failure leaves just the one
  // that ends in .new.
  await pipeline(createReadStream(tar), compressor, createWriteStream(`${file}.new`));
  await rename(`${file}.new`, file);
  return describe(file);
}

const describe = async (file: string) => ({
  url: file.slice(file.lastIndexOf('/') + 1),
  sha256: await sha256OfFile(file),
  size: (await stat(file)).size,
});

/** Every entry of the runtime, folders before what lies in them. */
async function indexOf(tree: string, paths: readonly string[] = TOP): Promise<IndexEntry[]> {
  const entries: IndexEntry[] = [];
  for (const path of paths) {
    const place = join(tree, path);
    // Looks at a link itself instead of following it, so that links are recorded as links.
    const found = await lstat(place);
    const mode = found.mode & 0o777;
    if (found.isDirectory()) {
      const below = (await readdir(place)).map((name) => `${path}/${name}`);
      entries.push({ path, type: 'directory', mode }, ...(await indexOf(tree, below)));
    } else if (found.isSymbolicLink()) {
      entries.push({ path, type: 'symlink', mode, target: await readlink(place) });
    } else {
      entries.push({ path, type: 'file', mode, size: found.size, sha256: await sha256OfFile(place) });
    }
  }
  return entries;
}

interface DeltaNeeds {
  readonly tree: string;
  readonly folder: string;
  /**
   * The index of the new tree, handed over so that its files aren't hashed twice.
   */
  readonly files: readonly IndexEntry[];
  readonly platform: string;
  readonly version: string;
  readonly before: string;
  readonly base: Loose;
  readonly targetSha256: string;
}

async function publishDelta({ tree, folder, files, platform, version, before, base, targetSha256 }: DeltaNeeds) {
  const baseTree = mkdtempSync(join(tmpdir(), 'runtime-base-'));
  try {
    // The base is read from its published archive, so the comparison is with what was offered
    // under that version.
    await extract({ file: join(folder, text(base.url)), cwd: baseTree });
    const known = new Map((await indexOf(baseTree)).map((entry) => [entry.path, entry]));
    // A file counts as known only if the same path had the same digest. One that was moved has no
    // match at its new path and is packed again.
    const marked = files.map((entry) =>
      entry.type === 'file' ? { ...entry, fromBase: known.get(entry.path)?.sha256 === entry.sha256 } : entry,
    );
    // Folders and links have no such mark, so they are not packed here; the index still lists them
    // with mode and target.
    const changed = marked.filter((entry) => record(entry).fromBase === false);
    const name = `${before}-to-${version}-${platform}`;
    const archive = join(folder, `${name}.tar.gz`);
    await create(
      { cwd: tree, file: archive, gzip: true, portable: true },
      changed.map(({ path }) => path),
    );
    const source = { baseSha256: text(base.sha256), baseVersion: before };
    const index = join(folder, `${name}.json`);
    const about = { schemaVersion: 1, kind: 'quorvane-runtime-delta', platform, version, targetSha256 };
    writeJsonAtomic(index, { ...about, ...source, files: marked }, 0o644);
    // Changed files of 300 and 200 bytes give 500; if all of them are empty, the sum of 0 is given
    // as 1.
    const unpackedBytes = Math.max(
      1,
      changed.reduce((sum, { size = 0 }) => sum + size, 0),
    );
    return { ...(await describe(archive)), index: await describe(index), ...source, unpackedBytes };
  } finally {
    rmSync(baseTree, { recursive: true, force: true });
  }
}
