// What the employees' tools are called for people, and which field of their input says what they act on.

import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type { ToolCall } from '../bridge.ts';
import type { IconName } from '../parts/icons.ts';
import { visibleText } from '../parts/visibleText.ts';

interface ToolWords {
  readonly icon: IconName;
  readonly name: string;
  readonly subject: string;
}

const tools: Readonly<Record<string, ToolWords>> = {
  terminal: { icon: 'terminal', name: i18nKey('终端命令'), subject: 'command' },
  read_file: { icon: 'file', name: i18nKey('读取文件'), subject: 'path' },
  write_file: { icon: 'edit', name: i18nKey('写入文件'), subject: 'path' },
  edit_file: { icon: 'edit', name: i18nKey('修改文件'), subject: 'path' },
  list_directory: { icon: 'folder', name: i18nKey('查看文件夹'), subject: 'path' },
  search_files: { icon: 'search', name: i18nKey('搜索文件'), subject: 'pattern' },
};

export const toolIcon = (toolName: string): IconName => tools[toolName]?.icon ?? 'tool';

export const toolTitle = (toolName: string): string => t(tools[toolName]?.name ?? toolName);

export function subjectOf({ toolName, toolInput = {} }: Pick<ToolCall, 'toolName' | 'toolInput'>): string {
  const subject = toolInput[tools[toolName]?.subject ?? ''] ?? Object.values(toolInput)[0] ?? '';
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
