// What the market offers, of each kind. It is told at once from what is known and asked for anew in the background; offline,
// the last answer stays, also after a restart.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { finiteNumber, record } from '../../../base/loose.ts';
import type { PackageKind } from '../../../bridge/requests/packages.ts';
import { SKILL_COMPETITOR_REVISION } from '../audit/competitors.ts';
import { SKILL_AUDIT_REVISION } from '../audit/findings.ts';
import { type PackageCatalog, parseCatalog } from './catalog.ts';
import { type CatalogRepair, isCompetitor } from './catalogRepair.ts';

/**
 * Counted from the time in `at`, and the limit itself is no longer fresh: a catalog of 12:00 is
 * returned without asking the market at 12:29, but at 12:30 a refresh starts.
 */
const FRESH_MS = 30 * 60_000;
/** Of the rules by which skills are left out. */
const RULES = `${SKILL_COMPETITOR_REVISION}:${SKILL_AUDIT_REVISION}`;

/**
 * `at` is when the catalog came or, after a failed refresh, when that failed. #repairLater
 * compares entries by identity, so a change takes a new object.
 */
interface Cached {
  readonly at: number;
  readonly cat: PackageCatalog;
}

export interface CatalogsNeeds {
  readonly fetchCatalogRaw: (kind: PackageKind) => Promise<string>;
  readonly cacheFolder: string;
  readonly repair: CatalogRepair;
  /** Hears of each catalog that has come, from the disk as well. */
  readonly onCatalog: (catalog: PackageCatalog) => Promise<void>;
  readonly log: Pick<Logger, 'info' | 'warn'>;
  readonly now: () => number;
}

export class Catalogs {
  readonly #needs: CatalogsNeeds;
  readonly #cached = new Map<PackageKind, Cached>();
  /**
   * The promises stay here after they settle, so the disk is read once for each kind, however
   * often the catalog is loaded.
   */
  readonly #read = new Map<PackageKind, Promise<void>>();
  /**
   * Refreshes still under way. Callers that come meanwhile share one request to the market.
   */
  readonly #refreshes = new Map<PackageKind, Promise<PackageCatalog>>();

  constructor(needs: CatalogsNeeds) {
    this.#needs = needs;
  }

  cachedCatalog(kind: PackageKind): PackageCatalog | undefined {
    return this.#cached.get(kind)?.cat;
  }

  /** Never fails. Without `force` nobody waits for the market while something is known. */
  async loadCatalog(kind: PackageKind, force = false): Promise<PackageCatalog> {
    // Looked up and stored with no await between, so that two callers at the same time cannot both
    // start reading.
    const reading = this.#read.get(kind) ?? this.#readCache(kind);
    this.#read.set(kind, reading);
    await reading;
    const known = this.#cached.get(kind);
    if (!force && known && this.#needs.now() - known.at < FRESH_MS) return known.cat;
    // Started even when the known catalog is returned below. Nobody may be waiting for it then,
    // which is why #fetch turns failures into a catalog instead of rejecting.
    const refresh = this.#refreshes.get(kind) ?? this.#refresh(kind);
    // A known but empty catalog is not worth showing at once, so its caller waits for the refresh,
    // as one with `force` does.
    return !force && known && known.cat.items.length > 0 ? known.cat : refresh;
  }

  #refresh(kind: PackageKind): Promise<PackageCatalog> {
    const refresh = this.#fetch(kind).finally(() => this.#refreshes.delete(kind));
    this.#refreshes.set(kind, refresh);
    return refresh;
  }

  async #fetch(kind: PackageKind): Promise<PackageCatalog> {
    const { fetchCatalogRaw, log, now } = this.#needs;
    try {
      const parsed = parseCatalog(await fetchCatalogRaw(kind), kind);
      const cat = kind === 'skill' ? await this.#repaired(parsed) : parsed;
      // Kept before onCatalog hears of it: should that fail, the catch below already finds the new
      // catalog as the known one.
      await this.#keep(kind, { at: now(), cat });
      await this.#needs.onCatalog(cat);
      return cat;
    } catch (error) {
      const known = this.#cached.get(kind)?.cat;
      const message =
        known && known.items.length > 0
          ? `[package-hub] catalog refresh failed(${kind}), using cached catalog: ${messageOf(error)}`
          : `[package-hub] catalog 拉取失败(${kind})，暂存空清单待重试: ${messageOf(error)}`;
      log.warn('market', message);
      const cat = known && known.items.length > 0 ? known : { schemaVersion: 1, kind, items: [] };
      // The time is renewed although nothing came, so the next half hour of unforced calls does
      // not ask again. It stays in memory only; the file keeps the last real answer.
      this.#cached.set(kind, { at: now(), cat });
      return cat;
    }
  }

  async #repaired(cat: PackageCatalog): Promise<PackageCatalog> {
    return { ...cat, items: await this.#needs.repair.repair(cat.items) };
  }

  async #keep(kind: PackageKind, cached: Cached): Promise<void> {
    this.#cached.set(kind, cached);
    try {
      // The rules are stored beside a skill catalog, so that the next start can tell whether its
      // items were chosen by the present ones.
      writeJsonAtomic(this.#cacheFile(kind), { ...cached, ...(kind === 'skill' && { rules: RULES }) });
    } catch (error) {
      this.#needs.log.warn('market', 'the catalog could not be kept for the next start', { error: messageOf(error) });
    }
  }

  #cacheFile(kind: PackageKind): string {
    return join(this.#needs.cacheFolder, `${kind}.json`);
  }

  async #readCache(kind: PackageKind): Promise<void> {
    try {
      const stored = record(JSON.parse(await readFile(this.#cacheFile(kind), 'utf8')));
      const storedAt = finiteNumber(stored.at);
      if (storedAt === undefined) return;
      const parsed = parseCatalog(JSON.stringify(stored.cat), kind);
      // This check needs no waiting, so barred skills are gone before anybody sees the stored
      // catalog; the full repair follows later.
      const items = kind === 'skill' ? parsed.items.filter((item) => !isCompetitor(item)) : parsed.items;
      if (items.length === 0) return;
      // After the clock was set back, a stored time can lie in the future and would look fresh for
      // too long. Stored 5000 with now 3000 becomes 3000, an age of zero.
      const provisional = { at: Math.min(storedAt, this.#needs.now()), cat: { ...parsed, items } };
      this.#cached.set(kind, provisional);
      await this.#needs.onCatalog(provisional.cat);
      // Not awaited, since callers of loadCatalog wait for this reading.
      if (kind === 'skill') void this.#repairLater(provisional, stored.rules === RULES);
    } catch {
      // Then the market is asked.
    }
  }

  /** The device's copy of the repository may have changed since the catalog came. */
  async #repairLater(provisional: Cached, isTrusted: boolean): Promise<void> {
    const { log } = this.#needs;
    try {
      // Lets those who waited for the disk go on with the provisional catalog first.
      await nextTurn();
      const before = provisional.cat.items;
      const cat = await this.#repaired(provisional.cat);
      // Compares the objects themselves, so it holds only if the repair handed back the very same
      // items in the same order.
      const isSame = cat.items.length === before.length && cat.items.every((item, at) => item === before[at]);
      // A refresh may have put a newer catalog in place during the repair, and that one must not
      // be overwritten. With the same items and the same rules there is nothing to write either.
      if (this.#cached.get('skill') !== provisional || (isSame && isTrusted)) return;
      if (cat.items.length === 0) {
        // With nothing known, the next loadCatalog waits for the market.
        this.#cached.delete('skill');
        return;
      }
      // The old time stays, because a repair does not make the catalog newer. Unchanged items are
      // written too when the stored rules were others.
      await this.#keep('skill', isSame ? provisional : { at: provisional.at, cat });
      if (!isSame) log.info('market', `[package-hub] 技能目录后台复核完成：${before.length} → ${cat.items.length} 项`);
    } catch (error) {
      log.warn('market', '[package-hub] 技能目录后台复核出错，沿用磁盘缓存：', { error: messageOf(error) });
    }
  }
}
