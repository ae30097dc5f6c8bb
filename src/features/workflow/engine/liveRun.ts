// A run while it runs: its record, the variables that all its steps share, its seats and the signal that ends it early.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { graphOf, topologicalOrder, type WorkflowGraph } from '../document/graph.ts';
import type { TeamLine } from '../scale-out/steering.ts';
import { withModelTiers } from '../steps/modelTiers.ts';
import type { EngineConfiguration } from './configuration.ts';
import type { WorkflowEvents } from './events.ts';
import type { WorkflowExecutors } from './executors.ts';
import { type Checkpoint, isOver, type RunVariables, type WorkflowRun } from './run.ts';
import { DEFAULT_SEAT_CAP, SeatPool, type Seats } from './seats.ts';

const seatKey = (nodeId: string, sub: string | undefined) => JSON.stringify([nodeId, sub]);

interface Failure {
  readonly nodeId: string;
  readonly error: unknown;
}

/** What the engine gives each of its runs. */
export interface RunHome {
  readonly configuration: EngineConfiguration;
  emit<Name extends keyof WorkflowEvents>(name: Name, event: WorkflowEvents[Name]): void;
  save(run: WorkflowRun): Promise<void>;
  warn(message: string, data?: unknown): void;
}

export class LiveRun {
  readonly run: WorkflowRun;
  readonly workflow: WorkflowDefinition;
  readonly graph: WorkflowGraph;
  /** The place of each step in the order of work. */
  readonly order: ReadonlyMap<string, number>;
  readonly executors: WorkflowExecutors;
  /** Shared by all steps. */
  readonly variables: RunVariables;
  readonly #values: RunVariables;
  /** Of the values since their last change. */
  #snapshot: Readonly<RunVariables> | undefined;
  readonly home: RunHome;
  /** Steps whose work helpers share right now, by id. */
  readonly teams = new Map<string, TeamLine>();
  readonly #seats: SeatPool;
  readonly #taken = new Map<string, Seats>();
  readonly #stop = new AbortController();
  #waits = 0;
  #busy = 0;
  #failure: Failure | undefined;
  /** Steps at work whose result won't count: a person sent back what they build on, or they themselves. */
  readonly outdated = new Set<string>();

  constructor(run: WorkflowRun, workflow: WorkflowDefinition, executors: WorkflowExecutors, home: RunHome) {
    this.run = run;
    this.workflow = workflow;
    this.graph = graphOf(workflow.nodes);
    this.order = topologicalOrder(this.graph);
    this.#values = { ...run.checkpoint?.variables };
    this.variables = new Proxy(this.#values, {
      set: (variables, name, value) => {
        this.#snapshot = undefined;
        return Reflect.set(variables, name, value);
      },
    });
    this.home = home;
    this.executors = withModelTiers(executors, this);
    const { getSeatCap, accountSeats, onSeatEvent } = home.configuration;
    const ofAccount = () => (typeof accountSeats === 'function' ? accountSeats() : accountSeats) ?? Infinity;
    this.#seats = new SeatPool(
      () => Math.min(getSeatCap?.() ?? DEFAULT_SEAT_CAP, ofAccount()),
      (event) => onSeatEvent?.(run.id, event),
    );
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Steps end without a word from then on. */
  get isStopped(): boolean {
    return this.signal.aborted || isOver(this.run);
  }

  stop(reason: string): void {
    this.#stop.abort(new Error(reason));
  }

  /** The first one, which is the run's. */
  get failure(): Failure | undefined {
    return this.#failure;
  }

  /** The run fails once the steps that are under way have ended. */
  fail({ id }: WorkflowNode, error: unknown): void {
    this.#failure ??= { nodeId: id, error };
    if (this.run.status === 'waiting_human') this.#askNobody();
  }

  /** Nobody is to answer a question of a run that has failed. */
  #askNobody(): void {
    if (this.#failure) this.stop(messageOf(this.#failure.error));
  }

  /** A run that was stopped says no more of its steps, whatever they still do. */
  emit<Name extends keyof WorkflowEvents>(name: Name, event: Omit<WorkflowEvents[Name], 'run'>): void {
    if (this.isStopped) return;
    this.home.emit(name, { ...event, run: this.run } as WorkflowEvents[Name]);
  }

  /** The variables as they are now. Steps that begin and end without a change between them share one copy. */
  snapshot(): Readonly<RunVariables> {
    this.#snapshot ??= { ...this.#values };
    return this.#snapshot;
  }

  get completedNodes(): Checkpoint['completedNodes'] {
    return this.run.checkpoint?.completedNodes ?? [];
  }

  /** The variables as they are now, with these steps finished. Ends when that is on disk. */
  async checkpoint(completedNodes = this.completedNodes): Promise<void> {
    // Whoever still reports to a run that has ended may not touch what a retry does.
    if (this.isStopped) return;
    this.run.checkpoint = { variables: this.snapshot(), completedNodes };
    await this.home.save(this.run);
  }

  /** Does a step's work as soon as there are seats for it. Who wants more than there are gets all. */
  async withSeats<Result>(
    { id }: WorkflowNode,
    wanted: number,
    work: (seats: number) => Promise<Result>,
    sub?: string,
  ): Promise<Result> {
    const place = { order: this.order.get(id) ?? 0, nodeId: id, sub };
    const seats = await this.#seats.acquire(wanted, place, this.signal);
    const key = seatKey(id, sub);
    this.#taken.set(key, seats);
    try {
      return await work(seats.count);
    } finally {
      this.#taken.delete(key);
      seats.release();
    }
  }

  /** How many may work at once. */
  get seatCap(): number {
    return this.#seats.cap;
  }

  /** Further seats for a step that has one. It gets what is free and never waits: two such steps could wait for ever. */
  takeFreeSeats({ id }: WorkflowNode, wanted: number): Disposable & { readonly count: number } {
    const seats = this.#seats.takeFree(wanted, { order: this.order.get(id) ?? 0, nodeId: id });
    return { count: seats.count, [Symbol.dispose]: seats.release };
  }

  /** Leaves a step's seats to others while it waits for something else than its work. */
  async withoutSeats<Result>(
    { id }: WorkflowNode,
    wait: () => Promise<Result>,
    sub?: string,
    signal = this.signal,
  ): Promise<Result> {
    const seats = this.#taken.get(seatKey(id, sub));
    if (!seats) return await wait();
    seats.release();
    const result = await wait();
    await seats.takeAgain(signal);
    return result;
  }

  /** False while all that goes on waits for people. */
  get isWorking(): boolean {
    return this.#busy > 0;
  }

  /** Gives the end of the work. */
  beginWork(): Disposable {
    this.#busy += 1;
    return {
      [Symbol.dispose]: () => {
        this.#busy -= 1;
      },
    };
  }

  /**
   * From now on a step waits for a person, and a restart would wait on. Gives the end of the wait. Throws when the run is
   * over, so that no late answer of an employee wakes it.
   */
  beginWait({ id }: WorkflowNode): Disposable {
    this.#askNobody();
    this.signal.throwIfAborted();
    this.#waits += 1;
    this.#busy -= 1;
    this.run.status = 'waiting_human';
    this.run.currentNodeId = id;
    void this.checkpoint();
    return {
      [Symbol.dispose]: () => {
        this.#waits -= 1;
        this.#busy += 1;
        if (this.#waits > 0 || this.run.status !== 'waiting_human') return;
        this.run.status = 'running';
        void this.checkpoint();
      },
    };
  }
}
