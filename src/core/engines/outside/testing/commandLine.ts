// A stand-in for the programs of outside engines: a script that says and does what a test wants.

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** `body` is JavaScript. It has `say(line)` for a JSON line, `args`, `input` with the whole input, and `next()` for its next line. */
export function commandLine(body: string): string {
  const path = join(mkdtempSync(join(tmpdir(), 'command-line-')), 'claude');
  writeFileSync(path, `#!${process.execPath}\n${beginning}(async () => {\n${body}\n})();\n`, { mode: 0o755 });
  return path;
}

const beginning = `
const args = process.argv.slice(2);
const say = (line) => console.log(JSON.stringify(line));
const text = (said) => say({ type: 'assistant', message: { content: [{ type: 'text', text: said }] } });
const lines = require('node:readline').createInterface({ input: process.stdin })[Symbol.asyncIterator]();
const next = async () => (await lines.next()).value;
`;
