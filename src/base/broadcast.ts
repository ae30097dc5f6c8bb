// Every push from the main process to the pages: `broadcastToRenderers` sends one event to all live windows.
// Listeners inside the main process hear each event first; no listener and no window can keep the others from it.

/** A window as the host lists it. */
export interface BroadcastWindow {
  readonly alive: boolean;
  /** A window with this mark gets no broadcasts. */
  readonly __qvSkipBroadcast?: boolean;
  send(channel: string, ...args: unknown[]): void;
}

type RendererEventListener = (channel: string, payload: unknown) => void;

const listeners = new Set<RendererEventListener>();
let listWindows: () => Iterable<BroadcastWindow> = () => [];

/** Start-up hands in the host's windows. Gives the end: from then on there are none. */
export function openBroadcast(windows: () => Iterable<BroadcastWindow>): () => void {
  listWindows = windows;
  return () => {
    if (listWindows === windows) listWindows = () => [];
  };
}

export function broadcastToRenderers(channel: string, ...args: unknown[]): void {
  tapRendererEvent(channel, args[0]);
  quietly(() => {
    for (const window of listWindows()) {
      if (window.alive && !window.__qvSkipBroadcast) quietly(() => window.send(channel, ...args));
    }
  });
}

/** Hears every broadcast, and what senders to a single window report through `tapRendererEvent`. */
export function onRendererEvent(listener: RendererEventListener): () => void {
  const own: RendererEventListener = (channel, payload) => listener(channel, payload);
  listeners.add(own);
  return () => {
    listeners.delete(own);
  };
}

export function tapRendererEvent(channel: string, payload: unknown): void {
  for (const listener of [...listeners]) quietly(() => listener(channel, payload));
}

/** Whoever pushes an event can't do anything about a listener or window that fails. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {}
}
