// Copies what an agent notes in its events log into the application's log while it runs, one readable line each. Lines
// from before the start are never shown, later ones once.

import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, text } from '../../../base/loose.ts';

const INTERVAL_MS = 500;
const MAX_VALUE = 100;
const MAX_PREVIEW = 800;
const MAX_FOREIGN_LINE = 400;
const SOURCE = 'quorvane-agent';

export interface EventsLogTailer {
  stop(): void;
  /** Reads what was written just before the end, too. */
  drainOnceAndStop(): void;
}

/** `kind` names the run in the log, such as "delegate". Without an agent home there is nothing to follow. */
export function startEventsLogTailer(agentHome: string | undefined, log: Log, kind: string): EventsLogTailer {
  if (!agentHome) return { stop: () => {}, drainOnceAndStop: () => {} };
  const lines = followLines(join(agentHome, 'logs', 'events.jsonl'));
  const read = () => {
    try {
      for (const line of lines()) log.info(SOURCE, `[quorvane-agent ${kind} event] ${preview(line)}`);
    } catch (error) {
      log.info(SOURCE, `[quorvane-agent ${kind} event-tailer] read failed: ${messageOf(error)}`);
    }
  };
  const timer = setInterval(read, INTERVAL_MS);
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    clearInterval(timer);
  };
  return {
    stop,
    drainOnceAndStop: () => {
      if (!isStopped) read();
      stop();
    },
  };
}

/** Gives at each call the lines that were completed since the last one. */
function followLines(path: string): () => string[] {
  let position = sizeOf(path);
  let unfinished = '';
  let decode = createChunkDecoder();

  const startOver = () => {
    position = 0;
    unfinished = '';
    decode = createChunkDecoder();
  };

  return () => {
    const size = sizeOf(path);
    // It was deleted, or emptied and begun anew.
    if (size < position) startOver();
    if (size === position) return [];
    const bytes = readFrom(path, position);
    position += bytes.length;
    const lines = (unfinished + decode(bytes)).split('\n');
    unfinished = lines.pop() ?? '';
    return lines.map((line) => line.trim()).filter((line) => line !== '');
  };
}

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

function readFrom(path: string, position: number): Uint8Array {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(Math.max(0, fstatSync(file).size - position));
    return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, position));
  } finally {
    closeSync(file);
  }
}

function preview(line: string): string {
  let event: Loose;
  try {
    event = JSON.parse(line);
  } catch {
    return line.slice(0, MAX_FOREIGN_LINE);
  }
  const { ts, source, kind, ...more } = Object(event);
  const fields = Object.entries(more).map(([name, value]) => ` ${name}=${shown(value)}`);
  const timeOfDay = text(ts).slice(11, 19);
  return `[${timeOfDay}] ${text(source, '?')}/${text(kind, '?')}${fields.join('')}`.slice(0, MAX_PREVIEW);
}

const shown = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value)).slice(0, MAX_VALUE);
