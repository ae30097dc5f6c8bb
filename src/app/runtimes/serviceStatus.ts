// What follows from the state of the runtime service: the log tells it, windows see it warm up, and once it is ready the
// calls that need it begin with what they have to know.

import type { Log } from '../../base/log/log.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';

export function followServiceStatus(
  service: Pick<YelvoApiProc, 'on'>,
  bridge: Pick<YelvoApiBridge, 'warmProvidersCache'>,
  log: Pick<Log, 'info'>,
): void {
  service.on('status', ({ status, ...more }) => {
    log.info('yelvo-api', `[yelvo-api] status → ${status}`, more);
    if (status === 'ready') void bridge.warmProvidersCache();
  });
  service.on('warmup', (progress) => broadcast('YELVO_API_WARMUP', progress));
}
