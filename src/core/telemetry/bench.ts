// What recording takes from the main thread, where a short chat turn needs about 25 ms: a hundredth of that at most.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../base/log/log.ts';
import { median } from '../../base/median.ts';
import { LocalMemoryRepository } from '../accounts/sharedMemory/localMemory.ts';
import { ModelPrices } from './prices/modelPrices.ts';
import { RunTraceRecorder } from './traces/recorder.ts';
import { TokenTracker } from './usage/tracker.ts';

const AT_MOST_MS = 0.25;
const TURNS = 10_000;
const RUNS = 50;
const STEPS = 20;

/**
 * The model named in took is listed here, so both benchmarks work with a known price. By costOf
 * such a call comes to (20,000 × 4 + 500 × 16) / 1,000,000 = 0.088.
 */
const prices = new ModelPrices();
prices.setPricingSource(new Map([['pro', { input: 4, output: 16 }]]));
const took = { tokensIn: 20_000, tokensOut: 500, model: 'pro' };

/**
 * Gives the mean over all turns, since a single call is too short to time by itself. The folder is
 * made before the clock starts and removed after it has stopped, so neither counts.
 */
export function benchUsage() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const tracker = new TokenTracker({ folder, prices, onBudgetExceeded: () => {}, log: silentLog });
  const turn = { ...took, timestamp: Date.now(), roleId: 'ann', sessionId: 's', conversationId: 'c', durationMs: 900 };
  const began = performance.now();
  for (let count = 0; count < TURNS; count++) tracker.record(turn);
  const value = (performance.now() - began) / TURNS;
  rmSync(folder, { recursive: true });
  return { name: 'counting what a turn took', value, unit: 'ms', atMost: AT_MOST_MS };
}

/**
 * Gives the median over the runs, so a few slow ones, such as the first before the code is warm,
 * hardly move it. A run counts as its whole time divided by its steps, which spreads the cost of
 * runStarted over them.
 */
export function benchTraces() {
  const recorder = new RunTraceRecorder({
    ...{ memory: new LocalMemoryRepository(), prices },
    // Thrown on instead of dropped: recording that failed early would otherwise look fast.
    onError: (error) => {
      throw error;
    },
    onSecretLeak: () => {},
  });
  // 51 characters repeated 40 times make 2,040 for each result, and the prompt is ten times as
  // long.
  const text = 'The offer from the north is 120, freight included. '.repeat(40);
  const prompt = text.repeat(10);
  const times: number[] = [];
  for (let count = 0; count < RUNS; count++) {
    const began = performance.now();
    const run = { id: `r${count}`, workflowId: 'w', startedAt: 0 };
    const variables: Record<string, unknown> = {};
    recorder.runStarted(run);
    for (let place = 0; place < STEPS; place++) {
      const step = { id: `s${place}`, type: 'llm_call' };
      recorder.record(run, (trace) => trace.nodeEntered(step, variables));
      recorder.noteLlmCall(run.id, step.id, { ...took, prompt });
      recorder.record(run, (trace) => trace.nodeCompleted(step, text));
      // What a run carries grows with each step: the last one is entered with 19 texts, about
      // 39,000 characters.
      variables[step.id] = text;
    }
    times.push((performance.now() - began) / STEPS);
  }
  return { name: 'tracing a step of a run', value: median(times), unit: 'ms', atMost: AT_MOST_MS };
}
