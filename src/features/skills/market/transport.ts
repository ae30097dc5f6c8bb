// Fetches catalogs and packages from the vendor's market. A catalog says of each package where its archive is and which
// digest that has: another content isn't unpacked.

import { Readable } from 'node:stream';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { extractTarSafely } from '../../../base/files/archive.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { PackageKind } from '../../../bridge/requests/packages.ts';
import { httpGetBuffer } from '../archives/download.ts';
import type { PackageCatalogItem } from './catalog.ts';

export interface PackageHubTransport {
  fetchCatalogRaw(kind: PackageKind): Promise<string>;
  /** Fills a folder that is there already. */
  fetchItemInto(kind: PackageKind, item: PackageCatalogItem, folder: string): Promise<void>;
}

export const marketTransport = (address: () => string): PackageHubTransport => ({
  fetchCatalogRaw: async (kind) => (await httpGetBuffer(`${address()}/${kind}.json`)).toString('utf8'),
  async fetchItemInto(kind, { id, name, sha256 }, folder) {
    const archive = await httpGetBuffer(`${address()}/${kind}/${encodeURIComponent(id)}.tar.gz`);
    if (sha256Hex(archive) !== text(sha256).toLowerCase()) {
      throw new CodedError('PACKAGE_CHANGED', t('「{name}」和市场目录对不上，可能刚更新过，请刷新后再试', { name }));
    }
    // No search looks into what git keeps.
    const filter = (path: string) => !/(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path);
    await extractTarSafely(Readable.from([archive]), { cwd: folder, strict: true, filter });
  },
});
