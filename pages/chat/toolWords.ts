// How the calls of the employees' tools are shown.

import { TOOL_ROWS } from '../../agent/contract.ts';
import { t } from '../../src/base/texts/translate.ts';
import type { ToolCall } from '../bridge.ts';
import type { IconName } from '../parts/icons.ts';
import { visibleText } from '../parts/visibleText.ts';

export const toolIcon = (toolName: string): IconName => TOOL_ROWS.get(toolName)?.icon ?? 'tool';

/** The agent calls a connector's tool "mcp__github__list_issues". */
const readable = (toolName: string) => toolName.replace(/^mcp__(.+?)__(.+)$/, '$1 · $2');

export const toolTitle = (toolName: string): string => t(TOOL_ROWS.get(toolName)?.title ?? readable(toolName));

/** The first of its inputs that the call has. */
export function subjectOf({ toolName, toolInput = {} }: Pick<ToolCall, 'toolName' | 'toolInput'>): string {
  const inputs = [...Object.keys(TOOL_ROWS.get(toolName)?.inputs ?? {}), ...Object.keys(toolInput)];
  const subject = inputs.map((name) => toolInput[name]).find((value) => value !== undefined && value !== '') ?? '';
  return visibleText(typeof subject === 'string' ? subject : JSON.stringify(subject));
}

/** What a file gets and loses through the call, one line each; empty for other tools. */
export function changeOf({ toolInput = {}, fileChanges }: ToolCall): string {
  if (fileChanges) return fileChanges.map(({ diff }) => diff).join('\n');
  const { old_text: before, new_text: after, content } = toolInput;
  return [...marked('-', before), ...marked('+', after ?? content)].join('\n');
}

const marked = (sign: string, text: unknown): readonly string[] =>
  typeof text === 'string' && text !== ''
    ? text
        .replace(/\n$/, '')
        .split('\n')
        .map((line) => sign + line)
    : [];
