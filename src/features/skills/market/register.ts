// Answers what pages ask of the market.

import { CodedError } from '../../../base/codedError.ts';
import { list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { type MarketItem, PACKAGE_KINDS, type PackageKind } from '../../../bridge/requests/packages.ts';
import type { SkillLibrary } from '../library/installed.ts';
import { inUiLanguage, summaryI18nFromFields } from '../library/summaryTranslations.ts';
import { markBundledSkills } from './bundledMarks.ts';
import { diffCatalogVsInstalled, type PackageCatalogItem } from './catalog.ts';
import type { PackageHub } from './packageHub.ts';

export interface PackageHubCommandNeeds {
  readonly packageHub: PackageHub;
  readonly library: Pick<SkillLibrary, 'listInstalledSkills'>;
}

/**
 * Turns requests from pages into calls to the hub. What a page sends is not trusted to have the
 * right type, so kinds go through kindOf and ids through `text` before the hub sees them.
 */
export function registerPackageHubHandlers(
  { handle }: Registrar,
  { library, packageHub }: PackageHubCommandNeeds,
): void {
  const offersOf = async (kind: PackageKind, force: boolean) => {
    // Must come before the list of installed ones: loading a catalog can rename installed folders,
    // and the comparison needs their new ids.
    const catalog = await packageHub.getCatalog(kind, force);
    const items = diffCatalogVsInstalled(catalog, await packageHub.listInstalled(kind));
    if (kind !== 'skill') return items;
    // Without a library nothing is known to be there already.
    return markBundledSkills(items, await library.listInstalledSkills().catch(() => []));
  };
  handle('PACKAGE_HUB_CATALOG', async ({ kind: asked, force }) => {
    const kind = kindOf(asked);
    // Only a literal true forces a refresh; any other value counts as no.
    return { kind, items: (await offersOf(kind, force === true)).map(marketItem) };
  });
  // Here the request is the kind itself, not an object that holds it.
  handle('PACKAGE_HUB_LIST_INSTALLED', (kind) => packageHub.listInstalled(kindOf(kind)));
  handle('PACKAGE_HUB_DOWNLOAD', ({ kind, id }) => packageHub.download(kindOf(kind), text(id)));
  handle('PACKAGE_HUB_REMOVE', async ({ kind, id }) => {
    // A blank id is told apart from a malformed one, which `remove` refuses with an error of its
    // own.
    if (text(id).trim() === '') throw missingKindOrId();
    await packageHub.remove(kindOf(kind), text(id));
    return { ok: true };
  });
  handle('PACKAGE_HUB_ENSURE', ({ kind, ids }) =>
    packageHub.ensureInstalled(
      kindOf(kind),
      list(ids).map((id) => text(id)),
    ),
  );
}

const missingKindOrId = () => new CodedError('PACKAGE_KIND_OR_ID', t('缺少有效的包类型或 ID'));

/**
 * Returns the entry of the list that equals what was asked, so an unknown kind, or none, ends in
 * an error here.
 */
function kindOf(asked: unknown): PackageKind {
  const kind = PACKAGE_KINDS.find((each) => each === asked);
  if (!kind) throw missingKindOrId();
  return kind;
}

function marketItem(item: PackageCatalogItem & Pick<MarketItem, 'bundled' | 'status'>): MarketItem {
  // Only the fields named here reach the page. Title and description are taken in the language of
  // the interface where the item has them, otherwise as the catalog gives them.
  const { bundled, category, description, id, name, path, status, version } = item;
  return {
    ...{ id, category, path, status, version },
    name: inUiLanguage(summaryI18nFromFields(item, 'title')) ?? name,
    description: inUiLanguage(summaryI18nFromFields(item)) ?? description,
    ...(bundled && { bundled }),
  };
}
