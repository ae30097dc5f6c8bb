// Pictures that belong to the company: logos, seals, whatever people need in their papers.

import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { basename, extname, join, relative } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { FailedImport } from '../../../bridge/requests/knowledge.ts';
import { ASSETS_DIR, type KnowledgeFolder } from '../folder.ts';
import { copyInto, extOf, isImage, sha1File, writeInto } from './files.ts';
import { type AssetRecord, newId } from './library.ts';
import { withoutLinksOf } from './links.ts';

/**
 * Tag that `updateAsset` adds to a picture made the default logo. It stays among the tags when
 * another picture takes over, since only the flag is moved.
 */
export const LOGO = 'logo';
/**
 * A picture with this tag can't hold the default logo flag, whatever the patch asks for.
 */
const SEAL = 'seal';
const LONGEST_NAME = 120;

interface AssetMeta {
  readonly tags?: readonly string[];
  readonly sourceDocId?: string;
}

/**
 * A record whose hash isn't computed yet matches nothing here, so its content can come in a second
 * time until `fillMissingHashes` has run.
 */
const withHash = (folder: KnowledgeFolder, hash: string) => folder.assets().find((asset) => asset.hash === hash);
const titleOf = (file: string) => basename(file, extname(file));

/**
 * Takes the paths one after the other, so that a second path with the same content already meets
 * the record of the first. A file that fails is noted with its reason and the rest go on.
 */
export async function importAssets(
  folder: KnowledgeFolder,
  paths: readonly string[],
): Promise<{ readonly imported: readonly AssetRecord[]; readonly failed: readonly FailedImport[] }> {
  const imported: AssetRecord[] = [];
  const failed: FailedImport[] = [];
  for (const path of paths) {
    try {
      if (!isImage(path)) throw new CodedError('NO_IMAGE', t('不是图片文件'));
      const hash = await sha1File(path);
      // Known content is left out before anything is copied. It shows up in neither list.
      if (withHash(folder, hash)) continue;
      const copy = await copyInto(join(folder.root, ASSETS_DIR), basename(path), path);
      imported.push(await register(folder, copy, hash, {}));
    } catch (error) {
      failed.push({ path, reason: userFacingError(error, t('导入失败')) });
    }
  }
  return { imported, failed };
}

/** A picture out of a document. Nothing when it is there already. */
export async function addAssetBuffer(
  folder: KnowledgeFolder,
  name: string,
  content: Uint8Array,
  meta: AssetMeta,
): Promise<AssetRecord | undefined> {
  // The same digest in the same hex form as `sha1File` gives, so pictures from documents and from
  // disk are compared with each other.
  const hash = createHash('sha1').update(content).digest('hex');
  if (withHash(folder, hash)) return undefined;
  return register(folder, await writeInto(join(folder.root, ASSETS_DIR), name, content), hash, meta);
}

/**
 * Makes the record for a file that already lies in the folder. The caller hands over the hash, so
 * the file isn't read again, only its size is asked for.
 */
async function register(
  folder: KnowledgeFolder,
  path: string,
  hash: string,
  { tags = [], sourceDocId }: AssetMeta,
): Promise<AssetRecord> {
  const { size } = await stat(path);
  const file = relative(folder.root, path);
  // A look at the folder may have found it before us.
  const found = folder.assets().find((asset) => asset.file === file);
  // A record found for the same file is replaced but passes on its id, so links that name this id
  // still lead to the picture.
  const asset: AssetRecord = {
    ...{ id: found?.id ?? newId('a'), name: titleOf(path), file, ext: extOf(path), size, hash, tags },
    ...{ isDefaultLogo: false, addedAt: Date.now() },
    ...(sourceDocId && { sourceDocId }),
  };
  folder.changeLib((lib) => ({ ...lib, assets: [...lib.assets.filter((one) => one !== found), asset] }));
  return asset;
}

/**
 * Fields missing from the patch keep their value, while given tags replace the old ones as a
 * whole.
 */
export function updateAsset(
  folder: KnowledgeFolder,
  id: string,
  patch: {
    readonly name?: string | undefined;
    readonly tags?: readonly string[] | undefined;
    readonly isDefaultLogo?: boolean | undefined;
  },
): AssetRecord {
  const before = folder.asset(id);
  if (!before) throw new CodedError('NO_ASSET', t('素材不存在'));
  const tags = new Set(patch.tags ?? before.tags);
  if (patch.isDefaultLogo) tags.add(LOGO);
  // A blank name counts as none and leaves the old one. The seal is looked for in the final tags,
  // so tagging the present default logo as a seal takes the flag from it.
  const changed: AssetRecord = {
    ...before,
    name: headOf(patch.name?.trim() || before.name, LONGEST_NAME),
    tags: [...tags],
    // Whoever signs with it doesn't want it on every letter.
    isDefaultLogo: (patch.isDefaultLogo ?? before.isDefaultLogo) && !tags.has(SEAL),
  };
  // Making one picture the default takes the flag from the one that had it. A patch with just a
  // name or tags leaves the other pictures as they are.
  const others = (asset: AssetRecord) =>
    patch.isDefaultLogo !== undefined && asset.isDefaultLogo ? { ...asset, isDefaultLogo: false } : asset;
  folder.changeLib((lib) => ({
    ...lib,
    assets: lib.assets.map((asset) => (asset.id === id ? changed : others(asset))),
  }));
  return changed;
}

/**
 * The file goes before the record: if deleting fails, the picture stays listed and can be removed
 * again. A file that is gone already is no failure.
 */
export async function removeAsset(folder: KnowledgeFolder, id: string): Promise<void> {
  const asset = folder.asset(id);
  if (!asset) return;
  const path = folder.absPath(asset.file);
  if (path) await rm(path, { force: true });
  folder.changeLib((lib) => ({
    ...lib,
    assets: lib.assets.filter((one) => one.id !== id),
    links: withoutLinksOf(id, lib.links),
  }));
}
