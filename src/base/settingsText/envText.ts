// Changes variables in the text of an `.env` file: one a line. Lines that nobody changes stay as they are.

import { detectEol } from './yamlEdit.ts';

export interface EnvPatch {
  /** Values go on a single line; an absent one is empty. */
  readonly set?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  readonly remove?: readonly string[];
}

const variableLine = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=/;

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
