// Looks at the folder for what somebody put there, changed or took away by hand. Contents aren't read: hashes come later.

import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { ASSETS_DIR, DOCS_DIR, type KnowledgeFolder } from '../folder.ts';
import { extOf, type FoundFile, isImage, walkFiles } from './files.ts';
import { type AssetRecord, type DocumentRecord, newId } from './library.ts';

/** Gives the ids of documents whose file is gone; they stay known. */
export async function reconcile(folder: KnowledgeFolder): Promise<ReadonlySet<string>> {
  const before = (await folder.open()).lib();
  for (const part of [DOCS_DIR, ASSETS_DIR]) await mkdir(join(folder.root, part), { recursive: true });
  const docFiles = await walkFiles(folder.root, DOCS_DIR);
  const assetFiles = await walkFiles(folder.root, ASSETS_DIR);
  const wereThere = new Set<object>([...before.docs, ...before.assets]);
  const thereNow = new Set([...docFiles, ...assetFiles].map(({ file }) => file));
  /** What came while we looked is there, though we haven't seen it. */
  const isGone = (item: DocumentRecord | AssetRecord) => wereThere.has(item) && !thereNow.has(item.file);
  const { docs } = folder.changeLib((lib) => {
    const docs = withFound(lib.docs, docFiles, wereThere);
    const kept = lib.assets.filter((asset) => !isGone(asset));
    const assets = withNewAssets(kept, assetFiles);
    const isSame = docs === lib.docs && assets === kept && kept.length === lib.assets.length;
    return isSame ? lib : { ...lib, docs, assets };
  });
  return new Set(docs.filter(isGone).map(({ id }) => id));
}

/** The same list when nothing has changed. */
function withFound(
  docs: readonly DocumentRecord[],
  files: readonly FoundFile[],
  wereThere: ReadonlySet<object>,
): readonly DocumentRecord[] {
  const found = new Map(files.map((file) => [file.file, file]));
  let hasChanged = false;
  const known = docs.map((doc) => {
    const file = found.get(doc.file);
    found.delete(doc.file);
    // An import knows more of its copy than a look at it while it was written.
    if (!file || !wereThere.has(doc) || (file.size === doc.size && Math.abs(file.mtimeMs - doc.mtimeMs) <= 1))
      return doc;
    hasChanged = true;
    return { ...doc, size: file.size, mtimeMs: file.mtimeMs, hash: '' };
  });
  const added = [...found.values()]
    .filter(({ file }) => !isImage(file))
    .map(({ file, size, mtimeMs }) => ({
      ...{ id: newId('d'), name: basename(file), file, ext: extOf(file), size, mtimeMs },
      ...{ hash: '', addedAt: Date.now() },
    }));
  return hasChanged || added.length > 0 ? [...known, ...added] : docs;
}

function withNewAssets(assets: readonly AssetRecord[], files: readonly FoundFile[]): readonly AssetRecord[] {
  const known = new Set(assets.map(({ file }) => file));
  const added = files
    .filter(({ file }) => isImage(file) && !known.has(file))
    .map(({ file, size }) => {
      const ext = extOf(file);
      const name = basename(file).slice(0, -ext.length);
      const fields = { id: newId('a'), name, file, ext, size, hash: '', tags: [], isDefaultLogo: false };
      return { ...fields, addedAt: Date.now() };
    });
  return added.length > 0 ? [...assets, ...added] : assets;
}
