// For which processors a program of macOS was built, from the first bytes of its file.

import { closeSync, openSync, readSync } from 'node:fs';

const HEADER_BYTES = 4096;
const MOST_PARTS = 8;
const thin = [0xfeedface, 0xfeedfacf];
const thinSwapped = [0xcefaedfe, 0xcffaedfe];
/** With the size of an entry, and whether its numbers are swapped. */
const universal = new Map([
  [0xcafebabe, { size: 20, isSwapped: false }],
  [0xcafebabf, { size: 32, isSwapped: false }],
  [0xbebafeca, { size: 20, isSwapped: true }],
  [0xbfbafeca, { size: 32, isSwapped: true }],
]);
/** By the names that Node gives them. */
const processors = new Map([
  [7, 'ia32'],
  [0x01000007, 'x64'],
  [12, 'arm'],
  [0x0100000c, 'arm64'],
]);

export function readMachOArchsFromBuffer(bytes: Buffer): readonly string[] | undefined {
  if (bytes.length < 8) return undefined;
  const magic = bytes.readUInt32BE(0);
  const wordAt = (at: number, isSwapped: boolean) => (isSwapped ? bytes.readUInt32LE(at) : bytes.readUInt32BE(at));
  const nameAt = (at: number, isSwapped: boolean) => processors.get(wordAt(at, isSwapped)) ?? 'other';
  if (thin.includes(magic) || thinSwapped.includes(magic)) {
    return bytes.length < 12 ? undefined : [nameAt(4, thinSwapped.includes(magic))];
  }
  const form = universal.get(magic);
  if (!form) return undefined;
  const count = wordAt(4, form.isSwapped);
  if (count === 0 || count > MOST_PARTS || bytes.length < 8 + count * form.size) return undefined;
  return Array.from({ length: count }, (_, at) => nameAt(8 + at * form.size, form.isSwapped));
}

export function readMachOArchsFromFile(path: string): readonly string[] | undefined {
  try {
    const file = openSync(path, 'r');
    try {
      const bytes = Buffer.alloc(HEADER_BYTES);
      return readMachOArchsFromBuffer(bytes.subarray(0, readSync(file, bytes)));
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}
