// Tells calls that only look around from those that do something, so that a conversation can show them folded. For display
// only: what may run unasked is decided elsewhere.

import { TOOL_ROWS } from '../../../../agent/contract.ts';
import { record, text } from '../../../base/loose.ts';
import { isReadOnlyToolName, isShellTool } from '../../approvals/toolNames.ts';

const EXPLORE_PROGRAMS: ReadonlySet<string> = new Set(
  `cat head tail less more ls ll dir tree pwd wc file stat grep egrep fgrep rg ag ack find fd which where type du
  get-content get-childitem select-string gc gci sls`.split(/\s+/),
);
const EXPLORE_UNSAFE_ARGS = /\s(-(exec|execdir|ok|okdir|delete|fls)[\s=]|-fprint|--output|--pre)/i;
const LONGEST_COMMAND = 2000;

/** A read-only tool that reads, lists or searches, or a shell command that does. */
export const isExploreToolCall = (toolName: string, toolInput: unknown): boolean =>
  isShellTool(toolName)
    ? isExploreShellCommand(record(toolInput).command)
    : isReadOnlyToolName(toolName) &&
      (TOOL_ROWS.has(toolName) || /read|view|open|list|ls|search|find|grep|glob|fetch/.test(toolName));

/** True for programs that read, joined by pipes at most: nothing is written, started or filled in. */
export function isExploreShellCommand(command: unknown): boolean {
  const given = text(command).trim();
  if (given === '' || given.length > LONGEST_COMMAND || /[;&`$<>\r\n]|\|\|/.test(given)) return false;
  return given.split('|').every((segment) => {
    const unquoted = segment.replace(/["']/g, '');
    return EXPLORE_PROGRAMS.has(programOf(segment)) && !EXPLORE_UNSAFE_ARGS.test(` ${unquoted} `);
  });
}

/** The first word's file name, without the path, quotes and ending that it may carry. */
function programOf(segment: string): string {
  const [word = ''] = segment.trim().split(/\s/);
  const [name = ''] = /[^/\\]*$/.exec(word.replace(/^["']|["']$/g, '')) ?? [];
  return name.toLowerCase().replace(/\.exe$/, '');
}
