// Reads the account's settings into the configuration that everybody holds. Whatever is wrong with the file, the
// application starts; what isn't understood stays in the file.

import { existsSync, readFileSync, rmSync } from 'node:fs';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { retryOnLock } from '../../base/files/lockRetry.ts';
import { type Loose, record } from '../../base/loose.ts';
import { DEFAULT_PERSIST_KEYS } from '../accounts/accountReset.ts';
import { BRAIN_MANAGED_SUBKEYS, parseOverrides } from '../models/settings/overridesFile.ts';
import { enforceConfigRequirements } from './enforceRequirements.ts';
import { layOver } from './layOver.ts';
import { addPublicAddresses } from './publicAddresses.ts';
import { savedForm } from './saveSettings.ts';
import { decryptSensitiveFieldsInRaw } from './sealedSettings.ts';
import type { OpenSettings } from './userSettings.ts';

/**
 * Loads the account's overrides file over the shared configuration object, then applies the
 * company's rules. A file still at device level is moved to the account's path first, so that the
 * read after it finds it. Merging builds a layered copy, completes its addresses, opens its sealed
 * fields and only then assigns it to the object in use. The unread flag and the snapshot left in
 * the settings here decide later whether saveSettings.ts may write and what it reports as changed.
 */
export const USER_CONFIG_OVERRIDES_FILE = 'app-config-overrides.json';
const KEYCHAIN_BACKUP_FILE = 'app-config-overrides.pre-local-crypto-backup.json';

export function mergeUserOverridesIntoAppConfig(settings: OpenSettings): void {
  const { log, scope } = settings;
  // While this flag is set, writeUserConfigOverrides returns without writing, so it has to fall
  // before a restored account can save again.
  settings.accountConfigClearedByLogout = false;
  settings.isFileUnread = false;
  const path = scope.accountPath(USER_CONFIG_OVERRIDES_FILE);
  takeOverDeviceFile(settings, path);
  try {
    if (existsSync(path)) mergeFile(settings, path);
  } catch (error) {
    log.warn('config', `加载用户配置覆盖失败: ${messageOf(error)}`);
  }
  // Outside the try, so the company's rules apply even when the file is absent or failed to load.
  enforceConfigRequirements(settings, 'user-overrides');
}

/** Older versions kept one file for all accounts. It goes only after the whole copy is in place. */
function takeOverDeviceFile({ log, scope }: OpenSettings, path: string): void {
  const devicePath = scope.devicePath(USER_CONFIG_OVERRIDES_FILE);
  // If both paths are the same, the copy followed by the removal would delete the only file. An
  // account file that exists wins over the device file.
  if (path === devicePath || existsSync(path) || !existsSync(devicePath)) return;
  try {
    writeFileAtomicSync(path, readFileSync(devicePath));
    rmSync(devicePath);
    log.info('config', '配置覆盖已从设备级迁移到当前账号目录（账号隔离）');
  } catch (error) {
    log.warn('config', `配置覆盖迁移失败（仍按账号级继续）: ${messageOf(error)}`);
  }
}

function mergeFile(settings: OpenSettings, path: string): void {
  const { appConfig, governance, log, sealedFields } = settings;
  const raw = readOverrides(settings, path);
  const unlisted = unlistedKeysOf(raw);
  // Sorted and joined just as reportKeptKeys does it, so the next save doesn't warn again about
  // the same keys.
  settings.lastPreservedUnlistedKey = [...unlisted].sort().join(',');
  governance?.setUnlistedUserKeys(unlisted);
  if (unlisted.length > 0) {
    log.warn('config', `本机配置覆盖里这些键不在白名单内（仍生效，建议改由企业策略管理）：${unlisted.join(', ')}`);
  }
  const configuration = layOver(appConfig, raw, governance?.origins);
  // Has to precede the unsealing: a profile's address goes into the host that is part of each
  // secret's field key.
  addPublicAddresses(configuration);
  const unreadBefore = sealedFields.legacyKeychainFields().length;
  decryptSensitiveFieldsInRaw(configuration, sealedFields);
  // Compares counts because earlier merges may have noted fields already: 2 before and 3 after
  // makes a backup, 2 and 2 doesn't.
  if (sealedFields.legacyKeychainFields().length > unreadBefore) backUpKeychainFile(settings, path);
  Object.assign(appConfig, configuration);
  // Must follow the assignment, since savedForm reads settings.appConfig. The next save is
  // compared with this snapshot.
  settings.lastSaved = savedForm(settings);
}

function readOverrides(settings: OpenSettings, path: string): Loose {
  // Raised before the read and lowered only after it succeeds: if the read throws, the flag stays
  // up and writeFile refuses to overwrite content that nobody has seen.
  settings.isFileUnread = true;
  const content = retryOnLock(() => readFileSync(path, 'utf8'));
  settings.isFileUnread = false;
  return parseOverrides(content) ?? {};
}

/** They take effect and stay in the file, but a save never changes them. */
function unlistedKeysOf(raw: Loose): string[] {
  const unlisted = (value: unknown, listed: readonly string[]) =>
    Object.keys(record(value)).filter((key) => !listed.includes(key));
  return [
    ...unlisted(raw, DEFAULT_PERSIST_KEYS),
    ...unlisted(raw.brain, BRAIN_MANAGED_SUBKEYS).map((key) => `brain.${key}`),
  ];
}

/** The file itself keeps these keys as well, so the settings count even without the copy. */
function backUpKeychainFile({ log, scope }: OpenSettings, path: string): void {
  const backup = scope.accountPath(KEYCHAIN_BACKUP_FILE);
  try {
    // A backup that exists is kept, so a later merge can't replace the first copy.
    if (!existsSync(backup)) writeFileAtomicSync(backup, readFileSync(path));
  } catch (error) {
    log.warn('config', `旧钥匙串加密字段的配置备份失败，请重新填写对应 API Key: ${messageOf(error)}`);
    // Leaves early because the message below says that the backup was made.
    return;
  }
  log.warn(
    'config',
    `检测到旧钥匙串加密字段：为避免系统密码弹窗，本次不读取；原配置已备份到 ${backup}，请重新填写对应 API Key`,
  );
}
