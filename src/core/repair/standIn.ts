// Another engine that works while our own doesn't start. What people and their company have chosen holds: nobody is moved
// away from another engine, nor to one that the company rules out, and our own takes over again as soon as it works.

import type { EngineRegistry } from '../engines/registry.ts';

export interface StandInNeeds {
  readonly engineRegistry: Pick<EngineRegistry, 'getActiveId' | 'getAll' | 'setActive'>;
  readonly ownEngine: { readonly engineId: string };
  /** The engine that the settings name, if they do. */
  readonly chosenEngine: () => string | undefined;
  /** Whether the company leaves this engine to people. */
  readonly mayUse: (engineId: string) => boolean;
  /** The engine in use knows nothing yet of what was said. */
  readonly onEngineChange: () => void;
}

export class StandIn {
  readonly #needs: StandInNeeds;
  #engineId: string | undefined;

  constructor(needs: StandInNeeds) {
    this.#needs = needs;
  }

  /** Gives the name of the engine that works now; nothing when none does. */
  async begin(signal: AbortSignal): Promise<string | undefined> {
    const { engineRegistry, mayUse, ownEngine } = this.#needs;
    const active = engineRegistry.getActiveId();
    const isChosen = active !== ownEngine.engineId && active !== this.#engineId;
    for (const engine of engineRegistry.getAll()) {
      const { displayName, engineId, kind = 'agent' } = engine;
      if (engineId === ownEngine.engineId || kind !== 'agent') continue;
      if (isChosen ? engineId !== active : !mayUse(engineId)) continue;
      const { healthy } = await engine.healthCheck().catch(() => ({ healthy: false }));
      signal.throwIfAborted();
      if (!healthy) continue;
      if (!isChosen) this.#engineId = engineId;
      this.#use(engineId);
      return displayName || engineId;
    }
    return undefined;
  }

  /** Our own engine works again. */
  end(): void {
    const { chosenEngine, engineRegistry, ownEngine } = this.#needs;
    const isInUse = this.#engineId !== undefined && engineRegistry.getActiveId() === this.#engineId;
    if (isInUse && chosenEngine() !== this.#engineId) this.#use(ownEngine.engineId);
    this.#engineId = undefined;
  }

  /** Only until the application starts again: the settings stay. */
  #use(engineId: string): void {
    const { engineRegistry, onEngineChange } = this.#needs;
    if (engineRegistry.getActiveId() === engineId) return;
    engineRegistry.setActive(engineId);
    onEngineChange();
  }
}
