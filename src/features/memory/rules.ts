// Finds by plain rules what may be worth remembering of a chat, so that something is remembered without any model, too.

import { headOf } from '../../base/texts/clip.ts';
import { t } from '../../base/texts/translate.ts';
import type { NewFragment } from './fragments.ts';

export interface ChatMessage {
  /** "user", "assistant" or another role. */
  readonly role: string;
  readonly content: string;
  /** Milliseconds since 1970. */
  readonly at?: number;
}

/**
 * The rules don't decide on a level; whoever saves these has to add `distillLevel`.
 */
export type Found = Omit<NewFragment, 'distillLevel'>;

const MOST_TOPICS = 3;
const MAX_TOPIC = 100;
const MOST_DECISIONS = 3;
const MOST_PATTERNS = 5;
const MOST_FIXES = 3;

/**
 * The same mark has to stand on both sides, with the closing one right behind the ending: `app.ts`
 * in backticks is found, `app.tsx` is not. The marks are part of the match. The cap of 300 keeps a
 * lone quote from starting a long search.
 */
const sourceFiles = /`[^`"\n]{1,300}\.(?:ts|js|vue|py|go|rs|java)`|"[^`"\n]{1,300}\.(?:ts|js|vue|py|go|rs|java)"/g;
/**
 * The lazy middle ends at the next fence, so two blocks stay two matches. A block without a
 * closing fence is not found.
 */
const codeBlocks = /```[\s\S]*?```/g;

/**
 * The summary comes first and is there even for an empty chat. Facts, decisions and code are taken
 * from replies only, fixes from messages of any role. One message can give several findings: a
 * long reply that recommends a fix counts as a decision and as a bug fix.
 */
export function distillByRules(messages: readonly ChatMessage[]): readonly Found[] {
  const said = messages.filter(({ role }) => role === 'assistant').map(({ content }) => content);
  return [
    summaryOf(messages, said.length),
    ...said.flatMap(factsIn),
    ...said
      .filter((content) => content.length > 50 && /建议|推荐|选择|决定|方案/.test(content))
      .slice(0, MOST_DECISIONS)
      .map((content) => ({ type: 'decision', content: headOf(content, 300), importance: 0.8, tags: ['decision'] })),
    ...said.flatMap(codePatternIn).slice(0, MOST_PATTERNS),
    ...messages
      .filter(({ content }) => content.length > 30 && /修复|bug|错误|报错|异常|fix/i.test(content))
      .slice(0, MOST_FIXES)
      .map(({ content }) => ({
        type: 'bug_fix',
        content: headOf(content, 300),
        importance: 0.7,
        tags: ['bug', 'fix'],
      })),
  ];
}

function summaryOf(messages: readonly ChatMessage[], replies: number): Found {
  // The first three user messages, not the latest ones, each shortened by itself so that a long
  // one can't push out the others.
  const topics = messages
    .filter(({ role }) => role === 'user')
    .slice(0, MOST_TOPICS)
    .map(({ content }) => headOf(content, MAX_TOPIC))
    .join('; ');
  const content = t('对话共{p0}轮。用户话题: {topics}。助手回复{p1}次。', { p0: messages.length, topics, p1: replies });
  return { type: 'conversation_summary', content, importance: 0.5, tags: ['summary'] };
}

/**
 * Gives none, one or two facts, as the two checks are independent. `match` gives null when no file
 * is named, so no empty list of files is remembered.
 */
function factsIn(content: string): readonly Found[] {
  const files = content.match(sourceFiles);
  return [
    ...(/使用|技术栈|框架|依赖/.test(content)
      ? [{ type: 'fact', content: headOf(content, 200), importance: 0.6, tags: ['tech'] }]
      : []),
    ...(files
      ? [{ type: 'fact', content: t('涉及文件: {p0}', { p0: files.join(', ') }), importance: 0.4, tags: ['files'] }]
      : []),
  ];
}

/**
 * One finding for each reply, however many blocks it has: with three blocks the text says 3 and
 * quotes the first, fences included.
 */
function codePatternIn(content: string): readonly Found[] {
  const blocks = content.match(codeBlocks);
  if (!blocks) return [];
  const example = t('代码示例 ({p0}段): {p1}', { p0: blocks.length, p1: headOf(blocks[0], 200) });
  return [{ type: 'code_pattern', content: example, importance: 0.6, tags: ['code'] }];
}
