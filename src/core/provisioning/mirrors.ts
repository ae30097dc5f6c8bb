// Public places of packages and models are slow or out of reach from some networks. Children of this process (package
// tools, downloads, the agent) are pointed to mirrors of them, by variables that they inherit. What the user set stays.

import type { Log } from '../../base/log/log.ts';
import type { Environment } from '../../base/processes/environment.ts';
import { HUBS } from './models/sources.ts';

/** The official index and two mirrors of it, the better one first. */
export const PACKAGE_INDEXES = {
  official: 'https://pypi.org/simple/',
  mirrors: ['https://pypi.tuna.tsinghua.edu.cn/simple/', 'https://mirrors.aliyun.com/pypi/simple/'],
} as const;

const [firstIndex, secondIndex] = PACKAGE_INDEXES.mirrors;
const SCRIPT_PACKAGES = 'https://registry.npmmirror.com';
const BINARIES = 'https://npmmirror.com/mirrors';
const RUST = 'https://rsproxy.cn';

/** All that decide where a child gets Python packages and interpreters. */
export const PY_INDEX_ENV_KEYS = [
  'UV_INDEX',
  'UV_INDEX_URL',
  'UV_DEFAULT_INDEX',
  'UV_EXTRA_INDEX_URL',
  'PIP_INDEX_URL',
  'PIP_EXTRA_INDEX_URL',
  'UV_PYTHON_INSTALL_MIRROR',
] as const;

/** One of these says that the user has chosen where uv looks. */
const uvIndexKeys = ['UV_INDEX', 'UV_INDEX_URL', 'UV_DEFAULT_INDEX', 'UV_EXTRA_INDEX_URL'] as const;
/** It tries the mirrors and keeps the official index as its last resort. */
const uvIndexes = { UV_INDEX: `${firstIndex} ${secondIndex}`, UV_DEFAULT_INDEX: PACKAGE_INDEXES.official };

const mirrors: Readonly<Record<string, string>> = {
  PIP_INDEX_URL: firstIndex,
  PIP_EXTRA_INDEX_URL: secondIndex,
  UV_PYTHON_INSTALL_MIRROR: 'https://mirror.nju.edu.cn/github-release/astral-sh/python-build-standalone',
  HF_ENDPOINT: HUBS.mirror,
  HUGGINGFACE_ENDPOINT: HUBS.mirror,
  PLAYWRIGHT_DOWNLOAD_HOST: 'https://cdn.npmmirror.com/binaries/playwright',
  npm_config_registry: SCRIPT_PACKAGES,
  NPM_CONFIG_REGISTRY: SCRIPT_PACKAGES,
  NODEJS_ORG_MIRROR: `${BINARIES}/node`,
  NODE_MIRROR: `${BINARIES}/node`,
  npm_config_disturl: `${BINARIES}/node`,
  ELECTRON_MIRROR: `${BINARIES}/electron/`,
  ELECTRON_BUILDER_BINARIES_MIRROR: `${BINARIES}/electron-builder-binaries/`,
  GOPROXY: 'https://goproxy.cn,direct',
  RUSTUP_DIST_SERVER: RUST,
  RUSTUP_UPDATE_ROOT: `${RUST}/rustup`,
};

const told = ['UV_INDEX', 'UV_DEFAULT_INDEX', 'HF_ENDPOINT', 'npm_config_registry', 'PLAYWRIGHT_DOWNLOAD_HOST'];

/** Once, before the first child starts. */
export function applyCnMirrorEnvRuntime(log?: Pick<Log, 'info'>, env: Environment = process.env): void {
  if (env.QUORVANE_DISABLE_CN_MIRRORS === '1') {
    log?.info('cn-mirrors', 'QUORVANE_DISABLE_CN_MIRRORS=1 → 跳过运行时注入');
    return;
  }
  const wanted = { ...(uvIndexKeys.every((key) => !env[key]) && uvIndexes), ...mirrors };
  const ofTheUser = [...new Set([...uvIndexKeys, ...Object.keys(mirrors)])].filter((key) => env[key]);
  for (const [key, value] of Object.entries(wanted)) env[key] ||= value;
  log?.info('cn-mirrors', '运行时镜像 env 已注入（子进程自动继承）', {
    ...Object.fromEntries(told.map((key) => [key, env[key]])),
    overridden_by_user: ofTheUser,
  });
}
