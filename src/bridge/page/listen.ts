// Subscriptions of pages to what the main process pushes: each has its own end, and ending it twice does nothing.

import type { Link, Off } from '../../host/index.ts';

export type Subscribe = (callback: (payload: unknown) => void) => Off;

export const createListener =
  (link: Pick<Link, 'on'>, channel: string): Subscribe =>
  (callback) =>
    link.on(channel, (payload: unknown) => callback(payload));
