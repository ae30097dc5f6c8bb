// Makes the agent's settings whole again while the application runs. What the user has chosen in the application comes back
// at once, the rest with the next start.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import { readQuorvaneConfigDocument } from '../models/agentHome/configFile.ts';
import { repairConfigYamlFile } from '../models/agentHome/repair.ts';
import type { MendedSettings } from './ladder.ts';

export interface SettingsNeeds {
  readonly agentHome: string;
  /** From what the application knows. */
  readonly writeModel: () => Promise<unknown>;
  readonly log: Log;
}

export async function mendSettings({ agentHome, log, writeModel }: SettingsNeeds): Promise<MendedSettings> {
  const { repaired, ...done } = repairConfigYamlFile(agentHome, log);
  // Each start writes something into it.
  const isEmpty = !repaired && Object.keys(readQuorvaneConfigDocument(agentHome) ?? { unreadable: true }).length === 0;
  if (!repaired && !isEmpty) return done;
  try {
    await writeModel();
  } catch (error) {
    log.warn('engine-repair', 'The repaired settings may lack the model', { error: messageOf(error) });
  }
  if (!isEmpty) return done;
  const notice = t('智能体配置文件 config.yaml 的内容丢失了，重启应用后会重新建立。你自己写在里面的设置需要重新添加。');
  return { actions: ['config.yaml was empty'], notice };
}
