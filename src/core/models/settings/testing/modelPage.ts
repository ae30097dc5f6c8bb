// The settings page for models over real files in a new home; the runtime only notes what it is told.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { silentLog } from '../../../../base/log/log.ts';
import { workQueue } from '../../../../base/workQueue.ts';
import { openRegistry } from '../../../../bridge/testing/askAsPage.ts';
import type { AppConfig } from '../../../accounts/appConfig.ts';
import { ModelRegistry } from '../../catalog/registry.ts';
import { type ModelCommandNeeds, registerModelHandlers } from '../commands.ts';

/**
 * Made when the module loads and shared by all pages of a test process; each page gets its own
 * agent folder inside.
 */
export const folder = mkdtempSync(join(tmpdir(), 'models-'));
// Claude Code's settings lie in the user's home.
process.env.HOME = folder;
// Node takes the home from `HOME` on Unix and from `USERPROFILE` on Windows, so both are set, or a
// test could touch the real one.
process.env.USERPROFILE = folder;
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * `neighbours` is spread last, so a test can replace any of the defaults. One that brings its own
 * `runtimeBridge` or `applyModelRuntimeChange` has to do its own noting, as `told` is filled by
 * the defaults only.
 */
export function modelNeeds(appConfig: AppConfig = {}, neighbours: Partial<ModelCommandNeeds> = {}) {
  const agentHome = mkdtempSync(join(folder, 'agent-'));
  const told: unknown[] = [];
  const needs: ModelCommandNeeds = {
    appConfig,
    modelRegistry: new ModelRegistry(appConfig),
    // Overrides are not written to disk.
    writeUserConfigOverrides: () => {},
    agentHome: () => agentHome,
    runtimeBridge: {
      isReady: () => true,
      postProviderCredentials: async (provider, apiKey, baseUrl) => {
        told.push({ provider, apiKey, baseUrl });
        return { id: provider, apiKeySet: true };
      },
      invalidateProvidersCache: () => {},
    },
    isOfflineEdition: () => false,
    applyModelRuntimeChange: async (reason, { afterInboundWrite, ...options }) => {
      // Runs before the change itself is noted, so after saving a key `told` has the posted
      // credentials first and then the reason with its options.
      await afterInboundWrite?.();
      told.push([reason, options]);
    },
    getLegacyMacCredentialInfo: () => ({ providers: [] }),
    requireLocalIdentity: async () => ({ ok: true, method: 'confirm' }),
    oneAtATime: workQueue(),
    log: silentLog,
    ...neighbours,
  };
  return { needs, agentHome, appConfig, told };
}

/**
 * `needs` is held back; tests act through `ask` and look at the results in `appConfig`,
 * `agentHome` and `told`.
 */
export function openModelPage(appConfig?: AppConfig, neighbours?: Partial<ModelCommandNeeds>) {
  const { needs, ...opened } = modelNeeds(appConfig, neighbours);
  const { registry, ask } = openRegistry();
  registerModelHandlers(registry, needs);
  return { ask, ...opened };
}
