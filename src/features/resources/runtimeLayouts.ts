// The agent's program can stand here in several forms, of which one is enough: what belongs to the others isn't missing.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { i18nKey, t } from '../../base/texts/translate.ts';
import { ALTERNATE_LAYOUT } from '../../bridge/vocabulary/resources.ts';
import type { Found } from './gateway.ts';

/**
 * `Layout` is taken from these keys, so a form added here must also get its paths in `places`, or
 * the types no longer fit.
 */
const NAMES = {
  launcher: i18nKey('AI 引擎启动器'),
  'venv-python': i18nKey('AI 引擎（开发环境）'),
  pyinstaller: i18nKey('AI 引擎程序'),
  'yelvo-api': i18nKey('AI 服务接口程序'),
  'embed-python': i18nKey('AI 引擎内置 Python'),
} as const;
type Layout = keyof typeof NAMES;

/** The first of these that is there makes the forms behind it superfluous. */
const SUPERFLUOUS: readonly (readonly [Layout, readonly Layout[]])[] = [
  ['venv-python', ['pyinstaller', 'yelvo-api', 'embed-python']],
  ['pyinstaller', ['venv-python', 'embed-python']],
  ['embed-python', ['venv-python', 'pyinstaller']],
];

export interface AgentPlace {
  /** The agent's folder in the installation. */
  readonly folder: string;
  readonly launcher: string;
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
}

export function runtimeEntries({ folder, launcher, platform = process.platform, arch = process.arch }: AgentPlace) {
  const isWindows = platform === 'win32';
  // One folder for each system and processor, such as `dist/win32-x64`. Both parts can be handed
  // in, so the paths don't have to be those of the running process.
  const dist = join(folder, 'dist', `${platform}-${arch}`);
  const service = 'quorvane-yelvo-api';
  const places: Readonly<Record<Layout, readonly string[]>> = {
    launcher: [launcher],
    'venv-python': [join(folder, '.venv', ...(isWindows ? ['Scripts', 'python.exe'] : ['bin', 'python']))],
    pyinstaller: (isWindows ? ['quorvane.exe', 'quorvane.cmd'] : ['quorvane']).map((name) => join(dist, name)),
    'yelvo-api': isWindows
      ? [join(dist, service, `${service}.cmd`), join(dist, `${service}.cmd`)]
      : [join(dist, service, service)],
    'embed-python': [join(dist, 'python', ...(isWindows ? ['python.exe'] : ['bin', 'python']))],
  };
  return markRuntimeLayouts(
    Object.entries(places).map(([id, paths]): Found => {
      // The order of the paths is the preference: on Windows `quorvane.exe` wins over
      // `quorvane.cmd` when both exist. All paths stay in `detail`, so a row without a location
      // still tells where was looked.
      const location = paths.find((path) => existsSync(path));
      return {
        ...{ id, name: runtimeDisplayName(id), available: location !== undefined, enabled: true, detail: { paths } },
        ...(location === undefined ? { reason: 'not_present' } : { location }),
      };
    }),
  );
}

/**
 * Only own keys count, so an id like `toString` comes back unchanged instead of reaching the
 * prototype.
 */
export const runtimeDisplayName = (id: string): string => (Object.hasOwn(NAMES, id) ? t(NAMES[id as Layout]) : id);

export function markRuntimeLayouts(rows: readonly Found[]): readonly Found[] {
  const isThere = (layout: string) => rows.some(({ id, available }) => id === layout && available);
  // The first entry whose form is there decides alone. With `pyinstaller` but no `venv-python`, a
  // missing `embed-python` becomes optional, while a missing `yelvo-api` keeps `not_present`. The
  // launcher stands in no list, so its row passes unchanged.
  const unused: readonly string[] = SUPERFLUOUS.find(([layout]) => isThere(layout))?.[1] ?? [];
  return rows.map((row) =>
    row.available || !unused.includes(row.id)
      ? row
      : { ...row, reason: ALTERNATE_LAYOUT, detail: { ...row.detail, optional: true } },
  );
}
