// The repair of the engine, as this window knows of it, and what people read about it.

import { shallowRef } from 'vue';
import { ENGINE_NOT_STARTED } from '../../src/base/errors/engineStart.ts';
import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type {
  EngineRepairState,
  RepairFailureReason,
  RepairStep,
  RestoreStage,
} from '../../src/bridge/requests/engineRepair.ts';
import { quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';

/**
 * Undefined until the first answer or report arrives.
 */
export const repairState = shallowRef<EngineRepairState>();

/**
 * Serves both the first answer and the later reports; each replaces the whole state.
 */
const take = (state: EngineRepairState) => {
  repairState.value = state;
};

/** Gives the function that ends it. */
export function followRepair(): () => void {
  // Asks for the present state, because the listener below brings news only from now on.
  void succeeds(quorvane.engineRepair.state().then(take));
  return quorvane.engineRepair.onStatus(take);
}

/** Whatever was done before. */
export const repairNow = (source: string): Promise<boolean> =>
  succeeds(quorvane.engineRepair.run({ raw: ENGINE_NOT_STARTED, source, force: true }));

/**
 * These texts, like those in the two tables below, are keys that `wordsOf` translates when it is
 * called.
 */
const steps: Readonly<Record<RepairStep, string>> = {
  cleanup: i18nKey('正在结束残留的进程…'),
  probe: i18nKey('正在试着启动引擎…'),
  files: i18nKey('正在检查引擎的文件…'),
  retry: i18nKey('正在换一种方式启动…'),
  diagnose: i18nKey('正在查找是什么阻止了它…'),
  fallback: i18nKey('正在看能否换用其他引擎…'),
};
/**
 * `t` puts the rounded number in place of {percent}.
 */
const stages: Readonly<Record<RestoreStage, string>> = {
  download: i18nKey('正在下载引擎的文件：{percent}%'),
  install: i18nKey('正在安装引擎的文件：{percent}%'),
  verify: i18nKey('正在校验引擎的文件：{percent}%'),
};
const failures: Readonly<Record<RepairFailureReason, string>> = {
  network: i18nKey('没能下载引擎的文件。请检查网络。'),
  blocked: i18nKey('系统或安全软件阻止了引擎启动。请把应用加入安全软件的信任区，然后再修复一次。'),
  disk: i18nKey('磁盘空间不足。请清出一些空间，然后再修复一次。'),
  permission: i18nKey('应用不能改动引擎的文件。请关闭可能占用它们的程序，然后再修复一次。'),
  damaged: i18nKey('引擎的文件不完整，也没能恢复。请重新安装应用，你的数据会保留。'),
  persistent: i18nKey('引擎还是启动不了。请重启应用；若仍不行，请重新安装，你的数据会保留。'),
};

/**
 * The order of the cases decides. A repair under way hides an earlier outcome, and a needed
 * restart is told before a fallback engine. Without an outcome, the general sentence stands.
 */
export function wordsOf({ guidance, nextRetryAt, outcome, phase, percent, stage, step }: EngineRepairState): string {
  // A percentage of 0 still counts, as it is compared with undefined; 41.6 reads as 42. If the
  // stage or the percentage is missing, the step is named, or `probe` when there is none.
  if (phase === 'repairing')
    return stage && percent !== undefined
      ? t(stages[stage], { percent: Math.round(percent) })
      : t(steps[step ?? 'probe']);
  if (outcome?.kind === 'failed') {
    const retry = nextRetryAt ? t('联网后会自动再试。') : '';
    // Guidance that came with the state goes before the text for the reason. The filter drops an
    // empty retry sentence, so no blank trails behind.
    return [guidance || t(failures[outcome.reason]), retry].filter(Boolean).join(' ');
  }
  if (outcome?.restartRequired) return t('引擎修好了，重启应用后生效。');
  if (outcome?.fallbackEngine) return t('自带的引擎暂时启动不了，先由 {name} 代替。', { name: outcome.fallbackEngine });
  return outcome ? t('引擎可以正常工作。') : t('引擎启动不了时，应用会自己修复它。');
}
