// The application's own events of sessions and runs: listeners in the main process hear each first, in the order in which
// they registered, then every window gets it.

import { EventEmitter } from 'node:events';
import { broadcast } from './pushes.ts';
import type { AppEvent } from './requests/app.ts';

export type { AppEvent };

type Listener = (event: AppEvent) => void;

const MAX_LISTENERS = 100;
const ANY = 'any';
/** A type that happens to be called "error" must not throw for lack of listeners. */
const named = (type: string) => `type:${type}`;

export class EventBus {
  readonly #emitter = new EventEmitter().setMaxListeners(MAX_LISTENERS);

  /** Fails with the first listener that fails. */
  emit(event: AppEvent): void {
    this.#emitter.emit(named(event.type), event);
    this.#emitter.emit(ANY, event);
    broadcast('APP_EVENT', event);
  }

  on(type: string, listener: Listener): () => void {
    return this.#listen(named(type), listener);
  }

  onAny(listener: Listener): () => void {
    return this.#listen(ANY, listener);
  }

  #listen(name: string, listener: Listener): () => void {
    this.#emitter.on(name, listener);
    return () => void this.#emitter.off(name, listener);
  }
}

const shared = new EventBus();

/** The one that the whole application shares. */
export const getEventBus = (): EventBus => shared;
