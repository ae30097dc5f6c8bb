// Signing in with a connector's service: its page opens in the person's own browser.

import { shallowReactive } from 'vue';
import { quorvane } from '../bridge.ts';
import { succeeds, tell } from '../notices.ts';

const open = shallowReactive(new Set<string>());

/** A page waits for somebody to sign in there. */
export const signingIn: ReadonlySet<string> = open;

/** Whether somebody has signed in. Whoever closed the page before gets it again. */
export async function signIn(connectorId: string): Promise<boolean> {
  const { reopenSignIn, signIn: openPage } = quorvane.connectors;
  if (open.has(connectorId)) {
    await succeeds(reopenSignIn(connectorId).then(({ message }) => message && tell(message)));
    return false;
  }
  open.add(connectorId);
  let isSignedIn = false;
  await succeeds(
    openPage(connectorId).then(({ message, ok }) => {
      if (message) tell(message);
      isSignedIn = ok;
    }),
  );
  open.delete(connectorId);
  return isSignedIn;
}
