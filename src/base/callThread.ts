// A thread that answers calls: what takes long happens there, and what it knows stays there. It is started when something is
// first asked.

import { once } from 'node:events';
import { parentPort, Worker } from 'node:worker_threads';
import { messageOf } from './errors/messageOf.ts';
import { untilAborted } from './untilAborted.ts';

interface Question {
  readonly call: string;
  readonly args: readonly unknown[];
}
type Answer = { readonly result: unknown } | { readonly failure: string };
type Method = (...args: never[]) => unknown;
type Calls<Answering> = { [Name in keyof Answering]: Answering[Name] extends Method ? Name : never }[keyof Answering];
type Asked<One> = One extends (...args: infer Args) => unknown ? Args : never;
type Told<One> = One extends (...args: never[]) => infer Result ? Result : never;

export class CallThread<Answering extends object> {
  readonly #file: URL;
  #worker: Worker | undefined;

  /** The file gives what answers to `answerCalls`. */
  constructor(file: URL) {
    this.#file = file;
  }

  /** One question at a time. Whoever aborts ends the thread, and with it all that it knew; so does a failure. */
  async ask<Name extends Calls<Answering>>(
    signal: AbortSignal | undefined,
    call: Name,
    ...args: Asked<Answering[Name]>
  ): Promise<Told<Answering[Name]>> {
    signal?.throwIfAborted();
    // Whoever waits hears of its failure; one that nobody waits for may end as it likes.
    this.#worker ??= new Worker(this.#file).on('error', () => {});
    const worker = this.#worker;
    const waiting = new AbortController();
    const answered = Promise.race([
      once(worker, 'message', waiting).then(([answer]) => answer as Answer),
      once(worker, 'exit', waiting).then((): Answer => ({ failure: 'The thread has ended' })),
    ]);
    worker.ref();
    worker.postMessage({ call: String(call), args } satisfies Question);
    try {
      const answer = await (signal ? untilAborted(answered, signal) : answered);
      if ('failure' in answer) throw new Error(answer.failure);
      return answer.result as Told<Answering[Name]>;
    } catch (error) {
      this.stop();
      throw error;
    } finally {
      waiting.abort();
      worker.unref();
    }
  }

  stop(): void {
    void this.#worker?.terminate();
    this.#worker = undefined;
  }
}

/** Called by the thread's own file. */
export function answerCalls(answering: object): void {
  parentPort?.on('message', ({ call, args }: Question) => {
    let answer: Answer;
    try {
      const method = (answering as Record<string, (...given: readonly unknown[]) => unknown>)[call];
      answer = { result: method?.apply(answering, [...args]) };
    } catch (error) {
      answer = { failure: messageOf(error) };
    }
    parentPort?.postMessage(answer);
  });
}
