// For tests: publishes a version of the code as the vendor does, signed and with an archive for each group, into the folder
// that a feed serves.

import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { create } from 'tar';
import { canonicalJson } from '../../../base/canonicalJson.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { contentHash, GROUPS, type Group, LAYOUT_VERSION, SCHEMA_VERSION } from '../../boot/hotVersions.ts';

export const ABI = 'ab'.repeat(32);
export const PRESET = 'standard';
export const keys = generateKeyPairSync('ed25519');

export interface Publication {
  readonly version: string;
  /** The folder with a group's files, and their paths in it. */
  readonly groups: Readonly<Partial<Record<Group, { readonly folder: string; readonly files: readonly string[] }>>>;
  readonly privateKey?: KeyObject;
  /** Fields of the manifest that are to be different. */
  readonly changes?: Readonly<Record<string, unknown>>;
}

export async function publishVersion(feed: string, publication: Publication): Promise<void> {
  const { changes, groups, privateKey = keys.privateKey, version } = publication;
  mkdirSync(feed, { recursive: true });
  const described = await Promise.all(
    GROUPS.map(async (name) => {
      const { folder = feed, files = [] } = groups[name] ?? {};
      const contents = files.map((path) => [path, readFileSync(join(folder, path))] as const);
      const hashes = Object.fromEntries(
        contents.map(([path, bytes]) => [path, { sha256: sha256Hex(bytes), size: bytes.length }]),
      );
      const archive =
        files.length > 0
          ? await buffer(create({ cwd: folder, gzip: true, portable: true }, [...files]))
          : Buffer.alloc(0);
      const url = `${name}-${version}.tar.gz`;
      writeFileSync(join(feed, url), archive);
      const described = { url, size: archive.length, sha256: sha256Hex(archive) };
      return [name, { contentHash: contentHash(hashes), archive: described, files: hashes }] as const;
    }),
  );
  const manifest = {
    ...{ schemaVersion: SCHEMA_VERSION, layout: LAYOUT_VERSION, version, shellAbi: ABI, preset: PRESET },
    groups: Object.fromEntries(described),
    ...changes,
  };
  const sig = sign(null, Buffer.from(canonicalJson(manifest)), privateKey).toString('base64url');
  writeFileSync(join(feed, 'hot-manifest.json'), JSON.stringify({ ...manifest, sig }));
}

/** Files with these contents, as a group to publish. */
export function groupOf(folder: string, contents: Readonly<Record<string, string>>) {
  for (const [path, content] of Object.entries(contents)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return { folder, files: Object.keys(contents) };
}
