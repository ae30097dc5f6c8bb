// The thread in which texts are worked on. It is started when something is first asked and ended when nobody waits any more.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { untilAborted } from '../../../base/untilAborted.ts';
import type { DocumentText } from './documentText.ts';

type Call = keyof DocumentText;
export interface TextQuestion {
  readonly call: Call;
  readonly args: readonly unknown[];
}
export type TextAnswer = { readonly result: unknown } | { readonly failure: string };

export class TextThread {
  #worker: Worker | undefined;

  /** One question at a time. Whoever aborts ends the thread, and with it the text that it had. */
  async ask<Name extends Call>(
    signal: AbortSignal,
    call: Name,
    ...args: Parameters<DocumentText[Name]>
  ): Promise<ReturnType<DocumentText[Name]>> {
    signal.throwIfAborted();
    // Whoever waits hears of its failure; one that nobody waits for may end as it likes.
    this.#worker ??= new Worker(new URL('./textWorker.ts', import.meta.url)).on('error', () => {});
    const worker = this.#worker;
    const waiting = new AbortController();
    const answered = Promise.race([
      once(worker, 'message', waiting).then(([answer]) => answer as TextAnswer),
      once(worker, 'exit', waiting).then((): TextAnswer => ({ failure: 'The thread has ended' })),
    ]);
    worker.postMessage({ call, args } satisfies TextQuestion);
    try {
      const answer = await untilAborted(answered, signal);
      if ('failure' in answer) throw new Error(answer.failure);
      return answer.result as ReturnType<DocumentText[Name]>;
    } catch (error) {
      this.stop();
      throw error;
    } finally {
      waiting.abort();
    }
  }

  stop(): void {
    void this.#worker?.terminate();
    this.#worker = undefined;
  }
}
