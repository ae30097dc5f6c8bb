// Steers running work at the user's word: a chat's turn, a run of a task, an agent's session. Whatever comes of it is told in
// the answer; nothing fails.

import type { Loose } from '../../../base/loose.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { ControlResult } from '../../../bridge/requests/agents.ts';
import type { AuthState } from '../../../core/accounts/accountContext.ts';
import type { SessionRegistry } from '../../../core/engines/sessionRegistry.ts';
import type { TasksAtWork } from '../tasksAtWork.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import { requireSignIn } from './send.ts';

/**
 * tasksAtWork is a function and not a value, so each request sees the task runs as they are at
 * that moment.
 */
export interface ControlNeeds {
  readonly orchestrator: Pick<ConversationOrchestrator, 'stop'>;
  readonly sessionRegistry: Pick<SessionRegistry, 'list' | 'pause' | 'resume' | 'destroy' | 'fork'>;
  /** Absent as long as nothing can run. */
  readonly tasksAtWork: () => TasksAtWork | undefined;
  readonly authState: Readonly<AuthState>;
}

const OK = { ok: true } as const;
const failed = (code: string, message: string): ControlResult => ({ ok: false, code, message });
const invalid = (message: string) => failed('INVALID_REQUEST', message);
const unsupported = (message: string) => failed('UNSUPPORTED', message);
const notRunning = (message: string) => failed('NOT_RUNNING', message);
const unknownTarget = () => invalid(t('未知目标'));
const noRuns = () => failed('NO_RUN_ENGINE', t('任务运行还没有就绪，请稍后重试'));

/** Nobody can tell which card the words answer. */
export const severalCards = () => t('当前有多个步骤同时等待确认，无法判断这句话回的是哪一个，请在对应确认卡上分别回复');

/**
 * Both kinds are addressed by runId alone; nothing in these handlers reads an id of the node
 * itself.
 */
const isRun = (kind: unknown) => kind === 'run' || kind === 'node';

/**
 * Cancel, pause, resume and retry get the target as the whole payload. Fork and interject carry it
 * in a field beside their own data, hence the unpacking with record.
 */
export function registerControlHandlers({ handle }: Registrar, needs: ControlNeeds): void {
  handle('CONTROL_CANCEL', (target) => cancelTarget(needs, target));
  handle('CONTROL_PAUSE', (target) => pauseTarget(needs, target));
  handle('CONTROL_RESUME', (target) => resumeTarget(needs, target));
  handle('CONTROL_RETRY', (target) => retryTarget(needs, target));
  handle('CONTROL_FORK', ({ newRoleId, target }) => forkTarget(needs, record(target), text(newRoleId)));
  handle('CONTROL_INTERJECT', ({ message, target }) => {
    requireSignIn(needs.authState);
    return interjectTarget(needs, record(target), text(message).trim());
  });
}

/** Also fine when no turn ran. */
export async function cancelTarget(needs: ControlNeeds, target: Loose): Promise<ControlResult> {
  const { conversationId, kind, runId, sessionId } = target;
  if (kind === 'conversation') {
    if (text(conversationId) === '') return invalid(t('conversationId 必填'));
    await needs.orchestrator.stop(text(conversationId));
    return OK;
  }
  if (kind === 'session') {
    // The registry's boolean becomes ok as it is, so a session that could not be destroyed gives {
    // ok: false } without code or message.
    return text(sessionId) === ''
      ? invalid(t('sessionId 必填'))
      : { ok: needs.sessionRegistry.destroy(text(sessionId)) };
  }
  // The kind is checked before the id, so a target of an unknown kind is reported as such and not
  // as one that lacks a runId.
  if (!isRun(kind)) return unknownTarget();
  if (text(runId) === '') return invalid(t('runId 必填'));
  // Without task runs the optional call gives undefined, and the answer becomes NO_RUN_ENGINE.
  return (await needs.tasksAtWork()?.cancel(text(runId))) ?? noRuns();
}

/**
 * Runs are turned away first, because ofSessions knows only 'session' and 'conversation' and would
 * call them an unknown target.
 */
function pauseTarget({ sessionRegistry }: ControlNeeds, target: Loose): ControlResult {
  if (isRun(target.kind)) {
    return unsupported(t('工作流运行暂不支持原地暂停,请使用取消;或在人工确认节点处自然暂停'));
  }
  return ofSessions(sessionRegistry, target, (id) => sessionRegistry.pause(id), t('没有可暂停的会话'));
}

function resumeTarget({ sessionRegistry }: ControlNeeds, target: Loose): ControlResult {
  if (isRun(target.kind)) return unsupported(t('工作流运行暂不支持原地继续(对应暂停未支持)'));
  return ofSessions(sessionRegistry, target, (id) => sessionRegistry.resume(id), t('没有可继续的会话'));
}

/** One session, or all of a conversation. */
function ofSessions(
  sessionRegistry: ControlNeeds['sessionRegistry'],
  { conversationId, kind, sessionId }: Loose,
  act: (sessionId: string) => boolean,
  nothing: string,
): ControlResult {
  if (kind === 'session') {
    // For a single session the result of act is the answer; the sentence in nothing is used for
    // conversations only.
    return text(sessionId) === '' ? invalid(t('sessionId 必填')) : { ok: act(text(sessionId)) };
  }
  if (kind !== 'conversation') return unknownTarget();
  if (text(conversationId) === '') return invalid(t('conversationId 必填'));
  const sessions = sessionRegistry.list({ conversationId: text(conversationId) });
  // filter is used for its effect: it calls act on every session, where some would stop at the
  // first success. With two sessions of which one refuses, the length is 1 and the answer is OK;
  // NOT_RUNNING needs all to refuse, or none to exist.
  return sessions.filter(({ id }) => act(id)).length > 0 ? OK : notRunning(nothing);
}

/** What is at work in the run begins anew. */
async function retryTarget({ tasksAtWork }: ControlNeeds, { kind, runId }: Loose): Promise<ControlResult> {
  if (!isRun(kind)) return unsupported(t('重跑仅支持工作流运行/节点;单聊重发请直接重新发送消息'));
  if (text(runId) === '') return invalid(t('runId 必填'));
  // Fetched once, so the check for a card and the interjection below go to the same object.
  const tasks = tasksAtWork();
  if (!tasks) return noRuns();
  // A run that waits for a person has to be answered on its card first, so the retry ends here and
  // no words are sent.
  if (tasks.getPendingHumanConfirmKey(text(runId))) {
    return notRunning(t('运行正停在人工确认，请先在确认卡上回复；确认后如需重做再发起重跑'));
  }
  // A retry is an interjection with fixed words and the rerun flag; the mode that comes back tells
  // what became of it.
  const answer = await tasks.interject({ runId: text(runId), message: t('请重做当前这一步'), rerun: true });
  return told(answer, {
    append: t('当前没有正在执行的回合，已把重做要求补充进对话，下一步开始时生效'),
    otherwise: t('已触发当前节点立即重跑'),
  });
}

function forkTarget({ sessionRegistry }: ControlNeeds, { kind, sessionId }: Loose, newRoleId: string): ControlResult {
  if (kind !== 'session') return unsupported(t('分叉仅支持 session 目标'));
  if (text(sessionId) === '') return invalid(t('sessionId 必填'));
  // An empty role id is left out instead of being passed on as ''.
  const forked = sessionRegistry.fork(text(sessionId), newRoleId ? { newRoleId } : {});
  return forked ? { ok: true, newSessionId: forked.id } : failed('NOT_FOUND', t('源 session 不存在'));
}

/** The words answer the run's card when it waits for one, and are a remark otherwise. */
async function interjectTarget(
  { tasksAtWork }: ControlNeeds,
  { kind, runId }: Loose,
  message: string,
): Promise<ControlResult> {
  // The message arrives trimmed, so one made of blanks only is refused here, before the target is
  // looked at.
  if (message === '') return invalid(t('message 必填'));
  if (!isRun(kind)) return unsupported(t('插话仅支持工作流运行/节点;单聊请直接发送消息'));
  if (text(runId) === '') return invalid(t('runId 必填'));
  const tasks = tasksAtWork();
  if (!tasks) return noRuns();
  // The card is tried first, and the order matters: words that settle it must not reach the run a
  // second time as a remark. Of the failures only ambiguous ends here; any other, such as
  // undecided, goes on to interject.
  const { ambiguous, ok } = tasks.respondHumanConfirmWithReply(text(runId), message);
  if (ok) return { ok, message: t('运行正等待人工确认，已把这句话作为确认回复处理，运行继续') };
  if (ambiguous) return unsupported(severalCards());
  return told(await tasks.interject({ runId: text(runId), message }), {
    append: t('已补充进对话，下一步开始时生效'),
    steer: t('补充已送到正在进行的步骤，它会按你的补充调整（不重跑）'),
    otherwise: t('已触发当前节点带着补充重跑'),
  });
}

/**
 * Turns the outcome of an interjection into a sentence for the user. mode is split off, so a
 * failed answer is passed on without it. 'queued' has the same sentence for both callers, 'append'
 * has the caller's own, and all other modes share the last line.
 */
function told(
  { mode, ...answer }: Awaited<ReturnType<TasksAtWork['interject']>>,
  sentences: { readonly append: string; readonly steer?: string; readonly otherwise: string },
): ControlResult {
  if (!answer.ok) return answer;
  if (mode === 'queued') return { ok: true, message: t('补充将在原会话下一次响应中处理，保留当前成果') };
  if (mode === 'append') return { ok: true, message: sentences.append };
  // steer is optional. A retry gives none, so mode 'steer' falls through to otherwise there, while
  // an interjection gets its own sentence; mode 'rerun' takes otherwise in both.
  return { ok: true, message: (mode === 'steer' && sentences.steer) || sentences.otherwise };
}
