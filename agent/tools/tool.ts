// What a tool is, and how its input is read: a call that doesn't fit the tool's description gets an answer that lets the
// model repair it.

import { homedir } from 'node:os';
import { join, parse, resolve, sep } from 'node:path';
import { isReservedFileName } from '../../src/base/files/fileName.ts';
import { resolveWithinRoot } from '../../src/base/files/insideRoot.ts';
import { type Loose, record, text } from '../../src/base/loose.ts';
import type { ToolDescription } from '../model/message.ts';

export interface ToolContext {
  /** The session's working folder: relative paths start there. */
  readonly folder: string;
  /** The agent's home folder. */
  readonly home: string;
  /** What commands see. */
  readonly environment: NodeJS.ProcessEnv;
  readonly signal: AbortSignal;
  /** What the model gets to see of a text. */
  readonly mask: (text: string) => string;
  /** Output of a running command. */
  onOutput(stream: 'stdout' | 'stderr', text: string): void;
}

export interface FileChange {
  readonly path: string;
  readonly diff: string;
}

export interface Tool extends ToolDescription {
  readonly toolset: 'file' | 'terminal';
  readonly access: 'read' | 'write' | 'exec';
  /** What the call would change, for whoever has to allow it. */
  preview?(input: Loose, context: ToolContext): Promise<readonly FileChange[]>;
  /** Its text goes to the model; an error's message does so as well. */
  run(input: Loose, context: ToolContext): Promise<string>;
}

/** A schema of named fields; those without "?" are required. */
export function fields(description: Readonly<Record<string, readonly [type: string, meaning: string]>>): Loose {
  const entries = Object.entries(description).map(([name, [type, meaning]]) => ({ name, type, meaning }));
  return {
    type: 'object',
    properties: Object.fromEntries(
      entries.map(({ name, type, meaning }) => [name.replace('?', ''), { type, description: meaning }]),
    ),
    required: entries.filter(({ name }) => !name.endsWith('?')).map(({ name }) => name),
  };
}

/** Throws what the model has to mend. */
export function readInput(written: string, { name, parameters }: ToolDescription): Loose {
  const input = parsed(written, name);
  for (const [field, schema] of Object.entries(record(parameters.properties))) {
    const type = text(record(schema).type);
    const isMissing = input[field] === undefined || input[field] === null;
    const isRequired = (parameters.required as readonly string[]).includes(field);
    if (isMissing ? isRequired : typeof input[field] !== type) {
      throw new Error(`${name} needs "${field}" as a ${type}. Call it again with all required fields.`);
    }
  }
  return input;
}

function parsed(written: string, name: string): Loose {
  try {
    return record(JSON.parse(written || '{}'));
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    throw new Error(
      `The input of ${name} is not valid JSON (${reason}). Nothing was done. Call it again with complete, valid JSON; write long files in several steps.`,
    );
  }
}

export function pathIn(input: Loose, { folder }: Pick<ToolContext, 'folder'>, field = 'path'): string {
  const path = text(input[field]) || '.';
  const isInHome = path === '~' || path.startsWith('~/') || path.startsWith(`~${sep}`);
  const found = resolve(folder, isInHome ? join(homedir(), path.slice(1)) : path);
  const name = process.platform === 'win32' && found.slice(parse(found).root.length).split(sep).find(isTrapOnWindows);
  if (name) throw new Error(`Windows has no files named "${name}". Nothing was done. Choose another name.`);
  return found;
}

/** Node makes such a file, and then no other program can open or delete it; a colon leads into a hidden part of one. */
const isTrapOnWindows = (name: string) => /:|[. ]$/.test(name) || isReservedFileName(name);

export const isWithin = (roots: readonly string[], path: string): boolean =>
  roots.some((root) => resolveWithinRoot(root, path).ok);
