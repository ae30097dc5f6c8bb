// The history that goes in front of a message when the agent has lost the conversation: the last turns as plain text,
// within a budget. The caller puts the new message right behind it.

import { text } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { stripMcpCardMarkers } from '../../replies/markers.ts';
import { isPmRoleId } from '../../roles/projectManager.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import { modelFacingContent, withoutTimelineEntries } from './replay.ts';

export const DEFAULT_RECENT = 60;
/** For models with a small context window. */
export const SMALL_WINDOW_RECENT = 12;
export const DEFAULT_PER_MSG_MAX_CHARS = 2000;
export const MAX_PREFILL_CHARS = prefillBudget(process.env.QUORVANE_PREFILL_MAX_CHARS);

const HEAD_RATIO = 0.4;
const GAP = ' … ';

/** Seen by the role that answers now: "assistant" is that role itself, "system" the project manager. */
export interface PrefillTurn {
  readonly role: 'assistant' | 'system' | 'user';
  readonly speakerName?: string;
  /** One line. */
  readonly text: string;
}

/** 0 means no budget. */
export function prefillBudget(setting: string | undefined): number {
  const budget = setting === undefined ? Number.NaN : Number(setting);
  return Number.isFinite(budget) && budget >= 0 ? budget : 60_000;
}

export function clipPrefillText(whole: string, max = DEFAULT_PER_MSG_MAX_CHARS): string {
  const line = stripMcpCardMarkers(whole).replace(/\s+/g, ' ').trim();
  if (max <= 0 || line.length <= max) return line;
  if (max <= GAP.length) return line.slice(-max);
  const room = max - GAP.length;
  const head = Math.floor(room * HEAD_RATIO);
  return line.slice(0, head) + GAP + line.slice(head - room);
}

export const transcriptToPrefillTurns = (transcript: readonly Utterance[], answeringRoleId: string): PrefillTurn[] =>
  withoutTimelineEntries(transcript)
    .filter(({ content }) => text(content).trim() !== '')
    .map((utterance) => ({
      role: roleOf(utterance.speakerId, answeringRoleId),
      speakerName: utterance.speakerName,
      text: clipPrefillText(modelFacingContent(utterance)),
    }));

function roleOf(speakerId: string, answeringRoleId: string): PrefillTurn['role'] {
  if (speakerId === answeringRoleId) return 'assistant';
  return isPmRoleId(speakerId) ? 'system' : 'user';
}

export const sessionMessagesToPrefillTurns = (
  messages: readonly { readonly role: string; readonly content: unknown }[],
): PrefillTurn[] =>
  messages
    .map(
      ({ role, content }): PrefillTurn => ({
        role: role === 'user' || role === 'assistant' ? role : 'system',
        text: clipPrefillText(text(content)),
      }),
    )
    .filter((turn) => turn.text !== '');

/** Empty when there is nothing to tell. */
export function buildPrefillPrefix(
  turns: readonly PrefillTurn[],
  recentN = DEFAULT_RECENT,
  maxChars = MAX_PREFILL_CHARS,
): string {
  const recent = turns.slice(-(recentN >= 1 && Number.isFinite(recentN) ? Math.floor(recentN) : DEFAULT_RECENT));
  if (recent.length === 0) return '';
  const lines = newestWithin(
    recent.map((turn) => `${speakerOf(turn)}：${turn.text}`),
    maxChars,
  );
  const isWhole = lines.complete && recent.length === turns.length;
  return [
    t('【历史对话回顾——非用户当前消息】'),
    t('以下是你和该用户/群里之前的对话历史（来自持久化记录；你的 agent 子进程刚刚重启所以内存里没这份记忆）。'),
    t('请把它们当作你已经经历过的对话，回答下方"用户当前新消息"时保持上下文一致；不要重复打招呼或回顾历史。'),
    '',
    ...(isWhole ? [] : [t('…（更早历史已省略以控制 prompt 预算）…')]),
    ...lines.kept,
    '',
    t('【历史对话回顾结束】'),
    '',
    t('用户当前新消息：'),
  ].join('\n');
}

function speakerOf({ role, speakerName }: PrefillTurn): string {
  if (role === 'assistant') return t('你');
  if (role === 'system') return t('PM 笔记');
  return speakerName || t('用户');
}

/** The last lines that fit; of a newest line that is too long by itself, its end. */
function newestWithin(lines: readonly string[], maxChars: number) {
  if (maxChars === 0) return { kept: lines, complete: true };
  let used = 0;
  let start = lines.length;
  while (start > 0) {
    const cost = (lines[start - 1] ?? '').length + (used > 0 ? 1 : 0);
    if (used + cost > maxChars) break;
    used += cost;
    start -= 1;
  }
  const kept = start < lines.length ? lines.slice(start) : [(lines.at(-1) ?? '').slice(-maxChars)];
  return { kept, complete: start === 0 };
}
