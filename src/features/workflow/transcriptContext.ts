// What was said so far, as context for the next step of a run. The user's own words always stay, then the latest come first;
// what a gap left out is counted there.

import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Utterance } from '../conversations/transcripts/utterance.ts';
import { capUtteranceContent } from '../conversations/turns/message/capUtterance.ts';

const MAX_CHARS = 16_000;
const HISTORY_CHARS = 8000;
const PER_MESSAGE_CHARS = 3000;
/** The blank line behind each utterance. */
const SEPARATOR_CHARS = 2;
/** Shorter ones may stand in a prompt by chance. */
const MIN_DUPLICATE_CHARS = 40;

const isUserWord = ({ kind }: Utterance): boolean => kind === 'trigger' || kind === 'interjection';

interface Line {
  readonly utterance: Utterance;
  readonly text: string;
}

const linesOf = (utterances: readonly Utterance[], cap: number): readonly Line[] =>
  utterances.map((utterance) => ({ utterance, text: formatUtterance(utterance, cap) }));

export function formatUtterance(utterance: Utterance, cap: number): string {
  const { speakerName, speakerId, content, kind, meta } = utterance;
  const mark = kind === 'interjection' ? t(' · 插话') : '';
  const said = `[${speakerName} @${speakerId}${mark}] ${capUtteranceContent(content, cap)}`;
  const file = kind === 'node' && content.length > cap ? text(meta?.fullOutputPath) : '';
  return file ? `${said}\n${t('完整输出文件：{p0}', { p0: JSON.stringify(file) })}` : said;
}

/** The kept lines, with a note wherever others stood. */
export function renderKept(lines: readonly Line[], kept: ReadonlySet<Line>): string {
  const parts: string[] = [];
  let gap = 0;
  const closeGap = () => {
    if (gap > 0) parts.push(t('…（省略 {gap} 条较早发言）…', { gap, n: gap }));
    gap = 0;
  };
  for (const line of lines) {
    if (kept.has(line)) {
      closeGap();
      parts.push(line.text);
    } else {
      gap++;
    }
  }
  closeGap();
  return parts.join('\n\n');
}

interface Kept {
  readonly kept: ReadonlySet<Line>;
  readonly used: number;
}

/** The pinned ones, whatever they cost, then the others from the newest on, up to the first that doesn't fit. */
function fillRecentFirst(lines: readonly Line[], pinned: readonly Line[], budget: number): Kept {
  const costOf = ({ text }: Line) => text.length + SEPARATOR_CHARS;
  const kept = new Set(pinned);
  let used = pinned.reduce((sum, line) => sum + costOf(line), 0);
  for (const line of lines.toReversed()) {
    if (kept.has(line)) continue;
    if (used + costOf(line) > budget) break;
    kept.add(line);
    used += costOf(line);
  }
  return { kept, used };
}

const withUserWords = (lines: readonly Line[], budget: number): Kept => {
  const said = lines.filter(({ utterance }) => isUserWord(utterance));
  return fillRecentFirst(lines, said, budget);
};

export function transcriptToContext(
  utterances: readonly Utterance[],
  budget = MAX_CHARS,
  cap = PER_MESSAGE_CHARS,
): string {
  const lines = linesOf(utterances, cap);
  return renderKept(lines, withUserWords(lines, budget).kept);
}

export interface NodeTranscriptOptions {
  /** The index at which the current run begins. */
  readonly runStart: number;
  /** What the step's prompt already says. */
  readonly inlined?: string | undefined;
  /** An earlier run that this one goes on with. */
  readonly inheritRunId?: string | undefined;
  /** The steps whose results matter to this one. */
  readonly nodeIds?: readonly string[] | undefined;
  readonly maxChars?: number;
  /** The share of earlier runs. */
  readonly historyChars?: number;
  readonly perMsgCap?: number;
}

/** For a step of a run: this run first, and as much of the task's earlier ones as there is room for. */
export function nodeTranscriptContext(utterances: readonly Utterance[], options: NodeTranscriptOptions): string {
  const { runStart, inlined = '', inheritRunId, nodeIds } = options;
  const { maxChars = MAX_CHARS, historyChars = HISTORY_CHARS, perMsgCap = PER_MESSAGE_CHARS } = options;
  const isInlined = ({ kind, content }: Utterance) => {
    const said = kind === 'trigger' || kind === 'node' ? content.trim() : '';
    return said.length >= MIN_DUPLICATE_CHARS && inlined.includes(said);
  };
  const isInScope = (utterance: Utterance) =>
    !nodeIds || isUserWord(utterance) || nodeIds.includes(utterance.nodeId ?? '');

  const candidates: Line[] = [];
  const past: Line[] = [];
  const now: Line[] = [];
  for (const [index, line] of linesOf(utterances, perMsgCap).entries()) {
    const { utterance } = line;
    const isCurrent = index >= runStart || (inheritRunId !== undefined && utterance.runId === inheritRunId);
    if (isInlined(utterance) || (isCurrent && !isInScope(utterance))) continue;
    candidates.push(line);
    (isCurrent ? now : past).push(line);
  }
  const current = withUserWords(now, maxChars);
  const task = past.filter(({ utterance }) => utterance.kind === 'trigger').slice(0, 1);
  const history = fillRecentFirst(past, task, Math.min(historyChars, Math.max(0, maxChars - current.used)));
  if (current.kept.size === 0 || history.kept.size === 0) {
    return renderKept(candidates, new Set([...history.kept, ...current.kept]));
  }
  return [
    t('— 以下是本任务之前几次运行的发言 —'),
    renderKept(past, history.kept),
    t('— 以下是本次运行 —'),
    renderKept(now, current.kept),
  ].join('\n\n');
}
