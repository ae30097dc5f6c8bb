// The project manager of a group. It sums up what the members have said, on a card in the group: when a discussion ends, when
// the user comes back to much that is new, and now and then while members talk. Nothing is summed up twice, and tasks that a
// workflow does get no cards.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { record, text } from '../../../../base/loose.ts';
import { getLocale, t } from '../../../../base/texts/translate.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import { AccountFile } from '../../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../../core/accounts/accountScope.ts';
import type { LlmOnceRequest } from '../../../../core/models/calls/llmOnce.ts';
import { type Conversation, groupPreview, transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import { promptWorkshopSummaryRule } from '../../roles/directives.ts';
import { buildPmRoleBody, isPmRoleId, PM_DEFAULT_DISPLAY_NAME, PM_ROLE_ID } from '../../roles/projectManager.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import { capUtteranceContent } from '../message/capUtterance.ts';
import { isAgentReply, withoutBlockedTurns } from '../message/replay.ts';
import type { SingleTurnNeeds } from '../singleTurn.ts';
import { heardLines, speakerOf, toolCallsIn } from './discussion.ts';
import type { PmCheckpoint, PmNote, PmNoteStore } from './managerNotes.ts';
import { ensureMarkdownFormat, SUMMARY_SECTIONS } from './summaryMarkdown.ts';

/**
 * Holds back eventTriggered only: an event within a minute of the last checkpoint makes no card,
 * however much was said. The end of a discussion and the user's return go straight to summarize
 * and don't look at it.
 */
const DEDUP_MS = 60_000;
/** The card itself counts. */
const DEDUP_HOP = 3;
const PERIODIC_INTERVAL_MS = 30 * 60_000;
/**
 * With two unread messages nothing happens on entering; with three a card is tried.
 */
const CATCH_UP_UNREAD_THRESHOLD = 3;
/**
 * Counted after isOfMember has sorted out the project manager and the system, whereas DEDUP_HOP
 * counts lines before that filter.
 */
const FEWEST_MEMBER_LINES = 2;
const TIMEOUT_MS = 25_000;
/**
 * For each line, not for the whole question. Of a line with 10,000 characters, capUtteranceContent
 * keeps about 2100 from the beginning and 876 from the end.
 */
const MAX_LINE = 3000;
const MAX_FIRST_LINE = 80;

/**
 * The newest stay: with the 101st entry the oldest drops out.
 */
const MAX_DECISIONS = 100;
const UNSUPPORTED =
  '默认模型为自定义(custom)，快速总结端点暂不支持，PM 自动总结跳过（可在设置切内置模型，或等运行时支持）';

/**
 * A rejection does no harm to the caller: #write catches it and goes on without a summary.
 */
export type AskModel = (request: LlmOnceRequest) => Promise<string>;

export interface ProjectManagerNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'findByTaskId' | 'list'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getTranscript' | 'readTranscript'>;
  readonly notes: PmNoteStore;
  readonly askModel: AskModel;
  /** Whether a model can be asked now. */
  readonly isReady: () => boolean;
  readonly isWorkflowTask: (taskId: string) => boolean;
  /** Fails when the discussion holds what the model must not read. */
  readonly refuseHeldData?: SingleTurnNeeds['refuseHeldData'];
  readonly log: Log;
  readonly now?: () => number;
}

/**
 * With neither field the attempt has failed for now: the note stays as it was, and a later call
 * tries the same lines again.
 */
interface Written {
  readonly summary?: string;
  /** Why there can't be one now, for the note. */
  readonly problem?: string;
}

/**
 * All ways to a card end in summarize: events and the periodic scan through the thresholds of
 * eventTriggered, the end of a discussion and the user's return without them. The checkpoint in
 * the task's note says how far the last summary reached. It moves only together with a new
 * summary, so lines of a failed attempt stay new.
 */
export class ProjectManager {
  readonly #needs: ProjectManagerNeeds;
  readonly #now: () => number;
  readonly #config: AccountFile<{ readonly displayName: string }>;
  #scan: NodeJS.Timeout | undefined;

  constructor(needs: ProjectManagerNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#config = new AccountFile(needs.scope, 'pm-config.json', (stored) => ({
      displayName: text(record(stored).displayName).trim(),
    }));
  }

  getPmName(): string {
    // An empty stored name means that none was chosen. The default is translated at each call
    // instead of being stored.
    return this.#config.read().displayName || t(PM_DEFAULT_DISPLAY_NAME);
  }

  /** Without a name it is called as usual. */
  changeName(name: string): void {
    const displayName = name.trim();
    // Compares with the name people see, so entering the default while none is stored writes
    // nothing, and the default remains translatable.
    if (displayName === this.getPmName()) return;
    this.#config.write({ displayName });
    // Sends what getPmName gives now, not the input: after the name was cleared that is the
    // default.
    broadcast('PM_NAME_CHANGED', { displayName: this.getPmName() });
  }

  /** Makes a card of what is new. Gives the task's note, or nothing when no card could be made. */
  async summarize(taskId: string, reason: string, signal?: AbortSignal): Promise<PmNote | undefined> {
    const chat = taskId ? await this.#needs.conversations.findByTaskId(taskId) : undefined;
    if (!chat) return undefined;
    // What members say while the model writes is for the next card.
    const lines = await this.#linesOf(chat);
    if (lines.length === 0) return undefined;
    let written: Written | undefined;
    const note = await this.#needs.notes.update(taskId, async (before) => {
      // Cut at the checkpoint first, then filter: the checkpoint's hop counts unfiltered lines and
      // would point to the wrong place in a filtered list.
      const fresh = saidIn(linesSince(lines, before.lastCheckpoint));
      // Returns before the model is asked, so `written` stays undefined and no card is posted. A
      // task that has no summary yet goes on even without new lines.
      if (fresh.length === 0 && before.summary) return before;
      written = await this.#write(chat, before, fresh, signal);
      const at = new Date(this.#now()).toISOString();
      const { problem, summary } = written;
      if (problem) {
        // Only the reason is added. Summary and checkpoint stay, so the next attempt gets these
        // lines again.
        const decisions = [...before.decisions, { at, by: 'system', what: problem }].slice(-MAX_DECISIONS);
        return { ...before, decisions };
      }
      if (!summary) return before;
      // The checkpoint covers the whole snapshot, not just the lines the model was shown. With 12
      // lines, hop is 12 and the id is that of the twelfth; the card itself then becomes a later
      // line, which saidIn leaves out.
      return { ...before, summary, lastCheckpoint: { hop: lines.length, utteranceId: lines.at(-1)?.id ?? null, at } };
    });
    // The model wasn't asked, as nothing was new: the existing note is the answer, without a
    // second card.
    if (!written) return note;
    // Lines were deleted meanwhile that it may tell of: the next card tells what is left.
    if (!note || !written.summary) return undefined;
    await this.#post(chat, note, lines.length);
    this.#needs.log.info('pmService', '项目经理总结已发到群里', { taskId, reason });
    return note;
  }

  /** Something has happened; whether that is worth a card follows from how much is new. */
  async eventTriggered(taskId: string, reason: string, signal?: AbortSignal): Promise<void> {
    if (!taskId || this.#needs.isWorkflowTask(taskId)) return;
    const chat = await this.#needs.conversations.findByTaskId(taskId);
    if (!chat) return;
    const { lastCheckpoint } = this.#needs.notes.get(taskId);
    const lines = await this.#linesOf(chat);
    if (lastCheckpoint) {
      // A time that can't be parsed gives NaN, which makes the comparison false, so such a
      // checkpoint doesn't count as recent.
      const isRecent = this.#now() - Date.parse(lastCheckpoint.at) < DEDUP_MS;
      if (isRecent || linesSince(lines, lastCheckpoint).length < DEDUP_HOP) return;
    }
    // Without a checkpoint this is the only threshold, and it looks at the whole conversation.
    const said = saidIn(linesSince(lines, lastCheckpoint)).filter(isOfMember);
    if (said.length >= FEWEST_MEMBER_LINES) await this.summarize(taskId, reason, signal);
  }

  /** The discussion is over. */
  async finalSummary(taskId: string, reason: string, signal?: AbortSignal): Promise<void> {
    // No thresholds here: a single new line is enough for the closing card.
    if (!this.#needs.isWorkflowTask(taskId)) await this.summarize(taskId, `任务收尾: ${reason}`, signal);
  }

  /** `unreadCount`: what the user had not read yet when they opened the group. */
  async catchUpOnEnter({ kind, taskId, unreadCount }: Conversation): Promise<void> {
    if (kind !== 'task' || !taskId || unreadCount < CATCH_UP_UNREAD_THRESHOLD) return;
    if (!this.#needs.isWorkflowTask(taskId)) await this.summarize(taskId, '用户进群补总结');
  }

  startPeriodicScan(): void {
    // A second start keeps the running timer. Because of unref the timer alone doesn't keep the
    // process alive, and the promise can be dropped since #lookAround catches its own errors.
    this.#scan ??= setInterval(() => void this.#lookAround(), PERIODIC_INTERVAL_MS).unref();
  }

  stopPeriodicScan(): void {
    clearInterval(this.#scan);
    // Needed for a later start: `??=` would otherwise hold on to the cleared timer and set no new
    // one.
    this.#scan = undefined;
  }

  async #lookAround(): Promise<void> {
    try {
      // One conversation after the other, so a scan never has two summaries under way at once. An
      // error ends this round, and the timer begins the next.
      for (const { kind, status, taskId } of await this.#needs.conversations.list()) {
        if (kind === 'task' && status === 'active' && taskId) await this.eventTriggered(taskId, '定时扫描');
      }
    } catch (error) {
      this.#needs.log.warn('pmService', '[pmService] periodic scan err', { error: messageOf(error) });
    }
  }

  async #linesOf(chat: Conversation): Promise<readonly Utterance[]> {
    const transcriptRef = transcriptRefOf(chat);
    await this.#needs.transcripts.readTranscript(transcriptRef);
    // The copy is a snapshot. summarize takes its length and last id after the model has answered,
    // and both must still describe what was read before the question.
    return withoutBlockedTurns([...this.#needs.transcripts.getTranscript(transcriptRef)]);
  }

  /** Without a summary, the next card tells all of it. */
  async #write(chat: Conversation, note: PmNote, fresh: readonly Utterance[], signal?: AbortSignal): Promise<Written> {
    const { askModel, isReady, log, refuseHeldData } = this.#needs;
    if (!isReady()) return { problem: 'yelvo-api 不可用，PM 总结跳过' };
    try {
      // Stands before the request and inside of the try: when it throws, nothing is sent, and the
      // refusal is handled like a failed request.
      refuseHeldData?.(toolCallsIn(fresh), undefined);
      const reply = await askModel({
        purpose: 'pm-summary-card',
        via: 'agent-api',
        messages: [
          { role: 'system', content: summaryTask(chat.purpose, this.getPmName()) },
          { role: 'user', content: summaryQuestion(note, fresh) },
        ],
        temperature: 0.3,
        timeoutMs: TIMEOUT_MS,
        responseLocale: getLocale(),
        ...(signal && { signal }),
      });
      // A blank reply comes out as an empty text, which summarize treats as no summary.
      return { summary: ensureMarkdownFormat(reply) };
    } catch (error) {
      log.warn('pmService', '[pmService] summarize LLM 失败', { taskId: note.taskId, error: messageOf(error) });
      // Only a model that can't do this at all leaves an entry in the note. Other failures, such
      // as a timeout, are just logged.
      return isUnsupported(error) ? { problem: UNSUPPORTED } : {};
    }
  }

  async #post(chat: Conversation, { taskId, summary, pendingItems, blockers }: PmNote, hop: number): Promise<void> {
    const { conversations, transcripts } = this.#needs;
    const pmName = this.getPmName();
    // Comes first because the broadcast at the end needs the id of the new line.
    const { utterance } = transcripts.appendUtterance(transcriptRefOf(chat), {
      speakerId: PM_ROLE_ID,
      speakerName: pmName,
      content: summary,
      kind: 'pm-summary',
      meta: { pendingItems, blockers, hop },
    });
    // The preview is the first line without its heading signs: "## Risks" followed by bullets
    // gives "Risks".
    const summaryFirst = summary
      .replace(/^[#\s]+/, '')
      .split('\n', 1)
      .join()
      .slice(0, MAX_FIRST_LINE);
    await conversations.appendMessage(chat.id, groupPreview(pmName, summaryFirst));
    const { id: utteranceId } = utterance;
    broadcast('PM_SUMMARY_POSTED', { taskId, conversationId: chat.id, pmName, summaryFirst, utteranceId });
  }
}

function isUnsupported(error: unknown): boolean {
  const { code, status } = record(error);
  // The text is searched too, since the status may stand only in the message. The word boundaries
  // let "error 404" match, but not "4040".
  return status === 404 || /YELVO_API_NO_PROVIDER|不支持|\b404\b/.test(`${code} ${messageOf(error)}`);
}

/** When the last line that was summed up is gone, everything moved up by a line at least. */
function linesSince(lines: readonly Utterance[], checkpoint: PmCheckpoint | null): readonly Utterance[] {
  if (!checkpoint) return lines;
  const last = lines.findLastIndex(({ id }) => id === checkpoint.utteranceId);
  // Normally starts right behind the last summed-up line. If its id is gone and hop is 12, it
  // starts at index 11, for the moved lines. The lower limit matters for a hop of 0: slice(-1)
  // would give the last line only.
  return lines.slice(last < 0 ? Math.max(checkpoint.hop - 1, 0) : last + 1);
}

/**
 * Earlier cards are left out because their content already reaches the model as the note's
 * summary.
 */
const saidIn = (lines: readonly Utterance[]) => heardLines(lines).filter(({ kind }) => kind !== 'pm-summary');

/**
 * Cards of the project manager don't count, so that they can't bring about the next card by
 * themselves.
 */
const isOfMember = (line: Utterance): boolean =>
  isAgentReply(line) && line.speakerId !== 'system' && !isPmRoleId(line.speakerId);

const MEETING = `这是一个「会议室讨论」式的任务群：员工只讨论给观点，**不亲手做项目**。
你的工作：把讨论收敛成结构化总结，让用户点卡片下方的「现在去工作流跑结论」按钮，工作流才真正实施落地。`;

/**
 * Names the keys from the same list by which ensureMarkdownFormat orders the answer. A
 * conversation about a prompt gets its own rule instead of both the meeting text and these keys.
 */
const summaryTask = (purpose: string | undefined, managerName: string): string =>
  [
    '[task:summary-card]',
    purpose === 'prompt' ? promptWorkshopSummaryRule() : MEETING,
    '',
    buildPmRoleBody(managerName).systemPrompt,
    ...(purpose === 'prompt'
      ? []
      : ['', `笔记是一个 JSON 对象，键依次是${SUMMARY_SECTIONS.join('、')}；每个键的值是一组要点，没有就留空。`]),
  ].join('\n');

/**
 * The model gets the old summary plus the new lines only, and its answer replaces the summary as a
 * whole.
 */
const summaryQuestion = ({ summary, pendingItems }: PmNote, fresh: readonly Utterance[]): string =>
  [
    '[已有笔记 summary]',
    summary || '（暂无）',
    ...(pendingItems.length > 0 ? ['', '[已有 pendingItems]'] : []),
    ...pendingItems.map(({ what, owner }) => `- ${what} (owner: ${owner})`),
    '',
    '[新增 transcript 段]',
    ...(fresh.length > 0
      ? fresh.map((line) => `[${speakerOf(line)}] ${capUtteranceContent(line.content, MAX_LINE)}`)
      : ['（无新增）']),
    '',
    '请输出新版笔记 JSON。',
  ].join('\n');
