// The company's policy for this computer, as an administrator placed it: a file and, on a Mac, managed preferences.

import { userInfo } from 'node:os';
import { getBrand } from '../../base/brand/current.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import { Governance } from '../../core/governance/governance.ts';
import type { Origins } from '../../core/governance/layers.ts';
import { loadMacManagedRequirements } from '../../core/governance/managedPreferences.ts';
import { mergePolicyLayer } from '../../core/governance/mergeLayers.ts';
import { warnPolicyFileProblems } from '../../core/governance/problems.ts';
import { loadRequirements } from '../../core/governance/requirements.ts';
import type { Desktop } from '../desktop.ts';

/** The configuration is taken as it was shipped: what the company locks returns to it. */
export function openGovernance(
  { installation, log }: Pick<Desktop, 'installation' | 'log'>,
  { config, origins }: { readonly config: AppConfig; readonly origins: Origins },
): Governance {
  const file = loadRequirements({ allowEnvOverride: !installation.isPackagedApp });
  const managed =
    process.platform === 'darwin'
      ? loadMacManagedRequirements({ bundleId: getBrand()?.appId || DEFAULT_BUNDLE_ID, user: userInfo().username })
      : { requirements: undefined, issues: [] };
  const merged = mergePolicyLayer(managed.requirements, file.requirements);
  const issues = [...managed.issues, ...file.issues, ...merged.issues];
  warnPolicyFileProblems(log, issues);
  return new Governance({ origins, requirements: merged.requirements, issues, baselineConfig: config });
}

const DEFAULT_BUNDLE_ID = 'com.quorvane.yelvo-app';
