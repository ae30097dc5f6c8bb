// The configuration as it comes with the application. It names the vendor's addresses by variables, so that they follow
// from the one place that knows them.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppConfig } from '../accounts/appConfig.ts';
import { mainSiteUrl, resolveRelayBaseUrl } from '../accounts/cloudAddresses.ts';

/** Fails when the installation lacks the file. */
export function loadShippedConfig(configFolder: string): AppConfig {
  const variables: Readonly<Record<string, string>> = {
    accountService: mainSiteUrl(),
    modelRelay: resolveRelayBaseUrl(),
  };
  const resolve = (_key: string, value: unknown) =>
    typeof value === 'string' ? value.replace(/\$\{(\w+)\}/g, (whole, name) => variables[name] ?? whole) : value;
  return JSON.parse(readFileSync(join(configFolder, 'default.json'), 'utf8'), resolve);
}
