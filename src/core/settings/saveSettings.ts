// Saves the account's settings to its own file: what the company decides is put back first, keys are sealed, and every
// change is audited. After a sign-out, changes stay in memory.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { type AuditEntry, audit } from '../../base/log/auditTrail.ts';
import { record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { DEFAULT_PERSIST_KEYS } from '../accounts/accountReset.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { getByPath } from '../governance/configPaths.ts';
import { BRAIN_MANAGED_SUBKEYS, type SaveReport, saveOverridesFile } from '../models/settings/overridesFile.ts';
import { changedPaths } from './changedPaths.ts';
import { enforceConfigRequirements, withOwnChoices } from './enforceRequirements.ts';
import { USER_CONFIG_OVERRIDES_FILE } from './mergeSettings.ts';
import { dropPlatformAddress } from './publicAddresses.ts';
import { encryptSensitiveFieldsInPayload } from './sealedSettings.ts';
import type { OpenSettings } from './userSettings.ts';

/**
 * Reduces the live configuration to what may be persisted, seals a copy of it for the file and
 * keeps the plain form as the snapshot for the next comparison. The difference between two
 * snapshots yields the dotted names that go to the audit trail and to the record of origins. One
 * entry point throws on failure, the other wraps it and carries on. The merge in mergeSettings.ts
 * takes its snapshot through the same savedForm, so both sides of the comparison have the same
 * shape.
 */
const MAX_SUBJECT = 500;

/** A failure is logged, audited and thrown; the file is then as it was. */
export function writeUserConfigOverrides(settings: OpenSettings): void {
  // Checked before the company's rules, so a change made after sign-out is neither enforced nor
  // audited here.
  if (settings.accountConfigClearedByLogout) {
    settings.log.info('config', '已登出：本机配置只改内存，不写回账号文件');
    return;
  }
  // At the stage 'save', enforcement doesn't add to ownChoices, so a refused value isn't
  // remembered as the user's own. The save goes on with the values put back.
  const reverted = enforceConfigRequirements(settings, 'save');
  if (reverted.length > 0) {
    auditChange({ result: 'deny', subject: reverted.join('; ').slice(0, MAX_SUBJECT), source: 'requirements' });
  }
  try {
    const changed = writeFile(settings);
    // The file is written even when nothing differs; only the audit entry is left out.
    if (changed.length > 0) auditChange({ result: 'ok', subject: changed.join(', '), source: 'user' });
  } catch (error) {
    settings.log.warn('config', `保存用户配置覆盖失败: ${messageOf(error)}`);
    auditChange({ result: 'fail', reason: messageOf(error) });
    throw error;
  }
}

export function saveUserConfigOverrides(settings: OpenSettings): void {
  try {
    writeUserConfigOverrides(settings);
  } catch {
    // logged and audited already
  }
}

const auditChange = (entry: Partial<AuditEntry>) => audit({ actor: 'user', action: 'config.change', ...entry });

/** Gives the names of the settings that changed. */
function writeFile(settings: OpenSettings): readonly string[] {
  const { log, scope, sealedFields } = settings;
  const path = scope.accountPath(USER_CONFIG_OVERRIDES_FILE);
  if (settings.isFileUnread) {
    const message = t('暂时无法读取 {path}，为避免覆盖原有内容，这次修改没有保存', {
      path: USER_CONFIG_OVERRIDES_FILE,
    });
    // Thrown inside the caller's try, so the refusal is logged and audited as a failed change.
    throw new CodedError('STATE_FILE_UNREADABLE', message);
  }
  const values = savedForm(settings);
  // Sealing replaces strings in place. The clone keeps values plain, so that snapshots are
  // compared by their real content and not in sealed form.
  const payload = structuredClone(values);
  encryptSensitiveFieldsInPayload(payload, sealedFields);
  const warn = (warning: string) => log.warn('config', warning);
  reportKeptKeys(settings, saveOverridesFile(path, payload, DEFAULT_PERSIST_KEYS, warn));
  // Gives names without values, so no key reaches the audit trail: a model changed from "a" to "b"
  // in the default profile appears as brain.profiles.default.model.
  const changed = changedPaths(settings.lastSaved, values);
  // Moved forward only after the file was written. If writing throws, the old snapshot stays and
  // the next successful save still reports these changes.
  settings.lastSaved = values;
  noteOrigins(settings, changed);
  return changed;
}

function noteOrigins({ appConfig, governance }: OpenSettings, changed: readonly string[]): void {
  for (const path of changed) {
    const isThere = getByPath(appConfig, path.split('.')) !== undefined;
    // A removed setting has no value and keeps its recorded origin. One that the company decides
    // stays marked as 'requirements', even if the user's own choice beneath it changed.
    if (isThere && governance?.origins.get(path) !== 'requirements') governance?.origins.set(path, 'user');
  }
}

/** What of the configuration belongs into the file, its keys still in the clear. */
export function savedForm(settings: Pick<OpenSettings, 'appConfig' | 'models' | 'ownChoices'>): AppConfig {
  const { models } = settings;
  // Without own choices, withOwnChoices returns the live object itself. The copy made by
  // persistedSettings is what lets the next two steps delete fields without touching the
  // configuration in use.
  const values = persistedSettings(withOwnChoices(settings));
  models?.stripOAuthManagedCredentials?.(values);
  dropPlatformAddress(values);
  return values;
}

/** Copies; what is absent or empty is left out. */
function persistedSettings(appConfig: AppConfig): AppConfig {
  const managed = Object.entries(record(appConfig.brain)).filter(([key]) => BRAIN_MANAGED_SUBKEYS.includes(key));
  const values: AppConfig = { ...appConfig, brain: Object.fromEntries(managed) };
  const filled = DEFAULT_PERSIST_KEYS.map((key) => [key, values[key]] as const).filter(([, value]) => !isEmpty(value));
  // The round trip through JSON makes a deep copy and drops nested undefined members, as the file
  // would.
  return JSON.parse(JSON.stringify(Object.fromEntries(filled)));
}

/**
 * Empty arrays and records count as empty, but false, 0 and '' don't: a switch turned off or a
 * cleared text is still saved.
 */
const isEmpty = (value: unknown): boolean =>
  value === undefined || value === null || (typeof value === 'object' && Object.keys(value).length === 0);

/** Settings outside our list are reported when they are other ones than last time. */
function reportKeptKeys(settings: OpenSettings, { preservedKeys, preservedBrainKeys, skippedKeys }: SaveReport): void {
  const { governance, log } = settings;
  const kept = [...preservedKeys, ...preservedBrainKeys.map((key) => `brain.${key}`)];
  governance?.setUnlistedUserKeys(kept);
  // Sorting makes the order irrelevant: b,a and a,b both become "a,b" and cause no second warning.
  const sorted = [...kept].sort().join(',');
  if (sorted !== settings.lastPreservedUnlistedKey) {
    // Updated even when no key is left, so a key that disappears and comes back is reported again.
    settings.lastPreservedUnlistedKey = sorted;
    if (kept.length > 0) {
      const names = kept.join(', ');
      log.warn('config', `本机配置覆盖里这些键不在白名单内，已原样保留（仍生效，建议改由企业策略管理）：${names}`);
    }
  }
  if (skippedKeys.length > 0) {
    log.warn('config', `本机配置覆盖里这些键名不安全，未写回：${skippedKeys.join(', ')}`);
  }
}
