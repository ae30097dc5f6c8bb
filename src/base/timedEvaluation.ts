// Evaluates expressions and patterns that strangers wrote, such as a condition in an imported file: they see only the
// values handed in, and are stopped when they take too long. Values go in and come out as JSON, so no object of ours is
// within their reach.

import { constants, createContext, runInContext } from 'node:vm';
import { jsonIn, record } from './loose.ts';

/** No text or list may be longer than all values together and this: one call that fills the memory ends the process. */
const MAX_GROWTH = 100_000;

const withoutGiants = (limit: number) => `{
    const { apply } = Reflect;
    const { keys } = Object;
    const fitting = (one) => {
      if (one?.length > ${limit}) throw new RangeError('Too long');
      return one;
    };
    for (const { prototype } of [String, Array]) {
      for (const name of Object.getOwnPropertyNames(prototype)) {
        const method = prototype[name];
        if (name === 'constructor' || typeof method !== 'function') continue;
        prototype[name] = function (...given) { return fitting(apply(method, fitting(this), given)); };
      }
    }
    Object.keys = (one) => keys(fitting(one));
  }`;

/**
 * Throws what the expression throws, and when it takes longer than allowed; the process stands still until then. Only the
 * time counts in which it really runs: on a busy machine it is tried again.
 */
export function evaluateTimed(expression: string, values: Readonly<Record<string, unknown>>, limitMs = 100): unknown {
  const names = Object.keys(values);
  const json = JSON.stringify(values);
  const code = `'use strict'; ${withoutGiants(json.length + MAX_GROWTH)}
    (({ ${names} }) => JSON.stringify((${expression}\n)))(JSON.parse(${JSON.stringify(json)}))`;
  for (let milliseconds = 0; ; ) {
    const context = createContext(constants.DONT_CONTEXTIFY, {
      codeGeneration: { strings: false, wasm: false },
      microtaskMode: 'afterEvaluate',
    });
    const before = process.threadCpuUsage();
    try {
      const result: unknown = runInContext(code, context, { timeout: limitMs });
      return typeof result === 'string' ? jsonIn(result) : undefined;
    } catch (error) {
      const { user, system } = process.threadCpuUsage(before);
      milliseconds += (user + system) / 1000;
      // More than one attempt takes: a large clean-up of the memory may have fallen into it.
      if (!isTimeout(error) || milliseconds > limitMs * 1.5) throw error;
    }
  }
}

/** The expression took longer than allowed. */
export const isTimeout = (error: unknown): boolean => record(error).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT';
