// Leads people to what waits for them while they are elsewhere: a notice on the desktop for each approval, question and
// finished turn, a mark in the window's title, and their number at the application's icon. A click leads to the place;
// looking never answers anything. In memory only.

import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { PendingItem } from '../../bridge/requests/app.ts';
import type { ApprovalRequest } from '../../bridge/requests/approvals.ts';
import { APPROVALS_PLACE, chatAddress } from '../../bridge/vocabulary/places.ts';
import { isShellTool } from '../../core/approvals/toolNames.ts';
import type { SettingsStore } from '../../core/settings/settingsStore.ts';
import type { Host, Window } from '../../host/index.ts';
import { AttentionMark } from './attention.ts';
import { approvalHeadline } from './headline.ts';
import { clip, safeBody } from './noticeText.ts';
import { plainReasonCategories, reasonCategoryText } from './reasons.ts';

export const MAX_TRACKED = 200;
/** Several short turns in a row are one piece of news. */
const TURN_COMPLETE_MIN_INTERVAL_MS = 15_000;
const MAX_HEADLINE = 60;
const MAX_TITLE = 40;
const APPROVAL_SUBJECT_CHARS = 120;

export interface NotificationCenterNeeds {
  readonly host: Pick<Host, 'notify'>;
  readonly window: () => Pick<Window, 'state' | 'title' | 'setTitle'> | undefined;
  /** Brings the window to the front, at this place if one is named. */
  readonly navigate: (address?: string) => void;
  readonly settings: Pick<SettingsStore, 'get' | 'onChange'>;
  /** Counts anew what the application's icon shows. */
  readonly refreshBadge: () => void;
  readonly tellPending: (items: readonly PendingItem[]) => void;
  readonly now?: () => number;
}

interface Question {
  readonly conversationId: string;
  readonly requestId: string;
  readonly question: string;
  /** The conversation's. */
  readonly title?: string | undefined;
  readonly runId?: string | undefined;
  /** It has waited for long: people hear of it again. */
  readonly remind?: boolean;
  /** Where people answer it, when that isn't the conversation. */
  readonly address?: string | undefined;
}

interface FinishedTurn {
  readonly conversationId: string;
  readonly title?: string | undefined;
  readonly preview?: string;
  readonly durationMs?: number | undefined;
  readonly failed?: boolean;
  readonly runId?: string | undefined;
  /** Where people see what came of it, when that isn't the conversation. */
  readonly address?: string | undefined;
}

export class NotificationCenter {
  readonly #needs: NotificationCenterNeeds;
  readonly #now: () => number;
  readonly #mark: AttentionMark;
  /** Oldest first, as all of these. */
  readonly #approvals = new Map<string, ApprovalRequest>();
  /** By the request's id. */
  readonly #questions = new Map<string, Omit<PendingItem, 'kind' | 'id'>>();
  /** When, by conversation. */
  readonly #lastTurnNotice = new Map<string, number>();
  /** What closes it, by the notice's key. */
  readonly #shown = new Map<string, () => void>();

  constructor(needs: NotificationCenterNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#mark = new AttentionMark(needs.window);
    needs.settings.onChange(() => this.refreshAttention());
  }

  approvalRequested(request: ApprovalRequest): void {
    const { id, conversationId, reason, subject, toolName } = request;
    if (!text(id) || this.#approvals.has(id)) return;
    track(this.#approvals, id, request);
    this.refreshAttention();
    if (!this.#isWanted('approvals')) return;
    if (conversationId) this.#close(`turn:${conversationId}`);
    const [category] = plainReasonCategories(reason, subject);
    const body = [
      category ? reasonCategoryText(category) : '',
      isShellTool(toolName) ? '' : safeBody(subject, APPROVAL_SUBJECT_CHARS),
      t('AI 在等你确认后才能继续'),
    ].find(Boolean);
    const title = t('需要你确认：{tool}', { tool: clip(approvalHeadline({ ...request }), MAX_HEADLINE) });
    this.#show(
      `approval:${id}`,
      { title, body },
      conversationId ? chatAddress(conversationId, { at: id }) : APPROVALS_PLACE,
    );
  }

  approvalSettled(id: string): void {
    this.#close(`approval:${id}`);
    if (this.#approvals.delete(id)) this.refreshAttention();
  }

  /** For those that nobody waits for any more. */
  closeApprovalsWhere(isMeant: (approval: ApprovalRequest) => boolean): void {
    for (const approval of [...this.#approvals.values()]) if (isMeant(approval)) this.approvalSettled(approval.id);
  }

  questionAsked({ address, conversationId, requestId, question, title, runId, remind = false }: Question): void {
    if (!conversationId || !requestId || (this.#questions.has(requestId) && !remind)) return;
    track(this.#questions, requestId, { conversationId, ...(address && { address, name: title ?? '' }) });
    this.refreshAttention();
    if (!this.#isWanted('questions')) return;
    this.#close(`turn:${conversationId}`);
    const notice = {
      title: title ? t('《{title}》里 AI 在问你', { title: clip(title, MAX_TITLE) }) : t('AI 在问你'),
      body: safeBody(question) || t('需要你回答后才能继续'),
    };
    this.#show(`question:${requestId}`, notice, address ?? chatAddress(conversationId, { at: requestId, run: runId }));
  }

  questionClosed(requestId: string): void {
    this.#close(`question:${requestId}`);
    if (this.#questions.delete(requestId)) this.refreshAttention();
  }

  closeQuestionsFor(conversationId: string, requestIdPrefix = ''): void {
    for (const [requestId, { conversationId: owner }] of [...this.#questions]) {
      if (owner === conversationId && requestId.startsWith(requestIdPrefix)) this.questionClosed(requestId);
    }
  }

  turnCompleted(turn: FinishedTurn): void {
    const { address, conversationId, title, preview = '', durationMs = 0, failed = false, runId } = turn;
    if (!conversationId || !this.#isWanted('turnComplete')) return;
    if ([...this.#approvals.values()].some((approval) => approval.conversationId === conversationId)) return;
    const now = this.#now();
    const last = this.#lastTurnNotice.get(conversationId) ?? Number.NEGATIVE_INFINITY;
    if (now - last < TURN_COMPLETE_MIN_INTERVAL_MS) return;
    if (this.#lastTurnNotice.size > MAX_TRACKED) this.#lastTurnNotice.clear();
    this.#lastTurnNotice.set(conversationId, now);
    const name = clip(title || t('对话'), MAX_TITLE);
    const notice = {
      title: failed ? t('《{title}》出错了', { title: name }) : t('《{title}》已回复', { title: name }),
      body: safeBody(preview) || endOf(failed, durationMs),
    };
    this.#show(`turn:${conversationId}`, notice, address ?? chatAddress(conversationId, { run: runId }));
  }

  /** What a run asks. */
  notifyTaskQuestion(question: Question): void {
    this.questionAsked(question);
  }

  /** A cancelled run is no news. */
  notifyTaskRunFinished(run: Omit<FinishedTurn, 'failed'> & { readonly status: string }): void {
    const { conversationId, runId, status } = run;
    if (!conversationId) return;
    this.closeQuestionsFor(conversationId);
    if (runId) this.closeApprovalsWhere((approval) => approval.runId === runId);
    if (status === 'success' || status === 'failed') this.turnCompleted({ ...run, failed: status === 'failed' });
  }

  /** Approvals first, the oldest of each kind before others. */
  pendingItems(): readonly PendingItem[] {
    const approvals = [...this.#approvals.values()].map(
      ({ id, conversationId }): PendingItem => ({ kind: 'approval', id, ...(conversationId && { conversationId }) }),
    );
    const questions = [...this.#questions].map(
      ([id, question]): PendingItem => ({ kind: 'question', id, ...question }),
    );
    return [...approvals, ...questions];
  }

  /** Also right after the start of another window. */
  refreshAttention(): void {
    this.#mark.set(this.attentionBadgeCount() > 0);
    this.#needs.refreshBadge();
    this.#needs.tellPending(this.pendingItems());
  }

  attentionBadgeCount(): number {
    return this.#needs.settings.get('notifications.attention') ? this.#approvals.size + this.#questions.size : 0;
  }

  resetForAccount(): void {
    for (const known of [this.#approvals, this.#questions, this.#lastTurnNotice]) known.clear();
    for (const key of [...this.#shown.keys()]) this.#close(key);
    this.refreshAttention();
  }

  /** Whoever looks at the window sees it there. */
  #isWanted(kind: 'approvals' | 'questions' | 'turnComplete'): boolean {
    const { settings, window } = this.#needs;
    const isLooking = window()?.state.focused === true;
    return !isLooking && settings.get('notifications.enabled') && settings.get(`notifications.${kind}`);
  }

  #show(key: string, notice: { readonly title: string; readonly body: string | undefined }, address: string): void {
    this.#close(key);
    const { host, navigate } = this.#needs;
    const forget = () => {
      if (this.#shown.get(key) === close) this.#shown.delete(key);
    };
    const shown = host
      .notify({ title: notice.title, body: notice.body ?? '', clicked: () => navigate(address), closed: forget })
      .catch(() => undefined); // the window shows the same
    const close = () => void shown.then((it) => it?.close());
    track(this.#shown, key, close, (closeOldest) => closeOldest());
  }

  #close(key: string): void {
    const close = this.#shown.get(key);
    this.#shown.delete(key);
    close?.();
  }
}

function endOf(failed: boolean, durationMs: number): string {
  if (failed) return t('本轮没有完成，点开查看原因');
  const seconds = Math.round(durationMs / 1000);
  return durationMs > 0 ? t('本轮已完成，用时 {seconds} 秒', { seconds, n: seconds }) : t('本轮已完成');
}

/** The oldest makes room. */
function track<Value>(known: Map<string, Value>, key: string, value: Value, drop: (oldest: Value) => void = () => {}) {
  const [oldest] = known;
  if (oldest && known.size >= MAX_TRACKED) {
    known.delete(oldest[0]);
    drop(oldest[1]);
  }
  known.set(key, value);
}
