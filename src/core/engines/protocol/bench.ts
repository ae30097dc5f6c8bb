// Measures how many frames a second go from the agent's output to records, against the bare parsing of the same lines.

import type { AgentFrame } from '../../../../agent/contract.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import type { Frame } from './frames.ts';
import { FrameReader, frameLine } from './lines.ts';
import { mapToolResultPayload, mapToolUsePayload } from './toolCalls.ts';
import { mapTurnOutcome } from './turnEnd.ts';
import { mapTokenPayload } from './turnStart.ts';

/**
 * A turn below has 83 frames, so each run handles 166,000 lines.
 */
const TURNS = 2000;
/**
 * Chunks end wherever the byte count falls, inside a line or a character of several bytes, so the
 * reader's joining of pieces is measured too.
 */
const CHUNK_BYTES = 64 * 1024;
/**
 * Spelled like the frame field, so that the shorthand in the frames below writes turn_id.
 */
const turn_id = 'turn_6b1a6e58-9c0e-4a52-9d3c-0c6a5be0c9d1';
/**
 * All 40 places hold the same object, which is fine as long as frames are only turned into lines
 * and not changed.
 */
const says = (text: string): AgentFrame[] => Array(40).fill({ type: 'token', turn_id, text });

const turn: readonly AgentFrame[] = [
  ...says('报告里的数字'),
  { type: 'toolUse', turn_id, tool_use_id: 'call_1', tool_name: 'read_file', tool_input: { path: 'report.md' } },
  {
    type: 'toolResult',
    turn_id,
    tool_use_id: 'call_1',
    output: 'A line of the report.\n'.repeat(100),
    is_error: false,
  },
  ...says(' of the report'),
  {
    type: 'complete',
    turn_id,
    completed: true,
    final_message: '报告里的数字 of the report'.repeat(40),
    stats: { duration_ms: 5000, model_calls: 2 },
    usage: { input_tokens: 4000, output_tokens: 400 },
  },
];

/**
 * Needs an entry for each frame type in the turn above; a type without one would be read but not
 * mapped.
 */
const mappers: Readonly<Record<string, (frame: Loose) => unknown>> = {
  token: mapTokenPayload,
  toolUse: mapToolUsePayload,
  toolResult: mapToolResultPayload,
  complete: mapTurnOutcome,
};

/**
 * Lines and bytes are prepared once, outside the timing. Joining with nothing in between relies on
 * each line bringing its own ending.
 */
export function benchFrames() {
  const lines = Array.from({ length: TURNS }, () => turn.map((frame) => frameLine(frame as unknown as Frame))).flat();
  const output = Buffer.from(lines.join(''));
  const reader = new FrameReader((frame) => mappers[frame.type]?.(frame), silentLog);
  const decodeAll = () => {
    for (let start = 0; start < output.length; start += CHUNK_BYTES) {
      reader.read(output.subarray(start, start + CHUNK_BYTES));
    }
  };
  // Starts from lines that are already split and decoded, so the gap to decodeAll is the cost of
  // chunks, splitting and mapping.
  const parseAll = () => {
    for (const line of lines) JSON.parse(line);
  };
  const [value, baseline] = fastest([decodeAll, parseAll]).map((seconds) => Math.round(lines.length / seconds));
  return { name: 'frames decoded and mapped', value, baseline, unit: '/s', atLeast: 0.5 };
}

/** The best of several rounds each, taken in turns. */
function fastest(measured: readonly (() => void)[]): number[] {
  // Both functions run within each round, so a slow spell of the machine tends to hit both and not
  // just one.
  const rounds = Array.from({ length: 15 }, () =>
    measured.map((run) => {
      const start = performance.now();
      run();
      return (performance.now() - start) / 1000;
    }),
  );
  // The shortest time is the one least disturbed by other work. Infinity only satisfies the type
  // of an indexed read.
  return measured.map((_, index) => Math.min(...rounds.map((round) => round[index] ?? Infinity)));
}
