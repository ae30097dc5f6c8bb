// Where the time of a turn went, for the log: slow answers have many causes.

import { present } from '../../../base/loose.ts';
import type { EngineSession } from '../session.ts';
import type { TurnComplete } from '../sessionEvents.ts';

const SLOWEST_TOOLS = 3;

interface Timing {
  /**
   * In milliseconds since the epoch; 0 when no token came.
   */
  readonly firstTokenAt: number;
  readonly reasoningChars: number;
  readonly tools: readonly { readonly name: string; readonly ms: number }[];
}

/**
 * With a start at 1000 and a first token at 1450, `ttftMs` is 450. The wall clock can be set back
 * between the two, hence the floor of 0. Without a token there is no figure, rather than a
 * misleading 0.
 */
export function turnCompletionMetrics({ stats }: TurnComplete, startedAt: number, timing: Timing) {
  const { firstTokenAt, reasoningChars, tools } = timing;
  // Sorts a copy, so the caller's list keeps the order in which the tools ended.
  const slowest = tools.toSorted((one, other) => other.ms - one.ms).slice(0, SLOWEST_TOOLS);
  return present({
    ttftMs: firstTokenAt ? Math.max(0, firstTokenAt - startedAt) : undefined,
    modelCalls: stats.modelCalls,
    reasoningChars,
    toolCount: tools.length,
    toolMs: tools.reduce((sum, { ms }) => sum + ms, 0),
    slowestTools: slowest.length > 0 ? slowest.map(({ name, ms }) => `${name}:${ms}`) : undefined,
  });
}

/** `report` gets the figures when the user's turn is complete. */
export function measureTurn(
  session: EngineSession,
  report: (metrics: ReturnType<typeof turnCompletionMetrics>) => void,
): Disposable {
  // The time runs from this call, so it belongs right before the message is sent.
  const startedAt = Date.now();
  // Kept by id, so calls that overlap are timed apart. Their times are added up later, and the sum
  // can exceed the length of the turn.
  const begun = new Map<string, { readonly name: string; readonly at: number }>();
  const tools: { readonly name: string; readonly ms: number }[] = [];
  let firstTokenAt = 0;
  let reasoningChars = 0;
  const watches = [
    session.on('token', ({ autonomous }) => {
      // Later tokens leave the first time as it is.
      if (!autonomous) firstTokenAt ||= Date.now();
    }),
    session.on('runtimeEvent', (event) => {
      if (event.kind === 'reasoning' && !event.autonomous) reasoningChars += event.text.length;
    }),
    session.on('toolUse', ({ toolUseId, toolName }) => begun.set(toolUseId, { name: toolName, at: Date.now() })),
    session.on('toolResult', ({ toolUseId, autonomous }) => {
      const call = begun.get(toolUseId);
      // A result whose beginning wasn't heard has no duration and is left out, as are the tools of
      // the agent's own turns.
      if (call && !autonomous) tools.push({ name: call.name, ms: Date.now() - call.at });
    }),
    session.on('complete', (complete) => {
      // A turn of the agent's own neither reports nor ends the measuring.
      if (complete.autonomous) return;
      report(turnCompletionMetrics(complete, startedAt, { firstTokenAt, reasoningChars, tools }));
    }),
  ];
  return {
    [Symbol.dispose]() {
      for (const end of watches) end();
    },
  };
}
