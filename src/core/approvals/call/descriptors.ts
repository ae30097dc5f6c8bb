// Descriptors such as "Bash(rm -rf build)", by which approval rules name tool calls.

import { posix } from 'node:path';
import { normalizeForMatch } from '../command/normalize.ts';
import { isFileEdit, isShellTool } from '../toolNames.ts';
import type { ToolSubject } from './subjects.ts';
import { normalizeAbs, slashed } from './writtenPaths.ts';

const collapseWs = (text: string) => text.replace(/\s+/g, ' ').trim();

/** Without detours such as "/tmp/../etc/hosts". */
const normalizePathSubject = (path: string) => normalizeAbs(path.trim()) ?? posix.normalize(slashed(path.trim()));

/** One group for each thing that the call does; a rule that names any descriptor of a group speaks for it. */
export const buildDescGroups = (toolName: string, subjects: readonly ToolSubject[]): string[][] =>
  groupsOf(toolName, subjects, (path) => [collapseWs(path), normalizePathSubject(path)]);

/** For what allows a call: a path counts only for where it leads, not for the words that it begins with. */
export const buildAllowGroups = (toolName: string, subjects: readonly ToolSubject[]): string[][] =>
  groupsOf(toolName, subjects, (path) => [normalizePathSubject(path)]);

function groupsOf(
  toolName: string,
  subjects: readonly ToolSubject[],
  spellingsOf: (path: string) => readonly string[],
): string[][] {
  const name = toolName.toLowerCase();
  const aliases = [
    toolName,
    ...(isShellTool(toolName) && name !== 'bash' ? ['Bash'] : []),
    ...(isFileEdit(name) && name !== 'edit' ? ['Edit'] : []),
  ];
  const groups = subjects.flatMap(({ category, text, analysis }) => {
    if (analysis) {
      const parts = analysis.segments.filter(({ source }) => source !== 'fragment');
      return parts.map((segment) => [collapseWs(segment.text)]);
    }
    const normalized = normalizeForMatch(text);
    return [category === 'path' ? spellingsOf(normalized) : [collapseWs(normalized)]];
  });
  const describe = (texts: readonly string[]) =>
    aliases.flatMap((alias) => [...new Set(texts)].map((text) => `${alias}(${text})`));
  return (subjects.length === 0 ? [['']] : groups).map(describe);
}

/** "*" stands for any text; letter case doesn't count. */
export function globMatch(pattern: string, text: string): boolean {
  const [wanted, given] = [pattern.toLowerCase(), text.toLowerCase()];
  let [at, next, star, resume] = [0, 0, -1, 0];
  while (at < given.length) {
    if (wanted[next] === '*') {
      star = next++;
      resume = at;
    } else if (wanted[next] === given[at]) {
      next++;
      at++;
    } else if (star >= 0) {
      next = star + 1;
      at = ++resume;
    } else {
      return false;
    }
  }
  while (wanted[next] === '*') next++;
  return next === wanted.length;
}
