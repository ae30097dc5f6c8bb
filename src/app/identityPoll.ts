// Asks the account service now and then who the signed-in user is, more often while somebody looks at the window, so that
// a changed role or team takes effect without a new sign-in. The machine's place in the cluster follows at each tick.

import type { ServiceAuth } from '../core/accounts/service/serviceAuth.ts';
import type { ClusterIdentity } from './clusterIdentity.ts';
import type { MainWindow } from './mainWindow/mainWindow.ts';

const TICK_MS = 30_000;
const ACTIVE_PAUSE_MS = 60_000;
const IDLE_PAUSE_MS = 5 * 60_000;

export interface IdentityPollNeeds {
  readonly serviceAuth: Pick<ServiceAuth, 'readSession' | 'fetchMe'>;
  readonly mainWindow: Pick<MainWindow, 'current'>;
  readonly clusterIdentity: Pick<ClusterIdentity, 'follow'>;
}

/** The timer keeps no process alive. `now` never goes back, as the computer's clock may. */
export function startIdentityPoll(needs: IdentityPollNeeds, now = () => performance.now()): void {
  const { serviceAuth, mainWindow, clusterIdentity } = needs;
  let lastPollAt = Number.NEGATIVE_INFINITY;
  const poll = () => {
    const pause = mainWindow.current()?.state.visible ? ACTIVE_PAUSE_MS : IDLE_PAUSE_MS;
    if (!serviceAuth.readSession() || now() - lastPollAt < pause) return;
    lastPollAt = now();
    void serviceAuth.fetchMe(); // it never fails; the next tick asks again
  };
  const follow = () => clusterIdentity.follow(serviceAuth.readSession()?.user);
  follow();
  setInterval(() => {
    poll();
    follow();
  }, TICK_MS).unref();
}
