// The home of the account's agent, fit to be used: its settings can be read, name a model if one was ever set, and hold
// what suits a desktop. Done before anything of the agent starts.

import { join } from 'node:path';
import { ensureBrandSoul } from '../../base/brand/soulFile.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { removeAbandonedWrites } from '../../base/files/abandonedWrites.ts';
import { TOOL_OUTPUT_CAP_GOVERNANCE_KEY } from '../../core/approvals/policyCommands.ts';
import { logAgentFilesTo, removeOldCopies } from '../../core/models/agentHome/configFile.ts';
import {
  DESKTOP_COMPRESSION_THRESHOLD,
  DESKTOP_MAX_TURNS,
  DESKTOP_RUN_BUDGET_SECONDS,
  ensureQuorvaneBackgroundReviewDefaults,
  ensureQuorvaneBrowserDefaults,
  ensureQuorvaneCompressionThreshold,
  ensureQuorvaneCronCleanDelivery,
  ensureQuorvaneDelegationConcurrencyFromEnv,
  ensureQuorvaneDesktopMaxTurns,
  ensureQuorvaneRunBudget,
  ensureQuorvaneToolMaxOutputChars,
  ensureQuorvaneToolOutputDefaults,
} from '../../core/models/agentHome/desktopDefaults.ts';
import { removeLeftQuestions } from '../../core/models/agentHome/leftQuestions.ts';
import { currentAgentHome } from '../../core/models/agentHome/location.ts';
import { healAgentModelConfig, recoverOrphanedModelConfig } from '../../core/models/agentHome/recovery.ts';
import { repairConfigYamlFile } from '../../core/models/agentHome/repair.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** Writes it if need be, and what the log says then. */
type AgentDefault = readonly [write: (home: string) => boolean, message: string, detail?: object];

/** What stands in the settings unless the user chose otherwise. */
const desktopDefaults: readonly AgentDefault[] = [
  [
    (home) => ensureQuorvaneRunBudget(home, DESKTOP_RUN_BUDGET_SECONDS),
    'config.yaml 已设回合运行预算',
    { seconds: DESKTOP_RUN_BUDGET_SECONDS },
  ],
  [ensureQuorvaneDelegationConcurrencyFromEnv, 'config.yaml 去掉并行委派默认上限 3，改由工作流名额决定'],
  [ensureQuorvaneBackgroundReviewDefaults, 'config.yaml 已默认关闭后台复盘提醒', { memoryNudge: 0, skillNudge: 0 }],
  [ensureQuorvaneBrowserDefaults, 'config.yaml 已补浏览器默认值（本地、可见）'],
  [ensureQuorvaneCronCleanDelivery, 'config.yaml 已关闭定时投递的英文页眉'],
  [(home) => ensureQuorvaneToolOutputDefaults(home), '已写入工具结果预算默认值（单条 4 万 / 单轮 12 万字符）'],
  [
    (home) => ensureQuorvaneCompressionThreshold(home),
    'config.yaml 已把压缩触发线调到 0.8',
    { threshold: DESKTOP_COMPRESSION_THRESHOLD },
  ],
  [
    (home) => ensureQuorvaneDesktopMaxTurns(home, DESKTOP_MAX_TURNS),
    'config.yaml 已设单轮迭代上限',
    { maxTurns: DESKTOP_MAX_TURNS },
  ],
];

/** Gives the home's place, which changes with the account. */
export function prepareAgentHome({ desktop: { log }, handlers, scope, settings }: RuntimeNeeds): () => string {
  const agentHome = () => currentAgentHome(settings.appConfig, scope);
  const home = agentHome();
  logAgentFilesTo(log);
  // They hold keys.
  for (const name of ['config.yaml', '.env']) removeAbandonedWrites(join(home, name));
  removeOldCopies(home);
  try {
    removeLeftQuestions(home);
  } catch (error) {
    log.warn('agent-home', 'Earlier questions to the agent could not be removed', { error: messageOf(error) });
  }
  const { notice = '' } = repairConfigYamlFile(home, log);
  handlers.handle('MODELS_REPAIR_NOTICE', () => notice);
  // What the application knows of the model is newer than any backup.
  healAgentModelConfig(settings.appConfig, home, log);
  recoverOrphanedModelConfig(home, scope.deviceRoot(), scope.getActiveAccountKey(), log);
  ensureBrandSoul(home);
  const { value: cap } = settings.governance.getGovernanceOverride(TOOL_OUTPUT_CAP_GOVERNANCE_KEY);
  const chars = typeof cap === 'number' ? cap : undefined;
  const companyCap: AgentDefault = [
    () => chars !== undefined && ensureQuorvaneToolMaxOutputChars(home, chars),
    '已按企业策略写入工具输出上限',
    { chars },
  ];
  for (const [write, message, detail] of [...desktopDefaults, companyCap]) {
    try {
      if (write(home)) log.info('config', message, detail);
    } catch (error) {
      log.warn('config', 'config.yaml 默认值写入失败（不阻塞启动）', { step: message, error: messageOf(error) });
    }
  }
  return agentHome;
}
