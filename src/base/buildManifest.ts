// Reads `build-manifest.json`, which says what this build is: its brand, preset and region. Nobody else reads that file.
// A packaged build whose manifest can't be parsed doesn't start.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from './codedError.ts';
import type { Log } from './log/log.ts';
import { record, text } from './loose.ts';
import { t } from './texts/translate.ts';

export type BuildRegion = 'intl' | 'cn';

export interface BuildManifest {
  /** The record of a white-label edition, still to be normalised. */
  readonly brand: unknown;
  readonly preset: string | null;
  readonly region: BuildRegion | undefined;
  /** By which the vendor's service signs company policies: base64url of an Ed25519 public key. */
  readonly policyKey: string;
  /** 64 hex digits; downloaded code must be made for them. Empty: this build takes none. */
  readonly shellAbi: string;
  /** Names and certificates by which a new version of the application is known to be ours. */
  readonly maker: { readonly publisher: string; readonly certificate: string; readonly team: string };
  readonly bundledRoles: unknown;
  readonly bundledComponents: unknown;
}

const manifestPath = (resourcesPath: string): string => join(resourcesPath, 'build-manifest.json');

/** Throws when the file is missing or isn't JSON. */
export function readBuildManifest(resourcesPath: string): BuildManifest {
  const file = record(JSON.parse(readFileSync(manifestPath(resourcesPath), 'utf8')));
  const { brand, preset, region, policyKey, shellAbi, bundledRoles, bundledComponents } = file;
  const { publisher, certificate, team } = record(file.maker);
  return {
    brand,
    preset: typeof preset === 'string' && preset !== '' ? preset : null,
    region: region === 'intl' || region === 'cn' ? region : undefined,
    policyKey: text(policyKey),
    shellAbi: text(shellAbi),
    maker: { publisher: text(publisher), certificate: text(certificate), team: text(team) },
    bundledRoles,
    bundledComponents,
  };
}

export interface ManifestCheck {
  readonly resourcesPath: string;
  readonly isPackaged: boolean;
  readonly log: Log;
}

/** Nothing for a development run without a manifest that can be read. */
export function validateBuildManifest(check: ManifestCheck): BuildManifest | undefined {
  const { resourcesPath, isPackaged, log } = check;
  if (!existsSync(manifestPath(resourcesPath))) {
    log.warn('startup', 'build-manifest.json 不存在，跳过校验（仅限开发运行）');
    return undefined;
  }
  try {
    const manifest = readBuildManifest(resourcesPath);
    const { region, bundledRoles, bundledComponents } = manifest;
    log.info('startup', 'build-manifest 校验通过', { region, roles: bundledRoles, components: bundledComponents });
    return manifest;
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    log.error('startup', `build-manifest 校验失败: ${reason}`);
    if (!isPackaged) return undefined;
    const message = t('build-manifest 校验失败，应用无法安全启动: {p0}', { p0: reason });
    throw new CodedError('BUILD_MANIFEST_INVALID', message, { cause: error });
  }
}
