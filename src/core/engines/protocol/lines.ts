// The agent's output as frames, and frames as lines for its input. However the bytes are cut or joined on their way, every
// frame comes out once, whole and in order. Whatever else the agent's program prints is logged and dropped.

import { CODES } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Frame } from './frames.ts';

const LONGEST_LINE = 64 * 1024 * 1024;
const LINE_FEED = 10;
const SOURCE = 'quorvane-agent';

/** Printed by model libraries inside the agent's program when a model takes no tools. */
const TOOLS_UNSUPPORTED = /declined tool schemas|retrying without tools|tool call is not supported/i;

/** Nothing unless the text is a JSON object with a type. */
function parseFrame(line: string): Frame | undefined {
  try {
    const parsed: unknown = JSON.parse(line);
    return isRecord(parsed) && typeof parsed.type === 'string' ? (parsed as Frame) : undefined;
  } catch {
    return undefined; // No frame: the caller says what becomes of it.
  }
}

/** Reads one process's output; a new process needs a new reader. A receiver that fails on a frame still gets the next. */
export class FrameReader {
  readonly #receive: (frame: Frame) => void;
  readonly #log: Log;
  readonly #longestLine: number;
  /** The line that has no end yet, in pieces: joined only once, or a long one would be copied with every chunk. */
  #unfinished: Buffer[] = [];
  #length = 0;
  #isTooLong = false;

  constructor(receive: (frame: Frame) => void, log: Log, longestLine = LONGEST_LINE) {
    this.#receive = receive;
    this.#log = log;
    this.#longestLine = longestLine;
  }

  /** Hands over the frames that this chunk completes. */
  read(chunk: Buffer): void {
    const frames: Frame[] = [];
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      // Each line is decoded by itself: parsing pieces of one long text takes twice the time.
      const line = this.#length > 0 ? this.#finish(chunk.subarray(start, end)) : chunk.toString('utf8', start, end);
      const frame = this.#frameOf(line.trim());
      if (frame) frames.push(frame);
      start = end + 1;
    }
    if (start < chunk.length) this.#keep(chunk.subarray(start));
    for (const frame of frames) this.#handOver(frame);
  }

  #keep(piece: Buffer): void {
    this.#length += piece.length;
    if (!this.#isTooLong) this.#unfinished.push(piece);
    if (this.#isTooLong || this.#length <= this.#longestLine) return;
    this.#log.warn(SOURCE, '[quorvane-agent] 单行过长已丢弃', { longest: this.#longestLine });
    this.#unfinished = [];
    this.#isTooLong = true;
  }

  /** The kept line with its last piece; empty when it was given up. */
  #finish(last: Buffer): string {
    const line = this.#isTooLong ? '' : Buffer.concat([...this.#unfinished, last]).toString();
    this.#unfinished = [];
    this.#length = 0;
    this.#isTooLong = false;
    return line;
  }

  #frameOf(line: string): Frame | undefined {
    if (line === '') return undefined;
    const frame = parseFrame(line) ?? (TOOLS_UNSUPPORTED.test(line) ? toolsUnsupported() : undefined);
    if (!frame) this.#log.warn(SOURCE, '[quorvane-agent] 非 JSON 行已丢弃', { line: line.slice(0, 200) });
    return frame;
  }

  #handOver(frame: Frame): void {
    try {
      this.#receive(frame);
    } catch (error) {
      this.#log.error(SOURCE, `A "${frame.type}" frame could not be handled`, { message: messageOf(error) });
    }
  }
}

const toolsUnsupported = (): Frame => ({
  type: 'warning',
  code: CODES.toolsUnsupported,
  message: t(
    '当前模型不支持工具调用，本轮已改为无工具作答：定时任务、读写文件、联网等需要工具的操作都不会真正执行。请到「设置 → AI 模型」换一个支持工具调用的模型。',
  ),
});

/** One line for the agent's input. Fields without a value are left out. */
export const frameLine = (frame: Frame): string => `${JSON.stringify(frame)}\n`;
