// The configuration as it comes with the application. It names the vendor's addresses by variables, so that they follow
// from the one place that knows them.

import { mainSiteUrl, resolveRelayBaseUrl } from '../accounts/cloudAddresses.ts';
import { type ConfigFiles, loadConfigTracked } from '../governance/layers.ts';

/** Fails when the installation lacks the file. */
export const loadShippedConfig = (files: Omit<ConfigFiles, 'pathVars'>) =>
  loadConfigTracked({
    ...files,
    pathVars: { accountService: mainSiteUrl(), modelRelay: resolveRelayBaseUrl() },
  });
