// What a tool is, and where the paths in its input lead.

import { homedir } from 'node:os';
import { join, parse, resolve, sep } from 'node:path';
import { isReservedFileName } from '../../src/base/files/fileName.ts';
import { resolveWithinRoot } from '../../src/base/files/insideRoot.ts';
import { type Loose, text } from '../../src/base/loose.ts';
import type { ModelPlace } from '../../src/base/onPremises.ts';
import type { Connectors, ConnectorTool } from '../connectors/connectors.ts';
import type { TOOLS, ToolName } from '../contract.ts';
import type { DataReader } from '../data/access.ts';
import type { ToolDescription } from '../model/message.ts';
import { nameOnDisk } from './nameOnDisk.ts';
import type { Confinement } from './sandbox.ts';

export interface CompanyData extends DataReader {
  /** The agent's settings. */
  readonly config: Loose;
  /** Who reads the answers; absent when it isn't one model alone. */
  readonly model?: ModelPlace | undefined;
}

export interface ToolContext {
  /** The session's working folder: relative paths start there. */
  readonly folder: string;
  /** The agent's home folder. */
  readonly home: string;
  /** The conversation's session. */
  readonly sessionId: string;
  /** What commands see. */
  readonly environment: NodeJS.ProcessEnv;
  /** The application's own data. */
  readonly applicationData?: string | undefined;
  /** How far commands reach; absent: as far as the user's own programs. */
  readonly confinement?: Confinement | undefined;
  /** The files that the session knows, by path: a digest of the content that it last read or wrote. */
  readonly knownFiles: Map<string, string>;
  /** Absent where there is none to ask. */
  readonly companyData?: CompanyData | undefined;
  readonly connectors?: Connectors | undefined;
  /** Of the team in which the employee works. */
  readonly board?: string | undefined;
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

/** What it does and which inputs it takes stands in `TOOLS`: a tool that differs from its row doesn't compile. */
export type Tool<Name extends ToolName = ToolName> = Name extends ToolName ? ToolNamed<Name> : never;

interface ToolNamed<Name extends ToolName> extends ToolDescription {
  readonly name: Name;
  readonly parameters: Fields<keyof (typeof TOOLS)[Name]['inputs'] & string>;
  /** What the call would change, for whoever has to allow it. */
  preview?(input: Inputs<Name>, context: ToolContext): Promise<readonly FileChange[]>;
  /** Its text goes to the model; an error's message does so as well. */
  run(input: Inputs<Name>, context: ToolContext): Promise<string>;
}

/** What a turn can offer. Tools of connectors have no row: what they do, only their names tell. */
export type AnyTool = Tool | ConnectorTool;

/** Only what the tool's row names: everything else would be used unjudged. */
type Inputs<Name extends ToolName> = Readonly<Partial<Record<keyof (typeof TOOLS)[Name]['inputs'], unknown>>>;

/** A schema of exactly these fields. */
interface Fields<Name extends string> extends Loose {
  readonly properties: Readonly<Record<Name, Loose>>;
  readonly required: readonly Name[];
}

type WithoutMark<Name extends string> = Name extends `${infer Bare}?` ? Bare : Name;

/** Those without "?" are required. */
export function fields<Name extends string>(
  description: Readonly<Record<Name, readonly [type: string, meaning: string]>>,
): Fields<WithoutMark<Name>> {
  const names = Object.keys(description) as Name[];
  const properties = names.map((name) => {
    const [type, meaning] = description[name];
    return [name.replace('?', ''), { type, description: meaning }];
  });
  return {
    type: 'object',
    properties: Object.fromEntries(properties),
    required: names.filter((name) => !name.endsWith('?')) as WithoutMark<Name>[],
  };
}

export function pathIn<Field extends string = 'path'>(
  input: Readonly<Partial<Record<NoInfer<Field>, unknown>>>,
  { folder }: Pick<ToolContext, 'folder'>,
  field: Field = 'path' as Field,
): string {
  const path = text(input[field]) || '.';
  const isInHome = path === '~' || path.startsWith('~/') || path.startsWith(`~${sep}`);
  const found = resolve(folder, isInHome ? join(homedir(), path.slice(1)) : path);
  const name = process.platform === 'win32' && found.slice(parse(found).root.length).split(sep).find(isTrapOnWindows);
  if (name) throw new Error(`Windows has no files named "${name}". Nothing was done. Choose another name.`);
  return nameOnDisk(found);
}

/** Node makes such a file, and then no other program can open or delete it; a colon leads into a hidden part of one. */
const isTrapOnWindows = (name: string) => /:|[. ]$/.test(name) || isReservedFileName(name);

export const isWithin = (roots: readonly string[], path: string): boolean =>
  roots.some((root) => resolveWithinRoot(root, path).ok);
