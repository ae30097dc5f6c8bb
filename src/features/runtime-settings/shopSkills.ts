// Skills that the runtime fetches by itself are searched like all others: a poisoned one is gone from this computer before
// anybody hears that it has come. Each job is judged once, however often a page asks how it stands.

import { basename, dirname, resolve } from 'node:path';
import { isPathInside } from '../../base/files/insideRoot.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import { purgeSkillPaths } from '../skills/scanner/purge.ts';
import { skillInstallBlockReason } from '../skills/scanner/refusal.ts';

export interface ShopJob {
  readonly jobId: string;
  readonly skill: string;
  /** "succeeded" once it is there. */
  readonly status: string;
  readonly installedFile?: string | null;
  readonly error?: string;
}

export interface ShopSkillNeeds {
  readonly agentHome: () => string;
  /** The skill repository whose blocklist counts. */
  readonly repository: () => string;
  readonly log: Pick<Log, 'warn'>;
}

export class ShopSkills {
  readonly #needs: ShopSkillNeeds;
  /** Why the skill had to go; nothing for a clean one. */
  readonly #verdicts = new Map<string, Promise<string | undefined>>();

  constructor(needs: ShopSkillNeeds) {
    this.#needs = needs;
  }

  /** Whoever tells of a job tells this. */
  async doctorShopJob(job: ShopJob): Promise<ShopJob> {
    const { installedFile, jobId, skill, status } = job;
    if (status !== 'succeeded' || !installedFile) return job;
    const root = resolve(this.#needs.agentHome(), 'skills');
    const folder = dirname(resolve(installedFile));
    if (folder === root || !isPathInside(root, folder)) return job;
    const verdict = this.#verdicts.get(jobId) ?? this.#judge(root, folder, skill);
    this.#verdicts.set(jobId, verdict);
    const reason = await verdict;
    if (reason === undefined) return job;
    const error = t('技能「{p0}」{p1}，已从本机删除。', { p0: skill || basename(folder), p1: reason });
    return { ...job, status: 'failed', installedFile: null, error };
  }

  async #judge(root: string, folder: string, skill: string): Promise<string | undefined> {
    const { log, repository } = this.#needs;
    const reason = await skillInstallBlockReason(folder, {
      repository: repository(),
      log: (message, details) => log.warn('skill-doctor', message, { skill, ...details }),
    });
    if (reason !== undefined) await purgeSkillPaths(root, [folder]);
    return reason;
  }
}
