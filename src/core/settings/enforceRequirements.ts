// Puts in the configuration what the company decides, before anything reads or saves it. What people had chosen there is
// remembered and stays in their file, so that it is back as soon as the company no longer decides.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { isRecord } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { PutBack } from '../accounts/companyRules.ts';
import { deleteByPath, dotted, getByPath, setByPath } from '../governance/configPaths.ts';
import { connectReplacedProfiles, isStillDecided, profilesOf } from './governedProfiles.ts';
import type { OpenSettings } from './userSettings.ts';

/** By place. */
export type OwnChoices = Map<string, PutBack>;

type Governed = Pick<
  OpenSettings,
  'appConfig' | 'baselineUserOverrides' | 'company' | 'governance' | 'log' | 'ownChoices'
>;

/** One message for each choice that doesn't hold. Never fails: without an answer nothing was put back. */
export function enforceConfigRequirements(settings: Governed, stage: string): readonly string[] {
  const { appConfig, baselineUserOverrides, company, log, ownChoices } = settings;
  try {
    const ownProfiles = structuredClone(profilesOf(appConfig));
    const changes = [...company.enforce(appConfig)];
    const replaced = connectReplacedProfiles(appConfig, ownProfiles, baselineUserOverrides);
    // What the company decides of them stands above what belongs to the provider.
    if (replaced.length > 0)
      changes.push(...replaced, ...company.enforce(appConfig).map(({ message: _, ...again }) => again));
    // What somebody tries to change in spite of the company is no choice to keep.
    if (stage !== 'save') for (const change of changes) ownChoices.set(JSON.stringify(change.path), change);
    const messages = changes.flatMap(({ message }) => message ?? []);
    for (const message of messages) log.warn('config', message, { stage });
    return messages;
  } catch (error) {
    log.warn('config', `应用企业策略失败: ${messageOf(error)}`, { stage });
    return [];
  }
}

/** The configuration as it would be without the company. */
export function withOwnChoices({ appConfig, ownChoices }: Pick<Governed, 'appConfig' | 'ownChoices'>): AppConfig {
  if (ownChoices.size === 0) return appConfig;
  const own = structuredClone(appConfig);
  putChoicesInto(own, ownChoices);
  return own;
}

function putChoicesInto(appConfig: AppConfig, ownChoices: OwnChoices): void {
  for (const { path, before, after } of [...ownChoices.values()].reverse()) {
    // Something else that the company allows may have been chosen since.
    if (!isStillDecided(path, getByPath(appConfig, path), after)) continue;
    if (before === undefined) deleteByPath(appConfig, path);
    else setByPath(appConfig, path, structuredClone(before));
  }
}

/** Takes out of the configuration what the company decided. */
export function withdrawRequirements({ appConfig, governance, ownChoices }: Governed): void {
  putChoicesInto(appConfig, ownChoices);
  for (const { path, before, message } of ownChoices.values()) {
    if (!isRecord(before)) governance?.origins.set(dotted(path), message ? 'user' : 'default');
  }
  ownChoices.clear();
}

/** Fails when the company doesn't allow the change. */
export function assertChangeAllowed({ appConfig, company }: Governed, changes: AppConfig): void {
  const refused = company.refusedChanges(appConfig, { ...appConfig, ...changes });
  if (refused.length === 0) return;
  throw new CodedError('GOVERNANCE_LOCKED', t('模型配置不符合企业策略：{paths}', { paths: refused.join(', ') }));
}
