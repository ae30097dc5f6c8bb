// The market: what it offers, what is installed of it, and how that comes and goes.

import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { t } from '../../../base/texts/translate.ts';
import type { EnsuredPackages, PackageKind, PackageMeta } from '../../../bridge/requests/packages.ts';
import { removeCompetitorSkills } from '../audit/competitors.ts';
import { isSafeId, type PackageCatalog, type PackageCatalogItem, planEnsureInstalled } from './catalog.ts';
import { CatalogRepair } from './catalogRepair.ts';
import { Catalogs } from './catalogs.ts';
import { type InstallNeeds, installOne, type PackageKindConfig, STAGING_START } from './install.ts';
import { followCatalogIds, listInstalled } from './installedPackages.ts';
import { purgeInstalledSkills } from './installedScan.ts';
import type { PackageHubTransport } from './transport.ts';

/**
 * A kind left out is not supported here: its list of installed packages is empty, while installing
 * or removing one fails with PACKAGE_KIND.
 */
export type PackageKinds = Partial<Readonly<Record<PackageKind, PackageKindConfig>>>;

export interface PackageHubNeeds extends Omit<InstallNeeds, 'now' | 'transport'> {
  readonly kinds: PackageKinds;
  readonly transport: PackageHubTransport;
  /** Where catalogs are kept for the next start. */
  readonly cacheFolder: string;
  readonly now?: () => number;
}

/** What is older was left behind by a crash. */
const STALE_STAGING_MS = 60 * 60_000;

/**
 * Joins the catalogs with the install folders. Installing goes through the catalog to find the
 * item, and each catalog that comes is first applied to the installed skills, so ids on both sides
 * agree when getCatalog answers.
 */
export class PackageHub {
  readonly #needs: PackageHubNeeds & { readonly now: () => number };
  readonly #catalogs: Catalogs;

  constructor(needs: PackageHubNeeds) {
    const { cacheFolder, kinds, log, now = Date.now, transport } = needs;
    this.#needs = { ...needs, now };
    this.#catalogs = new Catalogs({
      // Wrapped, because Catalogs takes the function out of its needs and calls it alone; a
      // transport that uses `this` would lose it.
      fetchCatalogRaw: (kind) => transport.fetchCatalogRaw(kind),
      cacheFolder,
      repair: new CatalogRepair(kinds.skill?.catalogSourceDir, join(cacheFolder, 'skill-repair.json')),
      // Catalogs awaits this, so the folders have followed new ids before a loaded catalog is
      // handed out.
      onCatalog: (catalog) => this.#follow(catalog),
      log,
      now,
    });
  }

  /** Once after the start: what was installed before may be barred by now. */
  async purgeInstalledSkills(): Promise<void> {
    const { kinds, log, now } = this.#needs;
    if (!kinds.skill) return;
    const folder = kinds.skill.installDir();
    try {
      const removed = await removeCompetitorSkills(folder);
      if (removed.length > 0) log.info('market', `[package-hub] 已过滤 ${removed.length} 个已下载的竞品技能`);
      // Staging folders lie beside the install folder, hence its parent.
      await removeStaleStaging(dirname(folder), now());
      await purgeInstalledSkills(folder, kinds.skill.catalogSourceDir, log);
    } catch (error) {
      log.warn('skill-doctor', '[skill-doctor] 按需安装目录补扫出错：', { error: messageOf(error) });
    }
  }

  getCatalog(kind: PackageKind, force = false): Promise<PackageCatalog> {
    return this.#catalogs.loadCatalog(kind, force);
  }

  /** Never asks the market. */
  cachedCatalog(kind: PackageKind): PackageCatalog | undefined {
    return this.#catalogs.cachedCatalog(kind);
  }

  async listInstalled(kind: PackageKind): Promise<readonly PackageMeta[]> {
    const config = this.#needs.kinds[kind];
    return config ? listInstalled(config.installDir()) : [];
  }

  async download(kind: PackageKind, id: string): Promise<PackageMeta> {
    // May be the last known catalog while a newer one is on its way. Offline with nothing known it
    // is empty, and the download ends with NOT_IN_CATALOG.
    const item = itemOf(await this.getCatalog(kind), id);
    if (!item) throw new CodedError('NOT_IN_CATALOG', t('catalog 无此项：{kind}/{id}', { kind, id }));
    return this.installOne(kind, item);
  }

  installOne(kind: PackageKind, item: PackageCatalogItem): Promise<PackageMeta> {
    return installOne(kind, item, this.#configOf(kind), this.#needs);
  }

  /** Installs those that are missing or old. Never fails: the answer says what is missing. */
  async ensureInstalled(kind: PackageKind, ids: readonly string[]): Promise<EnsuredPackages> {
    const catalog = await this.getCatalog(kind);
    // Translates an original id into the present one; an id the catalog does not know stays as it
    // is and ends among the unknown.
    const idInCatalog = (id: string) => itemOf(catalog, id)?.id ?? id;
    // Made unique after the translation: when `tea` is the original id of `green-tea`, asking for
    // both installs one skill.
    const wanted = [...new Set(ids.map(idInCatalog))];
    const { toFetch, unknownIds } = planEnsureInstalled(catalog, await this.listInstalled(kind), wanted);
    const installed: string[] = [];
    const failed = new Set(unknownIds);
    // Catches its own failure, so one package that fails neither rejects the Promise.all below nor
    // hides how the others ended.
    const install = async (item: PackageCatalogItem) => {
      try {
        await this.installOne(kind, item);
        installed.push(item.id);
      } catch (error) {
        failed.add(item.id);
        this.#needs.log.warn('market', `ensureInstalled 拉取失败 ${kind}/${item.id}: ${messageOf(error)}`);
      }
    };
    await Promise.all(toFetch.map(install));
    // Goes through the ids as the caller wrote them, repeats and original ids included, so the
    // caller can match the answer to the question.
    const missing = ids.filter((id) => failed.has(idInCatalog(id)));
    return { ok: missing.length === 0, installed, missing };
  }

  /** Also tells of the removal when there was nothing to remove. */
  async remove(kind: PackageKind, typedId: string): Promise<void> {
    const config = this.#configOf(kind);
    const id = typedId.trim();
    // Checked before any path is built, because the id becomes the name of a folder that is
    // removed with all it holds.
    if (!isSafeId(id) || id.includes('..')) {
      throw new CodedError('PACKAGE_ID', t('包 ID 不合法：{id}', { id }));
    }
    const installDir = resolve(config.installDir());
    const folder = resolve(installDir, id);
    // A second check, on the resolved path. The install folder itself is ruled out by name, as
    // removing it would take every package along.
    if (folder === installDir || !isPathInside(installDir, folder)) {
      throw new CodedError('PACKAGE_PATH', t('包路径越界：{id}', { id }));
    }
    // With `force` a missing folder is no error, so removing twice is fine.
    await rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 });
    await config.onRemoved?.(id);
  }

  #configOf(kind: PackageKind): PackageKindConfig {
    const config = this.#needs.kinds[kind];
    if (!config) throw new CodedError('PACKAGE_KIND', t('不支持的包类型：{kind}', { kind }));
    return config;
  }

  /**
   * Only skills follow their catalog to other ids; other kinds pass through unchanged.
   */
  async #follow(catalog: PackageCatalog): Promise<void> {
    const config = this.#needs.kinds.skill;
    if (catalog.kind === 'skill' && config) await followCatalogIds(config.installDir(), catalog);
  }
}

/** Also by the id that the catalog itself gives it. */
const itemOf = ({ items }: PackageCatalog, id: string) =>
  items.find((item) => item.id === id) ?? items.find(({ originalId }) => originalId === id);

async function removeStaleStaging(parent: string, now: number): Promise<void> {
  // A parent that cannot be read counts as empty.
  const names = (await readdir(parent).catch(() => [])).filter((name) => name.startsWith(STAGING_START));
  for (const path of names.map((name) => join(parent, name))) {
    // If the age cannot be told, the folder counts as changed just now and stays. One changed 61
    // minutes ago goes; a younger one may belong to an installation still running.
    const changedAt = (await stat(path).catch(() => undefined))?.mtimeMs ?? now;
    if (now - changedAt > STALE_STAGING_MS) await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
