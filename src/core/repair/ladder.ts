// Repairs our own engine when it doesn't start, one step after the other until it does. At most one repair runs at a time,
// and whoever reports meanwhile joins it. An engine that breaks again right after a repair isn't repaired in circles, and a
// sound one stays as it is.

import type { EngineStartFailure } from '../../base/errors/engineStart.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { untilAborted } from '../../base/untilAborted.ts';
import type {
  EngineRepairOutcome,
  EngineRepairState,
  RepairStep,
  RestoreStage,
} from '../../bridge/requests/engineRepair.ts';
import { Diagnostics, oneLine } from './diagnostics.ts';
import { NetworkRetry } from './networkRetry.ts';
import { type FileVerdict, finalReason, RestoreFailure, reasonForCause } from './reasons.ts';

/** A new failure this soon after a repair means that the repair didn't help. */
export const REPEAT_FAILURE_WINDOW_MS = 10 * 60_000;
/** So long after a failed repair reports are only noted. */
export const FAILED_COOLDOWN_MS = 2 * 60_000;
/** A restore that a virus scanner undoes would download for ever. */
export const RESTORE_EVERY_MS = 24 * 60 * 60_000;

export interface EngineRepairTrigger {
  readonly raw: string;
  readonly failure: EngineStartFailure;
  /** "engine:" or "ui:" and more. */
  readonly source: string;
  /** A person wants it, whatever was done before. */
  readonly force?: boolean;
  /** Milliseconds since 1970. */
  readonly occurredAt?: number;
}

export interface Probed {
  readonly ok: boolean;
  readonly form?: string;
  readonly error?: string;
}

export interface Restoring {
  readonly stage: RestoreStage;
  readonly percent?: number | undefined;
}

export interface Block {
  readonly kind: NonNullable<EngineRepairState['blockKind']>;
  /** What people should do about it. */
  readonly message: string;
}

export interface MendedSettings {
  readonly actions: readonly string[];
  /** What people have to know: something was lost. */
  readonly notice?: string;
}

/** What the steps are done with. */
export interface EngineRepairDeps {
  /** Ends left-over processes of the engine; gives their number. */
  cleanup(): Promise<number>;
  /** Makes the engine's own settings readable again. */
  mendSettings(): Promise<MendedSettings>;
  /** Starts the engine for a moment, in its best form unless one is named. */
  probe(form?: string): Promise<Probed>;
  /** The forms in which it can also start, the best first. */
  alternateForms(): Promise<readonly string[]> | readonly string[];
  preferForm(form: string): void;
  verifyFiles(signal: AbortSignal): Promise<FileVerdict>;
  /** Fails with a `RestoreFailure`. */
  restore(progress: (progress: Restoring) => void, signal: AbortSignal): Promise<{ readonly restartRequired: boolean }>;
  /** What keeps the system from starting the engine, if it does. */
  diagnoseBlock(): Promise<Block | undefined>;
  /** Lets another engine work instead; gives its name. */
  fallbackEngine(signal: AbortSignal): Promise<string | undefined>;
  lastRestoredAt(): number | undefined;
  markRestored(at: number): void;
  downloadUrl(): string;
  now(): number;
  schedule(action: () => void, milliseconds: number): () => void;
  log(message: string, context: object): void;
  publish(state: EngineRepairState): void;
  isOnline(): boolean;
  environmentLine(): string;
}

type Repaired = Extract<EngineRepairOutcome, { kind: 'repaired' }>;
type Failed = Extract<EngineRepairOutcome, { kind: 'failed' }>;

export class EngineRepairLadder {
  readonly #deps: EngineRepairDeps;
  readonly #networkRetry: NetworkRetry;
  #state: EngineRepairState;
  #diagnostics: Diagnostics | undefined;
  #running: Promise<EngineRepairState> | undefined;
  #controller: AbortController | undefined;
  #engineFailuresSinceFinish = 0;
  #echoesSinceFinish = 0;
  /** When the newest failure occurred of which a window told late. */
  #echoedUntil = 0;
  /** Somebody had a sound engine repaired: when it fails afterwards, that is for the first time. */
  #hadNothingToDo = false;

  constructor(deps: EngineRepairDeps) {
    this.#deps = deps;
    this.#state = { episode: 0, phase: 'idle', diagnostics: '', downloadUrl: deps.downloadUrl() };
    this.#networkRetry = new NetworkRetry({
      now: deps.now,
      schedule: deps.schedule,
      isOnline: deps.isOnline,
      isRepairing: () => this.#running !== undefined,
      repair: (trigger) => void this.run(trigger),
      onChange: (nextRetryAt, note) => {
        if (note) this.#note(note);
        this.#publish({ nextRetryAt });
      },
    });
  }

  current(): EngineRepairState {
    return { ...this.#state };
  }

  /** Gives the state once the report has been dealt with. Never fails. */
  run(trigger: EngineRepairTrigger): Promise<EngineRepairState> {
    const { failure, force, source } = trigger;
    if (this.#running) {
      this.#note(`+ ${source}: ${oneLine(trigger.raw)}`);
      return this.#running;
    }
    if (source.startsWith('engine:')) this.#engineFailuresSinceFinish += 1;
    const known = force ? undefined : this.#knownAlready(trigger);
    if (known !== undefined) {
      this.#note(`+ ${source}${known}: ${oneLine(trigger.raw)}`);
      return Promise.resolve(this.current());
    }
    const { outcome } = this.#state;
    const wasRepaired = outcome?.kind === 'repaired' && !outcome.fallbackEngine && !this.#hadNothingToDo;
    const isRepeat = wasRepaired && this.#hasFinishedWithin(REPEAT_FAILURE_WINDOW_MS);
    const signal = this.#begin(trigger);
    if (isRepeat && !force) {
      this.#note('repeat failure shortly after a successful repair, no ladder rerun');
      const { blockKind: kind, guidance: message } = failure;
      const block = kind && message ? { kind, message } : undefined;
      return Promise.resolve(this.#finish({ kind: 'failed', reason: reasonForCause(failure.cause) }, block));
    }
    this.#running = this.#episode(trigger, signal);
    return this.#running;
  }

  /** The repair ends at its next step; without one, the retry that waits for a network is dropped. */
  cancel(): void {
    if (this.#running) this.#controller?.abort();
    else if (this.#networkRetry.drop()) this.#publish({ nextRetryAt: undefined });
  }

  /** Forgets how the last repair ended. */
  clear(): void {
    if (this.#running) return;
    this.#networkRetry.drop();
    this.#forgetReports();
    const none = { step: undefined, outcome: undefined, nextRetryAt: undefined };
    this.#publish({ phase: 'idle', ...none, guidance: undefined, blockKind: undefined });
  }

  /** What the note says of a report of something that has been dealt with; nothing for a new failure. */
  #knownAlready({ occurredAt, source }: EngineRepairTrigger): string | undefined {
    const { finishedAt = 0, outcome, phase } = this.#state;
    if (phase !== 'repaired' && phase !== 'failed') return undefined;
    if (occurredAt !== undefined && occurredAt <= Math.max(finishedAt, this.#echoedUntil)) return ' (already handled)';
    if (phase === 'failed') return this.#hasFinishedWithin(FAILED_COOLDOWN_MS) ? ' (cooldown)' : undefined;
    if (!this.#hasFinishedWithin(REPEAT_FAILURE_WINDOW_MS)) return undefined;
    if (outcome?.kind === 'repaired' && outcome.restartRequired) return ' (waits for a restart)';
    const isEcho = !source.startsWith('engine:') && this.#engineFailuresSinceFinish + this.#echoesSinceFinish === 0;
    if (!isEcho) return undefined;
    this.#echoesSinceFinish += 1;
    this.#echoedUntil = occurredAt ?? 0;
    return ' (reported late, already repaired)';
  }

  #hasFinishedWithin(milliseconds: number): boolean {
    return this.#deps.now() - (this.#state.finishedAt ?? Number.NEGATIVE_INFINITY) < milliseconds;
  }

  #begin({ failure, raw, source }: EngineRepairTrigger): AbortSignal {
    const { blockKind, cause, guidance, sysCode } = failure;
    const { downloadUrl, environmentLine, log, now } = this.#deps;
    this.#controller = new AbortController();
    this.#hadNothingToDo = false;
    this.#diagnostics = new Diagnostics(environmentLine(), { failure, raw, source });
    this.#state = {
      episode: this.#state.episode + 1,
      phase: 'repairing',
      step: 'cleanup',
      cause,
      ...(blockKind && { blockKind, ...(guidance && { guidance }) }),
      diagnostics: this.#diagnostics.toString(),
      startedAt: now(),
      downloadUrl: downloadUrl(),
    };
    log('engine start failed, auto repair started', { source, cause, sysCode });
    this.#publish();
    return this.#controller.signal;
  }

  async #episode(trigger: EngineRepairTrigger, signal: AbortSignal): Promise<EngineRepairState> {
    const state = await this.#climb(trigger, signal).catch((error) => {
      if (signal.aborted) return this.#reset();
      this.#note(`ladder error: ${oneLine(messageOf(error))}`);
      return this.#finish({ kind: 'failed', reason: reasonForCause(trigger.failure.cause) });
    });
    this.#running = undefined;
    this.#controller = undefined;
    const { outcome } = state;
    if (outcome?.kind === 'failed' && outcome.reason === 'network') this.#networkRetry.arm(trigger);
    else this.#networkRetry.drop();
    return this.current();
  }

  async #climb({ failure, force }: EngineRepairTrigger, signal: AbortSignal): Promise<EngineRepairState> {
    const { cleanup, diagnoseBlock, fallbackEngine, mendSettings, verifyFiles } = this.#deps;
    this.#step('cleanup', signal);
    const ended = await untilAborted(cleanup(), signal);
    this.#note(`cleanup: ${ended} left-over processes ended`);
    // Whoever stops the repair has to know, too, what was lost.
    const mended = mendSettings().then(({ actions, notice }) => {
      for (const action of actions) this.#note(`settings: ${oneLine(action)}`);
      if (notice) this.#publish({ notice });
    });
    await untilAborted(mended, signal);

    this.#step('probe', signal);
    const first = await this.#probe(signal);

    // An engine that starts may still lack what it needs later.
    this.#step('files', signal);
    const files = await verifyFiles(signal);
    this.#note(`files: ${files}`);
    if (first.ok && files === 'intact') {
      this.#hadNothingToDo = force === true;
      return this.#finish({ kind: 'repaired' });
    }
    const restored = files === 'damaged' ? await this.#restore(force, signal) : undefined;
    // An engine that starts is better than another one.
    if (restored?.kind === 'repaired' || first.ok)
      return this.#finish(restored ?? { kind: 'failed', reason: 'damaged' });

    if (await this.#tryAlternateForms(signal)) return this.#finish({ kind: 'repaired' });

    this.#step('diagnose', signal);
    const block = await untilAborted(diagnoseBlock(), signal);
    if (block) this.#note(`blocked by the system: ${block.kind}`);

    this.#step('fallback', signal);
    const engine = await untilAborted(fallbackEngine(signal), signal);
    if (engine) return this.#finish({ kind: 'repaired', fallbackEngine: engine });
    const reason = restored?.reason ?? finalReason(failure.cause, files, first.error);
    return this.#finish({ kind: 'failed', reason }, block);
  }

  /** Nothing when that was done not long ago, or didn't help. */
  async #restore(force: boolean | undefined, signal: AbortSignal): Promise<Repaired | Failed | undefined> {
    const { lastRestoredAt, markRestored, now, restore } = this.#deps;
    const last = lastRestoredAt();
    if (!force && last !== undefined && now() - last < RESTORE_EVERY_MS) {
      this.#note('restored within the last day, not again');
      return undefined;
    }
    let restartRequired: boolean;
    try {
      ({ restartRequired } = await restore((progress) => this.#publish({ percent: undefined, ...progress }), signal));
    } catch (error) {
      if (signal.aborted || !(error instanceof RestoreFailure)) throw error;
      this.#note(`restore failed (${error.reason}): ${oneLine(error.message)}`);
      return { kind: 'failed', reason: error.reason };
    }
    markRestored(now());
    this.#note(`files restored${restartRequired ? ', restart required' : ''}`);
    const { ok } = await this.#probe(signal);
    if (restartRequired) return { kind: 'repaired', restartRequired };
    return ok ? { kind: 'repaired' } : undefined;
  }

  async #tryAlternateForms(signal: AbortSignal): Promise<boolean> {
    const { alternateForms, preferForm } = this.#deps;
    const forms = await (async () => alternateForms())().catch(() => []);
    if (forms.length > 0) this.#step('retry', signal);
    for (const form of forms) {
      const { ok } = await this.#probe(signal, form);
      if (!ok) continue;
      preferForm(form);
      this.#note(`switched launch layout to ${form}`);
      return true;
    }
    return false;
  }

  async #probe(signal: AbortSignal, asked?: string): Promise<Probed> {
    signal.throwIfAborted();
    const probed = await untilAborted(this.#deps.probe(asked), signal);
    const form = asked ?? probed.form;
    const result = probed.ok ? 'ok' : `failed: ${oneLine(probed.error ?? '')}`;
    this.#note(`probe${form ? ` [${form}]` : ''}: ${result}`);
    return probed;
  }

  #step(step: RepairStep, signal: AbortSignal): void {
    signal.throwIfAborted();
    this.#publish({ step, percent: undefined, stage: undefined });
  }

  #finish(ended: EngineRepairOutcome, found?: Block): EngineRepairState {
    // What was lost with the settings, the next start writes anew.
    const isIncomplete = ended.kind === 'repaired' && !ended.fallbackEngine && this.#state.notice !== undefined;
    const outcome: EngineRepairOutcome = isIncomplete ? { ...ended, restartRequired: true } : ended;
    this.#note(`outcome: ${JSON.stringify(outcome)}`);
    this.#forgetReports();
    const isRepaired = outcome.kind === 'repaired';
    const isBlocked = !isRepaired && outcome.reason === 'blocked';
    const { blockKind, diagnostics, guidance } = this.#state;
    const block = found ? { blockKind: found.kind, guidance: found.message } : { blockKind, guidance };
    this.#deps.log(`engine auto repair ${isRepaired ? 'succeeded' : 'failed'}`, { outcome, diagnostics });
    this.#publish({
      phase: outcome.kind,
      outcome,
      finishedAt: this.#deps.now(),
      ...{ percent: undefined, stage: undefined, nextRetryAt: undefined },
      ...(isBlocked ? block : { blockKind: undefined, guidance: undefined }),
    });
    return this.current();
  }

  #reset(): EngineRepairState {
    this.#note('cancelled by user');
    this.#networkRetry.drop();
    this.#deps.log('engine auto repair cancelled', {});
    const none = { step: undefined, percent: undefined, stage: undefined, nextRetryAt: undefined };
    this.#publish({ phase: 'idle', ...none, finishedAt: this.#deps.now() });
    return this.current();
  }

  #forgetReports(): void {
    this.#engineFailuresSinceFinish = 0;
    this.#echoesSinceFinish = 0;
  }

  /** The next change that windows hear of carries it. */
  #note(text: string): void {
    this.#diagnostics?.note(text, this.#deps.now());
    this.#state = { ...this.#state, diagnostics: String(this.#diagnostics ?? '') };
  }

  #publish(changes: Partial<EngineRepairState> = {}): void {
    this.#state = { ...this.#state, ...changes };
    this.#deps.publish(this.current());
  }
}
