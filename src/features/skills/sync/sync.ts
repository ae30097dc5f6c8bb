// Keeps the account's skill library in line with its source and with what ships with the application. A source that can't be
// reached changes nothing: employees go on with what they have. One sync runs at a time; nothing changed, nothing written.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { OLD_FOLDER_WORD } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SkillSyncStatus } from '../../../bridge/requests/skills.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { ensureQuorvaneSkillsExternalDir } from '../../../core/models/agentHome/skillFolders.ts';
import { cleanSkillCacheIfChanged } from '../library/cleaning.ts';
import { libraryFolder, onDemandFolder, ownSkillsFolder, type SkillLibrary } from '../library/installed.ts';
import { removeStaleSiblings } from '../library/place.ts';
import { gateAgentHomeTemplateSkills } from '../library/templateGate.ts';
import { purgeQuarantinedFromLibraries } from '../scanner/purge.ts';
import { doctorRuleReason } from '../scanner/reasons.ts';
import { cacheHolds, NEW_CACHE_WORD, readPreScanExcluded, sourceKey } from '../source/cache.ts';
import { fetchSource, type SourceNeeds } from '../source/fetch.ts';
import { headOf } from '../source/repository.ts';
import { doctorLog } from '../source/scannedCopy.ts';
import { addressOf, type ChosenSource, type SkillSource } from '../source/source.ts';
import { installLibrary, type LibraryManifest, readManifest } from './install.ts';
import { type AgentCommand, runSkillsPrewarm } from './prewarm.ts';
import { computeAgentStamp, computeSourceVersion } from './version.ts';

export interface SkillSyncNeeds extends SourceNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'devicePath' | 'getActiveAccountKey'>;
  readonly source: Pick<ChosenSource, 'activeSkillSource'>;
  readonly library: Pick<SkillLibrary, 'invalidateListCache'>;
  readonly agentHome: () => string;
  readonly agent: AgentCommand;
  /** The folder of the skills that ship with the application. */
  readonly shipped: string;
  /** Of the application. */
  readonly version: string;
  readonly log: Pick<Logger, 'info' | 'warn'>;
  readonly onStatus: (status: SkillSyncStatus) => void;
}

export interface SyncOptions {
  /** Builds the library anew in any case. */
  readonly force?: boolean;
  /** Only from what is on this device. */
  readonly offline?: boolean;
}

type Progress = Pick<SkillSyncStatus, 'state' | 'message'> & Partial<SkillSyncStatus>;

export const skillCacheFolder = (scope: Pick<AccountScope, 'devicePath'>): string => scope.devicePath('skill-cache');

export class SkillSync {
  readonly #needs: SkillSyncNeeds;
  #last: Promise<void> = Promise.resolve();
  #progress: Progress = { state: 'idle' };

  constructor(needs: SkillSyncNeeds) {
    this.#needs = needs;
  }

  /** Never fails: the status tells how it went. */
  sync(options: SyncOptions = {}): Promise<void> {
    this.#last = this.#last.then(async () => {
      // Until somebody signs in there is no account to have a library.
      if (this.#needs.scope.getActiveAccountKey() === undefined) return;
      try {
        await this.#run(options);
      } catch (error) {
        this.#needs.log.warn('skills', 'the skill library could not be built', { error: messageOf(error) });
        await this.#tell({ state: 'failed', message: userFacingError(error, t('技能库没有更新成功，请稍后重试')) });
      }
    });
    return this.#last;
  }

  async getStatus(): Promise<SkillSyncStatus> {
    const { scope, source } = this.#needs;
    const active = source.activeSkillSource();
    const manifest = scope.getActiveAccountKey() === undefined ? undefined : await readManifest(libraryFolder(scope));
    return {
      totalSkills: manifest?.totalSkills ?? 0,
      installedSkills: manifest?.installedSkills ?? 0,
      repoUrl: addressOf(active),
      sourceLabel: active.label,
      blocked: (manifest?.blocked ?? []).filter(isOfSkill).map(({ path, rules }) => ({
        path,
        reason: [...new Set(rules.map(doctorRuleReason))].join(t('；')),
      })),
      ...this.#progress,
    };
  }

  /** Employees also read the skills in this folder. */
  registerExternalSkillsDir(folder: string): boolean {
    const { agentHome, log } = this.#needs;
    const { changed, unparseable } = ensureQuorvaneSkillsExternalDir(agentHome(), folder);
    if (unparseable) {
      log.warn('skills', 'config.yaml 无法解析且无法自动修复，未登记 skill-library（请用 quorvane doctor 检查）', {
        folder,
      });
    } else if (changed) {
      log.info('skills', 'config.yaml skills.external_dirs 已追加 skill-library', { folder });
    }
    return changed;
  }

  async #tell(progress: Progress): Promise<void> {
    this.#progress = progress;
    this.#needs.onStatus(await this.getStatus());
  }

  async #run({ force = false, offline = false }: SyncOptions): Promise<void> {
    const { agent, agentHome, library, log, scope } = this.#needs;
    const folder = libraryFolder(scope);
    const cache = skillCacheFolder(scope);
    const source = this.#needs.source.activeSkillSource();
    await removeStaleSiblings(cache, [NEW_CACHE_WORD, OLD_FOLDER_WORD]);
    const { isNew, problem } = offline ? { isNew: false } : await this.#fetch(source, cache);
    const known = await readManifest(folder);
    const isFetched = await cacheHolds({ cache, source });
    // What employees have learnt from a source stays until another one has come.
    const isKept = !isFetched && known !== undefined && known.source !== '';
    const manifest = isKept
      ? undefined
      : await this.#install({ source, cache, isFetched, isNew, force, known, folder });

    const readable = [folder, onDemandFolder(scope), ownSkillsFolder(scope)];
    const registered = readable.map((each) => this.registerExternalSkillsDir(each));
    await gateAgentHomeTemplateSkills(agentHome(), log);
    if (manifest) library.invalidateListCache();
    const message = problem ?? (isFetched ? emptyRemark(manifest ?? known) : undefined);
    await this.#tell({ state: problem === undefined ? 'idle' : 'failed', ...(message !== undefined && { message }) });
    if (manifest || registered.includes(true)) void runSkillsPrewarm(agent, log);
  }

  async #fetch(source: SkillSource, cache: string): Promise<{ readonly isNew: boolean; readonly problem?: string }> {
    await this.#tell({ state: 'fetching' });
    try {
      const isNew = await fetchSource(source, cache, this.#needs);
      if (isNew) await this.#removeBarred(source, cache);
      return { isNew };
    } catch (error) {
      const { cause } = error as Error;
      const details = { source: addressOf(source), error: messageOf(error), cause: cause && messageOf(cause) };
      this.#needs.log.warn('skills', '技能库拉取失败，沿用现有技能', details);
      return { isNew: false, problem: userFacingError(error, t('技能库没有下载成功，请稍后重试')) };
    }
  }

  /** At once and for all accounts, not only when their libraries are built again. */
  async #removeBarred(source: SkillSource, cache: string): Promise<void> {
    const { log, scope } = this.#needs;
    const excluded = (await readPreScanExcluded(cache)).map(({ path }) => path);
    await purgeQuarantinedFromLibraries(
      scope.devicePath(),
      cache,
      excluded,
      doctorLog(log),
      async (library) => (await readManifest(library))?.source === sourceKey(source),
    );
  }

  /** Nothing when the library is up to date. */
  async #install({ source, cache, isFetched, isNew, force, known, folder }: InstallState) {
    const { agent, log, shipped, version } = this.#needs;
    const from = isFetched ? cache : undefined;
    const agentStamp = (await computeAgentStamp(agent.executable())) ?? '';
    const before = await computeSourceVersion({ cache: from, shipped, version });
    const isSameAgent = agentStamp === '' || !known?.agentStamp || agentStamp === known.agentStamp;
    if (!force && before !== undefined && before === known?.sourceVersion && isSameAgent) return undefined;

    await this.#tell({ state: 'installing' });
    if (from !== undefined) await cleanSkillCacheIfChanged(from, await headOf(from), isNew, log);
    const plan = { library: folder, shipped, cache: from, agentStamp, source: isFetched ? sourceKey(source) : '' };
    return installLibrary({ ...plan, sourceVersion: before ?? '' }, log, (installedSkills, totalSkills) => {
      void this.#tell({ state: 'installing', installedSkills, totalSkills });
    });
  }
}

interface InstallState {
  readonly source: SkillSource;
  readonly cache: string;
  readonly isFetched: boolean;
  readonly isNew: boolean;
  readonly force: boolean;
  readonly known: LibraryManifest | undefined;
  readonly folder: string;
}

/** Files beside the skills are nobody's concern. */
const isOfSkill = ({ path }: { readonly path: string }) => path.includes('/') && !/^(?:\.|docs\/)/.test(path);

const emptyRemark = (manifest: LibraryManifest | undefined) =>
  manifest?.fetchedSkills === 0 && manifest.blocked.length === 0
    ? t('这个来源里没有找到技能。每个技能要放在“分类/技能名”两层文件夹里，并有一个 SKILL.md')
    : undefined;
