// Asks a model what is worth remembering of a chat, and reads its answer.

import { list, number, record, text } from '../../base/loose.ts';
import { headOf } from '../../base/texts/clip.ts';
import { withoutThoughts } from '../../core/models/replyJson/thoughts.ts';
import type { ChatMessage, Found } from './rules.ts';

const MAX_MESSAGE = 500;
const USUAL_IMPORTANCE = 0.6;

export const distillPrompt = (messages: readonly ChatMessage[]): string =>
  `你是记忆蒸馏助手。从以下对话中提取关键信息，按类型分类输出 JSON 数组。

类型说明：
- fact: 事实性信息（技术栈、架构决策、配置等）
- decision: 明确的决策和理由
- code_pattern: 代码模式和最佳实践
- bug_fix: Bug 修复方案
- requirement: 产品需求和约束

输出格式：
[{"type":"fact","content":"...","importance":0.8},...]

对话内容：
${messages.map(({ role, content }) => `[${role}]: ${headOf(content, MAX_MESSAGE)}`).join('\n')}

请直接输出 JSON 数组，不要其他文字。`;

export interface EngineReply {
  /** How many items the model named, those without content too. */
  readonly count: number;
  readonly found: readonly Found[];
}

/** Nothing when the reply holds no list. Fails when the list can't be read. */
export function readEngineReply(reply: string): EngineReply | undefined {
  const answer = withoutThoughts(reply);
  const [start, end] = [answer.indexOf('['), answer.lastIndexOf(']')];
  if (start < 0 || end < start) return undefined;
  const items = list(JSON.parse(answer.slice(start, end + 1))).map(record);
  const found = items
    .filter(({ type, content }) => text(type) !== '' && text(content) !== '')
    .map(({ type, content, importance }) => ({
      type: text(type),
      content: text(content),
      importance: Math.min(Math.max(number(importance), 0), 1) || USUAL_IMPORTANCE,
      tags: ['engine-distilled', text(type)],
    }));
  return { count: items.length, found };
}
