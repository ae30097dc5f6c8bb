/*
 * Runs hand-made bytes through the decoders and compares text, reported encoding and cutting
 * points. Tables drive the decoding of whole contents and the two prefix functions. The last tests
 * send pieces through one stateful decoder and name the platform themselves, so the Windows path
 * runs on every system.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  completeGbkPrefixLength,
  completeUtf8PrefixLength,
  createChunkDecoder,
  decodeTextBytes,
} from './textDecoding.ts';

const bytes = (...parts: (string | readonly number[])[]) =>
  Buffer.concat(parts.map((part) => Buffer.from(part as string)));
const chineseGbk = [0xd6, 0xd0, 0xce, 0xc4];

// The damaged text has five whole characters for one replacement, and 5 >= 1 * 4 keeps it UTF-8.
// The GBK that is UTF-8 in parts gives one whole character and two replacements, and 1 < 8 sends
// it to GB18030.
for (const [what, content, truncated, text, encoding] of [
  ['UTF-8 with a mark', bytes([0xef, 0xbb, 0xbf], 'abc'), false, 'abc', 'utf-8'],
  ['little-endian UTF-16', bytes([0xff, 0xfe, 0x2d, 0x4e]), false, '中', 'utf-16le'],
  ['big-endian UTF-16', bytes([0xfe, 0xff, 0x4e, 0x2d]), false, '中', 'utf-16be'],
  ['GBK', bytes(chineseGbk), false, '中文', 'gb18030'],
  ['nothing', bytes(), false, '', 'utf-8'],
  ['UTF-8 with a damaged byte', bytes('甲方：上海\n', [0xe4, 0xb8, 0x0a]), false, '甲方：上海\n\ufffd\n', 'utf-8'],
  ['GBK that is UTF-8 in parts', bytes([0xc1, 0xaa, 0xcd, 0xa8]), false, '联通', 'gb18030'],
  ['cut-off UTF-8', bytes('中', [0xe6, 0x96]), true, '中', 'utf-8'],
  ['cut-off GBK', bytes(chineseGbk.slice(0, 3)), true, '中', 'gb18030'],
  ['cut-off UTF-16', bytes([0xff, 0xfe, 0x2d, 0x4e, 0x3d, 0xd8, 0x00]), true, '中', 'utf-16le'],
] as const) {
  test(`recognises ${what}`, () => {
    assert.deepEqual(decodeTextBytes(content, { truncated }), { text, encoding });
  });
}

// The UTF-8 count looks back from the end, the GBK count walks from the start. So a final digit
// completes UTF-8, but after 0x81 it announces four bytes in GB18030, and only the first byte
// counts.
for (const [what, content, utf8, gbk] of [
  ['ASCII', [0x61], 1, 1],
  ['an ASCII character and two stray bytes', [0x61, 0x80, 0x80], 1, 3],
  ['four stray bytes', [0x80, 0x80, 0x80, 0x80], 4, 4],
  ['the beginning of an emoji', [0x61, 0xf0, 0x9f, 0x98], 1, 3],
  ['a lead byte and a digit', [0x61, 0x81, 0x30], 3, 1],
] as const) {
  test(`knows where ${what} can be cut`, () => {
    assert.equal(completeUtf8PrefixLength(Buffer.from(content)), utf8);
    assert.equal(completeGbkPrefixLength(Buffer.from(content)), gbk);
  });
}

/**
 * The decoder is made once, before map runs, so all chunks share its pending bytes.
 */
const decodeAll = (chunks: readonly Uint8Array[], platform: NodeJS.Platform) =>
  chunks.map(createChunkDecoder(true, platform));

test('characters split between chunks arrive whole', () => {
  const text = 'a中文👍b';
  const pieces = [...Buffer.from(text)].map((byte) => Buffer.from([byte]));
  assert.equal(decodeAll(pieces, 'linux').join(''), text);
  assert.equal(decodeAll(pieces, 'win32').join(''), text);
});

test('on Windows each line is read in its own encoding', () => {
  // The first chunk ends in the middle of a GBK line and of a character: 0xce waits for 0xc4, and
  // the line stays GBK in the second chunk.
  const chunks = [
    bytes(chineseGbk, '\n中文\n', chineseGbk.slice(0, 3)),
    bytes(chineseGbk.slice(3), chineseGbk, '\nend'),
  ];
  assert.deepEqual(decodeAll(chunks, 'win32'), ['中文\n中文\n中', '文中文\nend']);
});
