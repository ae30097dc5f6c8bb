// A packaged build that doesn't know what it is must not start: it could act under the wrong brand or rules.

import { type BuildManifest, validateBuildManifest } from '../../base/buildManifest.ts';
import type { Desktop } from '../desktop.ts';

export function checkBuild({ installation, log }: Pick<Desktop, 'installation' | 'log'>): BuildManifest | undefined {
  return validateBuildManifest({
    resourcesPath: installation.resourcesDir,
    isPackaged: installation.isPackagedApp,
    log,
  });
}
