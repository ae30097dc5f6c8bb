// Tool calls of steps change many times a second. Windows get those that changed, a few times a second for each run, and
// always before whatever happened after them.

import { isDeepStrictEqual } from 'node:util';
import type { NodeStates, TaskRunEvent } from '../../../bridge/requests/taskRuns.ts';
import { previewOutput } from '../../conversations/transcripts/toolOutputs.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';
import { TOOL_PUSH_INTERVAL_MS } from '../../conversations/turns/windows/toolCallStream.ts';

type Emit = (event: TaskRunEvent) => void;
type Delta = Extract<TaskRunEvent, { kind: 'utterance-delta' }>;

interface Waiting {
  /** The last event that brought one of the calls. */
  base: Delta;
  readonly calls: Map<string, ToolCallRecord>;
}

interface RunPushes {
  /** By utterance and tool use, as last pushed or about to be. */
  readonly sent: Map<string, Map<string, ToolCallRecord>>;
  waiting: Map<string, Waiting>;
  lastAt: number;
  timer?: NodeJS.Timeout | undefined;
  nodeStates?: NodeStates | undefined;
}

const RUN_ENDED: ReadonlySet<string> = new Set(['run-completed', 'run-failed', 'run-cancelled']);

/**
 * Keeps a record for each run with tool calls until the run ends. Deltas with tool calls go
 * through `offer`, which holds back the calls but not the text beside them. Other events pass
 * straight on, and unless they are deltas they first `flush` what waits.
 */
export function throttleRunToolDeltas(emit: Emit, now: () => number = Date.now): Emit {
  const runs = new Map<string, RunPushes>();

  function flush(run: RunPushes): void {
    clearTimeout(run.timer);
    run.timer = undefined;
    if (run.waiting.size === 0) return;
    const batch = run.waiting;
    run.waiting = new Map();
    run.lastAt = now();
    const { nodeStates } = run;
    for (const [utteranceId, { base, calls }] of batch) {
      const delta = { utteranceId, toolCalls: [...calls.values()] };
      // The run's newest node states replace those of `base`, which may be older by the time the
      // calls go out.
      emit({ ...base, ...(nodeStates && { nodeStates }), delta, at: run.lastAt });
    }
  }

  function offer(event: Delta, toolCalls: readonly ToolCallRecord[]): void {
    const { toolCalls: _, ...rest } = event.delta;
    // `utteranceId` is one key, so a second one means text or content, which doesn't wait for the
    // calls.
    if (Object.keys(rest).length > 1) emit({ ...event, delta: rest });
    const run: RunPushes = runs.get(event.runId) ?? { sent: new Map(), waiting: new Map(), lastAt: 0 };
    runs.set(event.runId, run);
    run.nodeStates = event.nodeStates ?? run.nodeStates;
    const { utteranceId } = rest;
    const sent = run.sent.get(utteranceId) ?? new Map<string, ToolCallRecord>();
    run.sent.set(utteranceId, sent);
    for (const call of toolCalls) {
      if (!call.toolUseId || isDeepStrictEqual(sent.get(call.toolUseId), call)) continue;
      // Kept and compared whole, so a change behind the end of the shortened preview still counts
      // as one.
      sent.set(call.toolUseId, call);
      const waiting = run.waiting.get(utteranceId) ?? { base: event, calls: new Map() };
      waiting.base = event;
      waiting.calls.set(call.toolUseId, outgoing(call));
      run.waiting.set(utteranceId, waiting);
    }
    // A timer already set takes the new calls along. Starting it anew each time would put off the
    // push for as long as calls keep changing.
    if (run.waiting.size === 0 || run.timer) return;
    // With an interval of 250, a last push at 1000 and the clock at 1100, 150 ms remain. `lastAt`
    // is 0 for a new run, so its first calls don't wait.
    const wait = run.lastAt + TOOL_PUSH_INTERVAL_MS - now();
    if (wait <= 0) flush(run);
    else run.timer = setTimeout(() => flush(run), wait).unref();
  }

  return (event) => {
    if (event.kind === 'utterance-delta' && event.delta.toolCalls) return offer(event, event.delta.toolCalls);
    const run = runs.get(event.runId);
    if (run && 'nodeStates' in event && event.nodeStates) run.nodeStates = event.nodeStates;
    // Must come before `emit`, or windows would hear that a step ended before they got its last
    // calls.
    if (run && event.kind !== 'utterance-delta') flush(run);
    emit(event);
    // What was sent is forgotten with the utterance, so calls that come for it later are pushed
    // even if unchanged.
    if (event.kind === 'utterance') run?.sent.delete(event.utterance.id);
    if (event.kind === 'utterance-dropped') run?.sent.delete(event.delta.utteranceId);
    // `flush` has just cleared any timer, so no waiting call follows the end.
    if (RUN_ENDED.has(event.kind)) runs.delete(event.runId);
  };
}

/** The transcript keeps the whole output. */
function outgoing(call: ToolCallRecord): ToolCallRecord {
  if (typeof call.output !== 'string') return call;
  const { text, truncated } = previewOutput(call.output);
  return truncated ? { ...call, output: text, outputTruncated: true } : call;
}
