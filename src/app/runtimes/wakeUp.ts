// The computer woke from sleep: pages hear that what they show may be old, and every engine is looked at again.

import { messageOf } from '../../base/errors/messageOf.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { EngineRegistry } from '../../core/engines/registry.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface WakeUpNeeds {
  readonly desktop: { readonly host: Pick<RuntimeNeeds['desktop']['host'], 'on'> } & Pick<
    RuntimeNeeds['desktop'],
    'log'
  >;
  readonly mainWindow: { readonly current: () => unknown };
  readonly engineRegistry: Pick<EngineRegistry, 'checkWithTimeout' | 'getAll'>;
}

/**
 * Only registers the listener, so it has to be called once; a second call would broadcast and
 * check twice after each wake.
 */
export function followWakeUps({ desktop: { host, log }, engineRegistry, mainWindow }: WakeUpNeeds): void {
  host.on('resume', async () => {
    log.info('system', '系统唤醒：开始重连状态广播 + 引擎健康复检');
    // Without a window there is nobody to tell, and the engines are left alone too.
    if (!mainWindow.current()) return;
    broadcast('SYSTEM_RESUMED', { at: Date.now() });
    try {
      // `map` starts all the checks at once, so a slow engine doesn't hold up the others. An
      // unhealthy engine is no error here: its message goes into the log.
      const looks = engineRegistry.getAll().map(async ({ engineId }) => {
        const { healthy, message } = await engineRegistry.checkWithTimeout(engineId);
        log.info('engine', `resume 健康复检 ${engineId}=${healthy ? 'healthy' : message}`);
      });
      // The first check that throws ends this wait with one warning, while the others run on. The
      // catch keeps the failure from leaving the listener as an unhandled rejection.
      await Promise.all(looks);
    } catch (error) {
      log.warn('engine', 'resume 健康复检失败', { error: messageOf(error) });
    }
  });
}
