// A conversation as a Markdown document: what was said, on wish with what the employees did and thought. Secrets are masked
// everywhere but in the messages themselves.

import { redactSecrets, redactValue } from '../../../base/log/redaction.ts';
import { clipMiddle } from '../../../base/texts/clip.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { ExportLevel } from '../../../bridge/requests/conversations.ts';
import type { Conversation } from '../conversation.ts';
import { stripMcpCardMarkers } from '../replies/markers.ts';
import type { ToolCallRecord, Utterance, UtteranceMeta } from '../transcripts/utterance.ts';

/**
 * These limits count per piece: one stretch of reasoning, one tool input, one tool output. The
 * document as a whole has no limit.
 */
const MAX_REASONING = 20_000;
const MAX_TOOL_INPUT = 4000;
const MAX_TOOL_OUTPUT = 8000;

export function buildConversationMarkdown(
  { title }: Pick<Conversation, 'title'>,
  utterances: readonly Utterance[],
  exportedAt: number,
  level: ExportLevel = 'chat',
): string {
  // A line break would end the heading early, so a run of them becomes one space.
  const heading = `# ${(title || t('对话')).replace(/[\r\n]+/g, ' ')}`;
  const time = `> ${t('导出时间：{time}', { time: readableTime(exportedAt) })}`;
  const blocks = [heading, time, ...utterances.flatMap((utterance) => blocksOf(utterance, level))];
  return `${blocks.join('\n\n').trimEnd()}\n`;
}

function blocksOf(utterance: Utterance, level: ExportLevel): readonly string[] {
  const { content, kind, speakerId, speakerName, timestamp, toolCalls = [], meta = {} } = utterance;
  // Line ends are unified first, because ^ also matches between \r and \n and would put a second
  // mark there. Empty lines get the mark too, which keeps the quote in one piece.
  if (kind === 'system') return [redactSecrets(content).replace(/\r\n?/g, '\n').replace(/^/gm, '> ')];
  const speaker = speakerId === 'user' ? t('我') : speakerName || speakerId || t('助手');
  const hasWork = level !== 'chat';
  // Parts that do not apply are empty strings and are filtered out, so no gaps remain. Tool calls
  // are listed at every level, at 'chat' by their first line only; 'thinking' includes all the
  // work as well.
  return [
    `### ${speaker} · ${readableTime(timestamp)}`,
    level === 'thinking' ? thoughts(meta) : '',
    stripMcpCardMarkers(content),
    toolCalls.map((call) => callLines(call, hasWork)).join('\n'),
    hasWork ? changedFiles(meta) : '',
    meta.stopped ? `*${t('（本条回复被中途停止）')}*` : '',
  ].filter((block) => block.trim() !== '');
}

function thoughts({ reasoning }: UtteranceMeta): string {
  if (!reasoning?.text.trim()) return '';
  // Without an end time the difference is negative or 0 and is shown as 0. From 1000 to 3600 ms is
  // 2.6 seconds, shown as 3.
  const seconds = Math.max(0, Math.round(((reasoning.endedAt || 0) - (reasoning.startedAt || 0)) / 1000));
  const summary = t('思考过程（{seconds} 秒）', { seconds });
  // The order counts: masking comes before clipping, since a cut through a secret could leave a
  // piece that no longer looks like one, and the fence comes last so that clipping cannot remove
  // it.
  return `<details><summary>${summary}</summary>\n\n${fenced(clipMiddle(redactSecrets(reasoning.text), MAX_REASONING))}\n\n</details>`;
}

function callLines({ toolName, status, toolInput, output }: ToolCallRecord, hasWork: boolean): string {
  const ending = status === 'error' ? t('失败') : status === 'pending' ? t('未完成') : t('完成');
  const line = `- ${t('工具')} \`${toolName || 'tool'}\`（${ending}）`;
  if (!hasWork) return line;
  // Masked twice: first as a structure, while the keys are still at hand, then as text.
  const input = toolInput ? redactSecrets(JSON.stringify(redactValue(toolInput), null, 2)) : '';
  // Output that is not a string is left out.
  const said = typeof output === 'string' ? redactSecrets(output) : '';
  return [
    line,
    ...(input.trim() ? [indented(fenced(clipMiddle(input, MAX_TOOL_INPUT), 'json'))] : []),
    ...(said.trim() ? [`  ${t('输出')}：\n${indented(fenced(clipMiddle(said, MAX_TOOL_OUTPUT)))}`] : []),
    '',
  ].join('\n\n');
}

function changedFiles({ turnDiff = [] }: UtteranceMeta): string {
  const lines = turnDiff.map(({ path, added = 0, removed = 0 }) => `- \`${path}\` (+${added} \u2212${removed})`);
  return lines.length > 0 ? `${t('本轮改动的文件')}：\n\n${lines.join('\n')}` : '';
}

/** No text can end its own fence. */
function fenced(text: string, language = ''): string {
  // One backtick more than the longest run inside, and at least three. Text that holds ``` gets a
  // fence of four; text without any gets max(2) + 1 = 3.
  const longest = Math.max(2, ...[...text.matchAll(/`+/g)].map(([marks]) => marks.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}

/**
 * Two spaces keep a block inside its list item. Empty lines are skipped, so no trailing blanks
 * arise.
 */
const indented = (text: string): string => text.replace(/^(?=.)/gm, '  ');

const readableTime = (time: number): string =>
  new Date(time).toLocaleString(getLocale(), { dateStyle: 'medium', timeStyle: 'short' });
