// The first start, for whoever opens the preview with ?installing: the download breaks off once, then all is well. With
// ?installing=fails it doesn't come through.

import type { RuntimeInstallState } from '../../src/bridge/requests/runtimeBoot.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Plays the first download as a series of states, kept in `state` and pushed as `runtime-boot`. It
 * runs by itself as soon as the function is called with `installing` in the address; otherwise the
 * state stays `checking`.
 */
const TOTAL_BYTES = 98_000_000;
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export function scriptedRuntimeBoot({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  const way = new URLSearchParams(location.search).get('installing');
  let state: RuntimeInstallState = { status: 'checking', bytesDownloaded: 0, totalBytes: TOTAL_BYTES, percent: 0 };
  const show = (changes: Partial<RuntimeInstallState>) => {
    state = { ...state, ...changes };
    push('runtime-boot', state);
  };
  const download = async (from: number, to: number) => {
    // Both ends are included: 0 to 42 makes 22 steps, about 2.2 seconds. At 42 percent, 41,160,000
    // bytes are shown.
    for (let percent = from; percent <= to; percent += 2) {
      await wait(100);
      show({ status: 'downloading', percent, bytesDownloaded: (percent * TOTAL_BYTES) / 100 });
    }
  };
  const play = async () => {
    await download(0, 42);
    if (way === 'fails') return show({ status: 'failed', error: '下载连接中断，请点击重试继续下载。' });
    for (let seconds = 5; seconds > 0; seconds--) {
      show({ retry: { attempt: 1, max: 4, seconds } });
      await wait(1000);
    }
    // Set as a whole and not through `show`, which merges and would keep the `retry` countdown in
    // all later states.
    state = { status: 'downloading', bytesDownloaded: 0, totalBytes: TOTAL_BYTES, percent: 42 };
    await download(42, 100);
    show({ status: 'ready' });
  };
  if (way !== null) void play();
  return {
    state: async () => state,
    retryNow: async () => false,
    cancel: async () => undefined,
    onState: hear('runtime-boot'),
  };
}
