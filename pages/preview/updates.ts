// A new version that is there as soon as somebody looks for it.

import type { UpdateChannel, UpdateStatus } from '../../src/bridge/requests/updates.ts';
import type { Surroundings } from './windowServices.ts';

export function scriptedUpdates({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  // Each change replaces this object instead of writing into it, so a status that was handed out
  // earlier stays as it was.
  let status: UpdateStatus = {
    supported: true,
    channel: 'stable',
    supportedChannels: ['stable', 'beta'],
    codeVersion: '1.4.0',
    shellVersion: '1.2.0',
    isChecking: false,
  };
  return {
    status: async () => status,
    check: async () => {
      // The spread keeps the chosen channel. Each check finds the same version again and only
      // renews the time.
      status = { ...status, ready: { version: '1.5.0', kind: 'hot' }, lastSuccessfulCheckAt: Date.now() };
      push('update', status);
      return status;
    },
    apply: async () => false,
    setChannel: async (channel: UpdateChannel) => {
      // A version that was found before stays ready when the channel changes.
      status = { ...status, channel };
      push('update', status);
      return status;
    },
    onStatusChanged: hear('update'),
  };
}
