// The key under which a person's grant is remembered for the rest of a session: the same command in the same folder, the
// same web site, or the same thing.

import { createHash } from 'node:crypto';
import { analyzeCommand, type CommandAnalysis } from '../command/analyze.ts';
import { isInterpreter } from '../command/code.ts';
import { isShell } from '../command/shells.ts';
import { readingsOf } from '../rules/match.ts';
import { isShellTool } from '../toolNames.ts';

const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);

const canonicalQuoted = (body: string) => `'${body.replaceAll("'", `'\\''`)}'`;

const PARTS = /[ \t]+|\\[\s\S]|'([^']*)'|"((?:[^"\\]|\\[\s\S])*)"|[\s\S]/g;

/** Spellings of one command that differ in blanks or quotes become the same. */
export function canonicalizeCommand(text: string): string {
  const given = text.replace(/\r\n?/g, '\n');
  let canonical = '';
  for (const { 0: part, 1: single, 2: double, index } of given.matchAll(PARTS)) {
    if (part === '"' || part === "'") {
      // Never closed.
      canonical += given.slice(index);
      break;
    }
    const body = double !== undefined && /[$`\\!]/.test(double) ? undefined : (single ?? double);
    canonical += body === undefined ? part.replace(/^[ \t]+$/, ' ') : canonicalQuoted(body);
  }
  return canonical
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim();
}

/** For these, blanks and quotes within a text are part of what it does. */
const isExactKeyProgram = (program: string) =>
  isShell(program) || isInterpreter(program) || /^(?:eval|ssh|xargs|[gmn]?awk|g?sed|env)$/.test(program);

function needsExactText(subject: string, { opaque, segments }: CommandAnalysis): boolean {
  if (subject.includes('<<') || opaque.length > 0) return true;
  return segments.some((segment) => readingsOf(segment).some(({ program }) => isExactKeyProgram(program)));
}

export function approvalKindKey(toolName: string, given: string, options: { readonly cwd?: string } = {}): string {
  const tool = toolName.trim().toLowerCase();
  const subject = given.trim();
  if (isShellTool(tool)) {
    const isExact = needsExactText(subject, analyzeCommand(subject));
    const command = isExact ? subject : canonicalizeCommand(subject);
    return `${tool}:${isExact ? 'exact' : 'cmd'}:${digest(`${options.cwd?.trim() ?? ''}\0${command}`)}`;
  }
  const origin = /^[a-z][a-z\d+.-]*:\/\/[^\s/?#]+(?=[^\s]*$)/i.exec(subject)?.[0];
  if (origin) return `${tool}:${origin.toLowerCase()}`;
  return subject === '' ? `${tool}:*` : `${tool}:obj:${digest(subject)}`;
}
