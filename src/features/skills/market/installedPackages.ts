// What people have installed from the market: a folder for each package, with a file that says which one it is.

import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { finiteNumber, jsonIn, record, text } from '../../../base/loose.ts';
import type { PackageMeta } from '../../../bridge/requests/packages.ts';
import { planSkillIdMigration } from '../audit/idMigration.ts';
import type { PackageCatalog } from './catalog.ts';

/**
 * A folder without a readable note of this name, or with no id in it, does not count as installed.
 */
const META_FILE = '.package-meta.json';

export async function listInstalled(folder: string): Promise<readonly PackageMeta[]> {
  return (await readInstalled(folder)).map(({ meta }) => meta);
}

export const writePackageMeta = (folder: string, meta: PackageMeta): Promise<void> =>
  writeFileAtomic(join(folder, META_FILE), JSON.stringify(meta, undefined, 2));

/**
 * Keeps the folder's name beside the note, as the two can differ. A missing folder gives an empty
 * list, and names with a leading dot, such as the mark of the last scan, are passed over.
 */
async function readInstalled(folder: string) {
  const names = (await readdir(folder).catch(() => [])).filter((name) => !name.startsWith('.'));
  const read = await Promise.all(
    names.map(async (name) => {
      // A note that cannot be read counts as empty text. Its id is then empty too, and the folder
      // drops out at the end instead of failing the whole list.
      const stored = record(jsonIn(await readFile(join(folder, name, META_FILE), 'utf8').catch(() => '')));
      const id = text(stored.id);
      const catalogPath = text(stored.catalogPath);
      // The path comes from where the folder is now, not from what the note says.
      const meta: PackageMeta = {
        id,
        version: text(stored.version),
        installedAt: finiteNumber(stored.installedAt) ?? 0,
        path: join(folder, name),
        ...(catalogPath !== '' && { catalogPath }),
      };
      return id === '' ? [] : [{ name, meta }];
    }),
  );
  return read.flat();
}

/** After their catalog has given some skills other ids: their folders are named after these. */
export async function followCatalogIds(folder: string, { items }: Pick<PackageCatalog, 'items'>): Promise<void> {
  const installed = await readInstalled(folder);
  const known = installed.map(({ name, meta: { id, catalogPath } }) => ({
    ...{ id, name },
    ...(catalogPath !== undefined && { catalogPath }),
  }));
  // Looks in the list read at the start, which is not read again between the steps below.
  const metaOf = (name: string) => installed.find((each) => each.name === name)?.meta;
  const { backfill, moves } = planSkillIdMigration(known, items);
  // These keep their id and folder; only the catalog path is added to the note.
  for (const { name, catalogPath } of backfill) {
    const meta = metaOf(name);
    if (meta) await writePackageMeta(join(folder, name), { ...meta, catalogPath });
  }
  for (const { from, to, catalogPath } of moves) {
    const meta = metaOf(from);
    const target = join(folder, to);
    if (!meta) continue;
    // Both are the same skill; the one under the new id is the newer one.
    if (installed.some(({ name }) => name === to)) {
      await rm(join(folder, from), { recursive: true, force: true });
      continue;
    }
    // The note is written after the move, into the new place. From `tea` to `green-tea`, the
    // folder is renamed first, then its note gets the new id and path.
    await rename(join(folder, from), target);
    await writePackageMeta(target, { ...meta, id: to, catalogPath, path: target });
  }
}
