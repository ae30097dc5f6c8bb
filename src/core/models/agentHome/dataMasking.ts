// Data masking: the agent hides what is sensitive from the providers of models. The user's choice stands in the agent's
// settings and in the application's own; neither is changed without the other.

import { isDeepStrictEqual } from 'node:util';
import { CodedError } from '../../../base/codedError.ts';
import { list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { writeQuorvaneConfigTopLevelBlock } from './blocks.ts';
import { readQuorvaneConfigDocument } from './configFile.ts';

export interface DataMaskingNeeds {
  readonly agentHome: () => string;
  readonly appConfig: AppConfig;
  /** Saves the application's settings; fails when it can't. */
  readonly writeUserConfigOverrides: () => void;
}

const BLOCK = 'data_masking';

/** Without terms, those that are there stay. */
export function syncDataMaskingPreference(home: string, enabled = false, terms?: readonly string[]): void {
  const before = readQuorvaneConfigDocument(home);
  if (!before) throw new CodedError('AGENT_CONFIG_UNREADABLE', t('运行时配置无法读取，数据脱敏设置未保存'));
  const block = { ...record(before[BLOCK]), enabled, llm_egress: enabled, ...(terms && { extra_terms: [...terms] }) };
  writeQuorvaneConfigTopLevelBlock(home, BLOCK, block);
  const written = record(readQuorvaneConfigDocument(home)?.[BLOCK]);
  if (written.enabled !== enabled || written.llm_egress !== enabled) {
    throw new CodedError('MASKING_NOT_WRITTEN', t('数据脱敏设置未写入运行时'));
  }
  if (terms && !isDeepStrictEqual(list(written.extra_terms), terms)) {
    throw new CodedError('MASKING_NOT_WRITTEN', t('自定义脱敏词未写入运行时'));
  }
}

export function saveDataMaskingPreference(needs: DataMaskingNeeds, enabled: boolean): void {
  saveBoth(needs, 'dataMaskingEnabled', enabled, () => syncDataMaskingPreference(needs.agentHome(), enabled));
}

/** Together with the switch as it stands. */
export function saveDataMaskingTerms(needs: DataMaskingNeeds, enabled: boolean, terms: readonly string[]): void {
  saveBoth(needs, 'dataMaskingTerms', [...terms], () => syncDataMaskingPreference(needs.agentHome(), enabled, terms));
}

/** When the application's settings can't be saved, the agent's are as they were. */
function saveBoth(
  { agentHome, appConfig, writeUserConfigOverrides }: DataMaskingNeeds,
  key: 'dataMaskingEnabled' | 'dataMaskingTerms',
  value: unknown,
  sync: () => void,
): void {
  const home = agentHome();
  const blockBefore = readQuorvaneConfigDocument(home)?.[BLOCK];
  const { [key]: valueBefore } = appConfig;
  sync();
  appConfig[key] = value;
  try {
    writeUserConfigOverrides();
  } catch (error) {
    if (valueBefore === undefined) delete appConfig[key];
    else appConfig[key] = valueBefore;
    writeQuorvaneConfigTopLevelBlock(home, BLOCK, blockBefore);
    throw error;
  }
}
