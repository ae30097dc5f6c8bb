// Saves runs one after the other, each with its newest state: who asks while a save is under way shares the next one.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Log } from '../../../base/log/log.ts';
import type { EngineConfiguration } from './configuration.ts';
import { loadRun } from './recovery.ts';
import type { WorkflowRun } from './run.ts';

export class RunSaver {
  readonly #configuration: EngineConfiguration;
  readonly #log: Log;
  readonly #waiting = new Map<string, Promise<void>>();
  readonly #writing = new Map<string, Promise<void>>();

  constructor(configuration: EngineConfiguration, log: Log) {
    this.#configuration = configuration;
    this.#log = log;
  }

  /** Ends when the run is on disk as it is now, or newer. Never throws: who keeps the runs hears of failures. */
  save(run: WorkflowRun): Promise<void> {
    const waiting = this.#waiting.get(run.id);
    if (waiting) return waiting;
    const saved = this.#writing.get(run.id) ?? Promise.resolve();
    const next: Promise<void> = saved.then(nextTurn).then(async () => {
      this.#waiting.delete(run.id);
      this.#writing.set(run.id, next);
      await this.#write(run);
      if (this.#writing.get(run.id) === next) this.#writing.delete(run.id);
    });
    this.#waiting.set(run.id, next);
    return next;
  }

  async #write(run: WorkflowRun): Promise<void> {
    const { persister, onPersistError } = this.#configuration;
    try {
      // It may come from a list without checkpoints, and must not replace the whole one.
      run.checkpoint ??= (await loadRun(persister, run.id))?.checkpoint;
      if (run.checkpoint) await persister?.save({ ...run });
    } catch (error) {
      if (onPersistError) onPersistError(error, run);
      else
        this.#log.warn('workflow-engine', '[workflow-engine] 持久化 run 失败', { runId: run.id, error: String(error) });
    }
  }
}
