// The market's catalogs as they are downloaded: read, checked, and held against what is installed. An item's id names the
// folder that it is installed in, so no two skills share one, whatever the catalog says.

import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { validSkillDescription } from '../../../base/documents/skillSummary.ts';
import { type Loose, list, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CatalogItemStatus, PackageKind } from '../../../bridge/requests/packages.ts';
import { isNewerVersion } from './versions.ts';

/** Further fields of the catalog's document stay with it. */
export interface PackageCatalogItem extends Loose {
  readonly id: string;
  readonly name: string;
  readonly category: string;
  readonly version: string;
  /** In the catalog's source. */
  readonly path: string;
  readonly description: string;
  readonly files?: readonly string[];
  /** The id that the catalog gave it, when that can't be used. */
  readonly originalId?: string;
}

export interface PackageCatalog {
  readonly schemaVersion: number;
  readonly kind: PackageKind;
  readonly items: readonly PackageCatalogItem[];
}

export interface InstalledVersion {
  readonly id: string;
  readonly version: string;
}

export interface EnsureInstalledPlan {
  readonly toFetch: readonly PackageCatalogItem[];
  readonly unknownIds: readonly string[];
}

const requiredKeys = ['id', 'name', 'category', 'version', 'path'] as const;
const LONG_DIGEST = 64;

/** Fails on bad JSON and on a catalog of another kind; items that can't be used are left out. */
export function parseCatalog(raw: string, expectedKind: PackageKind): PackageCatalog {
  const document = record(JSON.parse(raw));
  if (document.kind !== expectedKind) {
    const actual = String(document.kind);
    const message = t('catalog kind 不匹配:期望 {expectedKind},实际 {p0}', { expectedKind, p0: actual });
    throw new CodedError('CATALOG_KIND', message);
  }
  const items = list(document.items)
    .map(record)
    .filter((item) => requiredKeys.every((key) => text(item[key]) !== ''))
    .map(catalogItem);
  return {
    schemaVersion: number(document.schemaVersion, 1),
    kind: expectedKind,
    items: expectedKind === 'skill' ? normalizeSkillCatalogItems(items) : items.filter(isSafeItem),
  };
}

function catalogItem({ files, ...item }: Loose): PackageCatalogItem {
  const names = list(files).filter((name) => typeof name === 'string');
  return {
    ...(item as PackageCatalogItem),
    description: text(item.description),
    ...(names.length > 0 && { files: names }),
  };
}

const isSafeItem = ({ id, path }: PackageCatalogItem) => isSafeId(id) && normalPath(path) === path;

/** It becomes the name of a folder, on Windows too. */
export const isSafeId = (id: string): boolean =>
  /^[a-z\d][\w.-]{0,127}$/i.test(id) &&
  !id.endsWith('.') &&
  !/^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(id);

/** Nothing for a path that leads elsewhere. */
function normalPath(path: string): string | undefined {
  const normal = path.replaceAll('\\', '/').replace(/^\.\//, '').replace(/\/$/, '');
  return normal.split('/').some((segment) => ['', '.', '..'].includes(segment)) ? undefined : normal;
}

/** Each path once, in their order, each with an id of its own. */
export function normalizeSkillCatalogItems(items: readonly PackageCatalogItem[]): PackageCatalogItem[] {
  const byPath = new Map<string, PackageCatalogItem>();
  for (const item of items) {
    const path = normalPath(item.path);
    if (path !== undefined) byPath.set(path, merged(byPath.get(path), { ...item, path }));
  }
  const sorted = [...byPath.values()].sort((one, other) => (one.path < other.path ? -1 : 1));
  const reserved = new Set(sorted.map(({ id }) => id.toLowerCase()));
  const used = new Set<string>();
  return sorted.map((item) => {
    const isFree = isSafeId(item.id) && !used.has(item.id.toLowerCase());
    const id = isFree ? item.id : freePathId(item.path, (each) => !reserved.has(each) && !used.has(each));
    used.add(id.toLowerCase());
    return isFree ? item : { ...item, id, originalId: item.originalId ?? item.id };
  });
}

function merged(kept: PackageCatalogItem | undefined, item: PackageCatalogItem): PackageCatalogItem {
  const descriptions = [kept?.description, item.description].filter(validSkillDescription);
  const files = new Set([...(kept?.files ?? []), ...(item.files ?? [])]);
  return {
    ...(kept ?? item),
    description: descriptions[0]?.trim() ?? '',
    ...(files.size > 0 && { files: [...files] }),
  };
}

function freePathId(path: string, isFree: (id: string) => boolean): string {
  const id = [pathId(path), pathId(path, LONG_DIGEST)].find(isFree);
  if (id === undefined) throw new CodedError('SKILL_ID_CLASH', `技能路径 ID 冲突：${path}`);
  return id;
}

/** Readable where the skill's folder has a name in Latin letters; always the same for a path. */
function pathId(path: string, digits = 12): string {
  const name =
    path
      .split('/')
      .at(-1)
      ?.toLowerCase()
      .match(/[a-z\d]+/g)
      ?.join('-')
      .slice(0, 40) ?? 'skill';
  return `${name}-${sha256Hex(path).slice(0, digits)}`;
}

export function diffCatalogVsInstalled(
  { items }: Pick<PackageCatalog, 'items'>,
  installed: readonly InstalledVersion[],
): (PackageCatalogItem & { readonly status: CatalogItemStatus })[] {
  const versions = new Map(installed.map(({ id, version }) => [id, version]));
  return items.map((item) => ({ ...item, status: statusOf(item, versions) }));
}

function statusOf({ id, version }: PackageCatalogItem, versions: ReadonlyMap<string, string>): CatalogItemStatus {
  if (!versions.has(id)) return 'not-installed';
  return isNewerVersion(version, versions.get(id)) ? 'update-available' : 'installed';
}

/** What has to be fetched so that each of these is there in its newest version. */
export function planEnsureInstalled(
  catalog: Pick<PackageCatalog, 'items'>,
  installed: readonly InstalledVersion[],
  requestedIds: readonly string[],
): EnsureInstalledPlan {
  const known = new Map(diffCatalogVsInstalled(catalog, installed).map((item) => [item.id, item]));
  const wanted = requestedIds.map((id) => known.get(id)).filter((item) => item !== undefined);
  return {
    toFetch: wanted.filter(({ status }) => status !== 'installed').map(({ status: _, ...item }) => item),
    unknownIds: requestedIds.filter((id) => !known.has(id)),
  };
}
