// The one road to models of a white-label edition: the brand's own channel on the billing service, reached with the key of
// whoever is signed in. An edition without a brand has no such object.

import type { BrandChannelErrorKind } from '../../../bridge/brandChannelErrors.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import { connectOperations } from './connect.ts';
import { creditOperations } from './credits.ts';
import { brandChannelFailure, failureMessage } from './failures.ts';
import { profileOperations } from './profile.ts';
import { type ChannelBrand, ChannelState } from './state.ts';

export type BrandChannel = ReturnType<typeof openBrandChannel>;

export function openBrandChannel(brand: ChannelBrand, client: ServiceAuth, now: () => number = Date.now) {
  const state = new ChannelState(brand, client.getTokenWebBaseUrl());
  const connecting = connectOperations(state, client, now);
  return {
    ...connecting,
    ...profileOperations(state),
    credits: creditOperations(state, client),
    brandChannelStatus: (isSignedIn?: boolean) => state.status(isSignedIn),

    /** Why nobody can chat; nothing when they can. */
    problem: () => (state.isReady ? undefined : state.unavailableMessage()),

    /** Why a model gave no reply; nothing when the channel has no part in it. A key that has expired is replaced by then. */
    classifyBrandChannelError(failure: string, status?: number) {
      const found = brandChannelFailure(failure, state.name, status);
      if (found?.kind === 'reconnect') void connecting.reconnectAfterRefusal();
      return found;
    },

    failureMessage: (kind: BrandChannelErrorKind) => failureMessage(kind, state.name),

    /** Whoever signs out takes the key along. */
    forgetAccount: () => state.disconnected(),
  };
}
