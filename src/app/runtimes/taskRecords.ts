// The records of tasks, for whatever starts or ends one, and their way to the vendor's service.

import { getBrand } from '../../base/brand/current.ts';
import { isPrivateHost } from '../../base/egressGuard.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { codeVersion } from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { openTelemetryClient, type TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import { registerTelemetryHandlers } from '../../core/telemetry/tasks/commands.ts';
import { telemetryIdentity } from '../../core/telemetry/tasks/identity.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export function openTaskRecords(needs: RuntimeNeeds): { readonly taskRecords: TelemetryClient | undefined } {
  const taskRecords = openClient(needs);
  registerTelemetryHandlers(needs.handlers, taskRecords);
  if (!taskRecords) return { taskRecords };
  // What runs then stays open: it was broken off.
  onAppWillQuit('task-records', () => taskRecords.stop());
  taskRecords.start();
  return { taskRecords };
}

/** Nothing without a database: then nobody records anything. */
function openClient({ account, desktop, offline, scope }: RuntimeNeeds): TelemetryClient | undefined {
  const { host, installation, log } = desktop;
  const { serviceAuth } = account;
  const told = new Set<string>();
  try {
    return openTelemetryClient({
      directory: scope.devicePath('telemetry'),
      source: {
        environment: installation.isPackagedApp ? 'production' : 'development',
        appVersion: codeVersion(installation),
        os: process.platform,
        edition: getBrand()?.id ?? (offline ? 'offline' : 'default'),
      },
      // The offline edition tells nobody outside of the company's network.
      baseUrl: () => {
        const address = serviceAuth.getApiBaseUrl();
        const isWithinReach = !offline || isPrivateHost(URL.parse(address)?.hostname ?? '', offline().hosts);
        return isWithinReach ? address : '';
      },
      identity: () => telemetryIdentity(serviceAuth),
      fetch: host.system.fetch,
      warn: (code) => {
        if (!told.has(code)) log.warn('telemetry', '任务记录遇到问题', { code });
        told.add(code);
      },
    });
  } catch (error) {
    log.warn('telemetry', '任务记录无法打开，任务照常进行但不再记录', { error: messageOf(error) });
    return undefined;
  }
}
