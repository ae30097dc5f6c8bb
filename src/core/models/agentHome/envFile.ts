// The agent's `.env`: one variable a line, where it finds its keys. Lines that nobody changes stay as they are.

import { join } from 'node:path';
import { readText } from '../../../base/files/sharedFile.ts';
import { providerToEnvName } from '../catalog/providers.ts';
import { type TextEdit, updateAgentConfigText, updateAgentHomeFileText } from './configFile.ts';
import { detectEol } from './configText.ts';

export interface EnvPatch {
  /** Values go on a single line; an absent one is empty. */
  readonly set?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  readonly remove?: readonly string[];
}

const variableLine = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=/;

const envPath = (home: string) => join(home, '.env');

/** The new text; nothing when it already says so. */
export function patchEnvText(text: string, { set = {}, remove = [] }: EnvPatch): string | undefined {
  const wanted = new Map(Object.entries(set).map(([name, value]) => [name, lineOf(name, value)]));
  const missing = new Map(wanted);
  const before = text === '' ? [] : text.split(/\r?\n/);
  const lines = before.flatMap((line) => {
    const name = variableLine.exec(line)?.[1] ?? '';
    if (remove.includes(name)) return [];
    missing.delete(name);
    return [wanted.get(name) ?? line];
  });
  const isSame = missing.size === 0 && lines.length === before.length && lines.every((line, at) => line === before[at]);
  if (isSame) return undefined;
  const kept = [...withoutTrailingBlanks(lines), ...missing.values()];
  return kept.map((line) => line + detectEol(text)).join('');
}

const lineOf = (name: string, value: unknown) => `${name}=${String(value ?? '').replaceAll(/[\r\n]/g, '')}`;
const withoutTrailingBlanks = (lines: readonly string[]) =>
  lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1);

/** Every variable with its value, without the quotes around it. Of several lines the first counts. */
export const readAgentEnv = (home: string): Record<string, string> =>
  Object.fromEntries(entriesOf(home).map(([name, value]) => [name.replace(/^export\s+/, ''), value]));

/** The key as the agent finds it: a line with "export" is none to it. */
export function readAgentEnvApiKey(home: string, provider: string): string | undefined {
  const wanted = providerToEnvName(provider);
  return entriesOf(home).findLast(([name]) => name === wanted)?.[1] || undefined;
}

/** Last line first, so that the first one wins in a record. */
function entriesOf(home: string): [name: string, value: string][] {
  const lines = readText(envPath(home)).split(/\r?\n/);
  const variables = lines.map((line) => line.trim()).filter((line) => !line.startsWith('#') && line.includes('='));
  return variables.toReversed().map((line) => {
    const [name = ''] = line.split('=', 1);
    const value = line.slice(name.length + 1).trim();
    return [name.trim(), value.replace(/^["']/, '').replace(/["']$/, '')];
  });
}

/** True when it wrote, like its siblings. */
export const updateAgentEnvText = (home: string, edit: TextEdit): boolean =>
  updateAgentHomeFileText(envPath(home), edit);

export const updateAgentEnv = (home: string, patch: EnvPatch): boolean =>
  updateAgentEnvText(home, (text) => patchEnvText(text, patch));

export const upsertEnv = (home: string, values: NonNullable<EnvPatch['set']>): boolean =>
  updateAgentEnv(home, { set: values });

/** What is handed to those who change the agent's files. */
export const agentHomeFiles = { updateConfigText: updateAgentConfigText, updateEnv: updateAgentEnv };
export type AgentHomeFiles = typeof agentHomeFiles;
