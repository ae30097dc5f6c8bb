// Puts back in the configuration what the company decides, before anything reads or saves it.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { CompanyRules } from '../accounts/companyRules.ts';

interface Governed {
  readonly appConfig: AppConfig;
  readonly company: Pick<CompanyRules, 'enforce'>;
  readonly log: Log;
}

/** One message for each setting put back. Never fails: without an answer nothing was put back. */
export function enforceConfigRequirements({ appConfig, company, log }: Governed, stage: string): readonly string[] {
  try {
    const messages = company.enforce(appConfig);
    for (const message of messages) log.warn('config', message, { stage });
    return messages;
  } catch (error) {
    log.warn('config', `应用企业策略失败: ${messageOf(error)}`, { stage });
    return [];
  }
}
