// The documents of the knowledge folder: copies of what people import, and whatever they put there by hand.

import { rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { t } from '../../../base/texts/translate.ts';
import type { FailedImport } from '../../../bridge/requests/knowledge.ts';
import { DOCS_DIR, type KnowledgeFolder } from '../folder.ts';
import { unbuild } from '../graphs/builds.ts';
import { importAssets } from './assets.ts';
import { copyInto, extOf, isImage, renameWithin, sha1File } from './files.ts';
import { type AssetRecord, type DocumentRecord, newId } from './library.ts';
import { withoutLinksOf } from './links.ts';

/**
 * Says what became of the given paths. Pictures whose content is known already appear in none of
 * the lists.
 */
export interface ImportedDocuments {
  readonly imported: readonly DocumentRecord[];
  /** Names of files whose content is there already. */
  readonly duplicates: readonly string[];
  /** Pictures among them. */
  readonly asAssets: readonly AssetRecord[];
  readonly failed: readonly FailedImport[];
}

/**
 * Sends pictures to `importAssets` and copies the rest in one by one. The order matters: each
 * document is registered before the next is compared, so two equal files in one call give one
 * document and one duplicate.
 */
export async function importDocs(folder: KnowledgeFolder, paths: readonly string[]): Promise<ImportedDocuments> {
  const imported: DocumentRecord[] = [];
  const duplicates: string[] = [];
  const failed: FailedImport[] = [];
  // A library that can't be read stops the import here. Thrown inside the loop, the same error
  // would be caught and listed as a failure of single files.
  folder.lib();
  const images = paths.filter(isImage);
  // A path given twice is tried once and isn't reported as a duplicate of itself.
  for (const path of new Set(paths.filter((one) => !isImage(one)))) {
    try {
      const document = await importDoc(folder, path);
      if (document) imported.push(document);
      else duplicates.push(basename(path));
    } catch (error) {
      failed.push({ path, reason: userFacingError(error, t('导入失败')) });
    }
  }
  const assets = await importAssets(folder, images);
  return { imported, duplicates, asAssets: assets.imported, failed: [...failed, ...assets.failed] };
}

/** Nothing when its content is there already. */
async function importDoc(folder: KnowledgeFolder, source: string): Promise<DocumentRecord | undefined> {
  const name = basename(source);
  // A path that is missing, can't be looked at or is a folder ends in the same message.
  const file = await stat(source).catch(() => undefined);
  if (!file?.isFile()) throw new CodedError('NO_FILE', t('文件不存在'));
  if (file.size === 0)
    throw new CodedError('EMPTY_FILE', t('文件「{name}」是空的（0 字节），没有可读取的内容。', { name }));
  const hash = await sha1File(source);
  // Asked before copying, so a duplicate leaves no second file behind.
  if (await isKnown(folder, hash, file.size)) return undefined;
  const copy = await copyInto(join(folder.root, DOCS_DIR), name, source);
  // Without a record the copy would be a stray file, and another try would land beside it as "name
  // (2)". So it is taken away again, and a failure in doing that doesn't hide the first error.
  try {
    return await register(folder, copy, hash);
  } catch (error) {
    await rm(copy, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Size and time are those of the copy, not of the source. The name is the copy's too: a second
 * "report.txt" is listed as "report (2).txt".
 */
async function register(folder: KnowledgeFolder, copy: string, hash: string): Promise<DocumentRecord> {
  const { size, mtimeMs } = await stat(copy);
  const place = relative(folder.root, copy);
  // A look at the folder may have found the copy before us.
  const found = folder.docs().find((doc) => doc.file === place);
  const document: DocumentRecord = {
    ...{ id: found?.id ?? newId('d'), name: basename(copy), file: place, ext: extOf(copy) },
    ...{ size, mtimeMs, hash, addedAt: Date.now() },
  };
  folder.changeLib((lib) => ({ ...lib, docs: [...lib.docs.filter((doc) => doc !== found), document] }));
  return document;
}

/** Only files of the same size can be the same. */
async function isKnown(folder: KnowledgeFolder, hash: string, size: number): Promise<boolean> {
  // A record without a hash could be the same as well, so it stays a candidate next to those with
  // an equal hash.
  for (const doc of folder.docs().filter((one) => one.size === size && [hash, ''].includes(one.hash))) {
    const path = folder.absPath(doc.file);
    // The file is hashed again even if its record has the same hash. If it was deleted or changed
    // by hand since, the content is no longer there and may be imported anew. An unreadable file
    // counts as different.
    if (path && (await sha1File(path).catch(() => '')) === hash) return true;
  }
  return false;
}

/**
 * Puts a new record in place of the old one instead of changing it. `hashOf` and
 * `fillMissingHashes` rely on that: they notice a change by the record being another object.
 */
const changedDoc = (folder: KnowledgeFolder, id: string, fields: Partial<DocumentRecord>): void => {
  folder.changeLib((lib) => ({ ...lib, docs: lib.docs.map((doc) => (doc.id === id ? { ...doc, ...fields } : doc)) }));
};

/**
 * Renames the file first and then writes down the name it really got, which may carry a number if
 * the wanted one was taken.
 */
export async function renameDoc(folder: KnowledgeFolder, id: string, name: string): Promise<void> {
  const doc = folder.doc(id);
  if (!doc) throw new CodedError('NO_DOC', t('文档不存在'));
  const path = folder.absPath(doc.file);
  // A name without an ending gets that of the document: "b" for "a.txt" becomes "b.txt".
  const wanted = extname(name.trim()) ? name : name.trim() + doc.ext;
  // With no file to rename only the name in the record changes, and its path stays.
  if (!path || !(await stat(path).catch(() => undefined))) return changedDoc(folder, id, { name: wanted });
  const renamed = await renameWithin(dirname(path), wanted, path);
  changedDoc(folder, id, { name: basename(renamed), file: relative(folder.root, renamed) });
}

/** Its file goes too. */
export async function removeDoc(folder: KnowledgeFolder, id: string): Promise<void> {
  // Goes from the file to the graphs to the record. If a step fails, the document is still listed
  // and removing it can be tried again; a file that is gone by then is no obstacle.
  const doc = folder.doc(id);
  if (!doc) return;
  const path = folder.absPath(doc.file);
  if (path) await rm(path, { force: true });
  for (const graph of folder.lib().graphs) await unbuild(folder, graph.id, id);
  folder.changeLib((lib) => ({
    ...lib,
    docs: lib.docs.filter((one) => one.id !== id),
    links: withoutLinksOf(id, lib.links),
    assets: lib.assets.map((asset) => {
      // Pictures taken from the document outlive it and only lose the pointer to it. The field is
      // left out altogether, not set to undefined.
      if (asset.sourceDocId !== id) return asset;
      const { sourceDocId: _, ...rest } = asset;
      return rest;
    }),
  }));
}

/** Of the content as it is now, when nobody knew it yet. */
export async function hashOf(folder: KnowledgeFolder, id: string): Promise<string> {
  const doc = folder.doc(id);
  const path = folder.absPath(doc?.file ?? '');
  // A known hash is given back without reading the file. So it is for a document that doesn't
  // exist or whose path leads out of the folder, where the answer is empty.
  if (!doc || doc.hash || !path) return doc?.hash ?? '';
  const found = await sha1File(path);
  // It may have changed meanwhile.
  if (folder.doc(id) === doc) changedDoc(folder, id, { hash: found });
  // The caller gets the hash even when the record changed meanwhile and it wasn't stored.
  return found;
}

/** Computes what a look at the folder left open. True when something was found out. */
export async function fillMissingHashes(folder: KnowledgeFolder, isWanted: () => boolean): Promise<boolean> {
  // Keyed by the record objects themselves, which is how an outdated result is told from a current
  // one at the end.
  const hashes = new Map<DocumentRecord | AssetRecord, string>();
  for (const item of [...folder.docs(), ...folder.assets()]) {
    const path = item.hash === '' && folder.absPath(item.file);
    if (!path) continue;
    const found = await sha1File(path).catch(() => '');
    // Giving up drops the hashes found so far as well, as nothing is stored before the loop is
    // through.
    if (!isWanted()) return false;
    if (found) hashes.set(item, found);
  }
  // Files that can't be read keep their empty hash and don't count, so a caller that repeats this
  // until it gives false comes to an end.
  if (hashes.size === 0) return false;
  // A file that changed meanwhile has another record by now.
  const filled = <Item extends DocumentRecord | AssetRecord>(item: Item): Item =>
    hashes.has(item) ? { ...item, hash: hashes.get(item) ?? '' } : item;
  // One change for all of them, so the library is replaced once and not for every file.
  folder.changeLib((lib) => ({ ...lib, docs: lib.docs.map(filled), assets: lib.assets.map(filled) }));
  return true;
}
