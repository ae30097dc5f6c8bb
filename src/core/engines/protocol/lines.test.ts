/*
 * Cuts agent output into chunks, passes them to a `FrameReader` and compares the frames that come
 * out, and in some tests the logged warnings. `framesOf` uses one reader for all chunks of an
 * output, because the reader keeps an unfinished line between calls. Covered are cuts at any byte,
 * lines that are no frames, a line beyond the limit, and a receiver that throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Log, silentLog } from '../../../base/log/log.ts';
import type { Frame } from './frames.ts';
import { FrameReader, frameLine } from './lines.ts';

/**
 * `size` counts bytes, not characters, so a small one splits "你" or "😀" in the middle.
 */
const framesOf = (output: string, size: number, log = silentLog, longestLine?: number) => {
  const frames: Frame[] = [];
  const reader = new FrameReader((frame) => frames.push(frame), log, longestLine);
  const bytes = Buffer.from(output);
  for (let start = 0; start < bytes.length; start += size) reader.read(bytes.subarray(start, start + size));
  return frames;
};

const remembering = () => {
  const lines: unknown[] = [];
  const log: Log = { ...silentLog, warn: (_source, _message, context) => lines.push(context) };
  return { lines, log };
};

test('frames come out once, whole and in order, wherever the bytes are cut', () => {
  const frames = [
    { type: 'ready' },
    { type: 'token', text: '你好 😀\n\u2028' },
    { type: 'token', text: '' },
    { type: 'toolResult', output: 'x'.repeat(300) },
  ];
  const [ready = '', ...others] = frames.map(frameLine);
  // Mixes in a byte order mark, a CRLF ending, blank lines and printed text between frames. The
  // last frame has no line feed, so it must not come out.
  const output = `\uFEFF${ready.trim()}\r\n\n   \n  ${others.join('Loading model…\n')}{"type":"token","text":"unfinished`;
  for (let size = 1; size <= Buffer.byteLength(output); size++) assert.deepEqual(framesOf(output, size), frames);
});

for (const line of [
  'Traceback (most recent call last):',
  '{"type":',
  'null',
  '7',
  '["type"]',
  '{"text":"no type"}',
  '\xff\0',
]) {
  test(`drops and logs ${JSON.stringify(line)}`, () => {
    const { lines, log } = remembering();
    const frames = framesOf(`${line}\n{"type":"close"}\n\n  \n`, 5, log);
    // The blank lines after the frame leave no entry in the log, so `lines` holds the bad one
    // alone.
    assert.deepEqual([frames, lines], [[{ type: 'close' }], [{ line }]]);
  });
}

test('a line without an end is given up before it fills the memory, and the next frame is read', () => {
  const { lines, log } = remembering();
  const output = `{"type":"a"}\n{"type":"${'x'.repeat(5000)}"}\n{"type":"b"}\n{"type":"c"}\n`;
  // The long line has 51 bytes in the first chunk and 64 in each that follows: 947 after fifteen
  // chunks, 1011 after sixteen. There it passes 1000 and is logged once; the rest is skipped up to
  // its line feed.
  const frames = framesOf(output, 64, log, 1000);
  assert.deepEqual([frames, lines.length], [[{ type: 'a' }, { type: 'b' }, { type: 'c' }], 1]);
});

test('a printed note that the model takes no tools reaches the user as a warning', () => {
  // Not JSON, but it matches the known note regardless of case, so it becomes a frame instead of a
  // log entry.
  const [warning] = framesOf('WARN provider X: Retrying WITHOUT tools\n', 9);
  assert.equal(warning?.type, 'warning');
  assert.equal(warning?.code, 'MODEL_TOOLS_UNSUPPORTED');
});

test('a frame that cannot be handled keeps none of the others back', () => {
  const handled: string[] = [];
  const reader = new FrameReader(({ type }) => {
    if (type === 'b') throw new Error('no');
    handled.push(type);
  }, silentLog);
  reader.read(Buffer.from('{"type":"a"}\n{"type":"b"}\n{"type":"c"}\n'));
  assert.deepEqual(handled, ['a', 'c']);
});
