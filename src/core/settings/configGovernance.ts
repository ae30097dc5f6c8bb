// What the user's settings need of whoever governs the configuration: a company's rules, and the record of which layer
// each value came from.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { isRecord, type Loose, record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';

export interface ConfigGovernance {
  /** A copy of the configuration with the user's settings laid over it: records member by member, all else whole. */
  merge(base: Loose, overrides: Loose): AppConfig;
  /** Puts back what the company decides; one message for each setting put back. */
  enforceRequirements(appConfig: AppConfig): readonly string[];
  /** What the next change is measured by. */
  primeConfigFingerprint(values: Loose): void;
  /** The dotted names of what changed since. */
  diffConfigFingerprint(values: Loose): readonly string[];
  /** Settings in the user's file that nobody lists. */
  setUnlistedUserKeys(keys: readonly string[]): void;
}

/** Never fails: without an answer nothing was put back. */
export function enforceConfigRequirements(
  { appConfig, governance, log }: { appConfig: AppConfig; governance: ConfigGovernance; log: Log },
  stage: string,
): readonly string[] {
  try {
    const messages = governance.enforceRequirements(appConfig);
    for (const message of messages) log.warn('config', message, { stage });
    return messages;
  } catch (error) {
    log.warn('config', `应用企业策略失败: ${messageOf(error)}`, { stage });
    return [];
  }
}

/** Where no company decides anything. */
export const ungoverned: ConfigGovernance = {
  merge,
  enforceRequirements: () => [],
  primeConfigFingerprint: () => {},
  diffConfigFingerprint: () => [],
  setUnlistedUserKeys: () => {},
};

const forbiddenNames: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);
function merge(base: Loose, overrides: Loose): AppConfig {
  const merged: AppConfig = { ...base };
  for (const [key, value] of Object.entries(overrides)) {
    if (forbiddenNames.has(key) || value === undefined) continue;
    merged[key] = isRecord(value) ? merge(record(base[key]), value) : value;
  }
  return merged;
}
