// The sessions of the first chat panel: it makes one for an employee, sends messages into it, and hears in its own window what
// comes back. Chats of the list don't go this way.

import { randomUUID } from 'node:crypto';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { tapRendererEvent } from '../../../base/broadcast.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { record, text } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import { IPC_CHANNELS } from '../../../bridge/channels/index.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import { send } from '../../../bridge/pushes.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { Gets, Pushes, Sent } from '../../../bridge/requests/index.ts';
import type { Window } from '../../../host/index.ts';
import type { AuthState } from '../../accounts/accountContext.ts';
import type { ApprovalEngine } from '../../approvals/ruleEngine.ts';
import { classifyReplyError } from '../../models/calls/replyErrors.ts';
import type { ResolvedBrain } from '../../models/settings/brain.ts';
import type { PanelSessions } from '../panelSessions.ts';
import type { SessionProvider } from '../provider.ts';
import type { EndedTurn, EngineSession, EngineSessionOptions } from '../session.ts';
import { judgePermission } from '../sessionApprovals.ts';
import type { SessionEvent } from '../sessionEvents.ts';
import { type AttachmentNeeds, appendAttachmentsToContent, readAttachment, saveAttachments } from './attachments.ts';

const SOURCE = 'session';
/**
 * Bounds what is remembered of how sessions were made. A session without an entry can still be
 * opened if it is stored, but then with its employee alone: default profile, default folder.
 */
const MAX_KNOWN = 500;
const MAX_SENT = 200;

/**
 * Everything the handlers reach outside this module. The functions for brain, role and combination
 * are asked again at each message and not once per session, so a changed setting can count from
 * the next message on.
 */
export interface PanelNeeds extends AttachmentNeeds {
  readonly panelSessions: PanelSessions;
  readonly approvals: Pick<ApprovalEngine, 'evaluate' | 'submit' | 'getPending' | 'approve' | 'reject'>;
  readonly authState: Readonly<AuthState>;
  readonly sessionsFor: (roleId: string, brain: ResolvedBrain) => SessionProvider | undefined;
  /** The employee with its instructions for a chat in this folder. */
  readonly roleFor: (roleId: string, workingDirectory: string) => NonNullable<EngineSessionOptions['role']>;
  readonly brainFor: (roleId: string, profileId?: string) => ResolvedBrain;
  /** Waits for a key that is still on its way. */
  readonly readyForTurn: (brain: ResolvedBrain) => Promise<void>;
  /** Remembers the choice, if there is one, and gives what holds. */
  readonly combinationFor: (
    sessionId: string,
    choice?: { readonly on: boolean; readonly preset?: string },
  ) => Promise<NonNullable<EngineSessionOptions['moa']>>;
  readonly defaultFolder: () => string;
  /** Told of each turn that has ended, well or not. */
  readonly countTurn: (turn: EndedTurn) => void;
  /** What else knows of a session. */
  readonly forget: (sessionId: string) => void;
  readonly writeClipboard: (text: string) => Promise<unknown>;
}

/** What a session was made with; one from an earlier run has only its employee. */
interface Made {
  readonly roleId: string;
  readonly profileId?: string | undefined;
  readonly workingDirectory?: string | undefined;
}

/**
 * Narrows the pushes to those whose name begins with STREAM_, so the tables below cannot name a
 * push of another kind without a type error.
 */
type StreamPush = Extract<keyof Pushes, `STREAM_${string}`>;

/** What is handed on as it is. */
const forwarded = {
  token: 'STREAM_TOKEN',
  toolResult: 'STREAM_TOOL_RESULT',
  stateChange: 'STREAM_STATE_CHANGE',
  warning: 'STREAM_WARNING',
  complete: 'STREAM_COMPLETE',
  subagentStart: 'STREAM_SUBAGENT_START',
  subagentProgress: 'STREAM_SUBAGENT_PROGRESS',
  subagentComplete: 'STREAM_SUBAGENT_COMPLETE',
} as const satisfies Partial<Record<SessionEvent, StreamPush>>;

/** Others in the main process follow these. */
const tapped = new Set<StreamPush>(['STREAM_TOKEN', 'STREAM_COMPLETE', 'STREAM_ERROR', 'STREAM_PERMISSION_REQUEST']);

/**
 * All handlers share one Panel, because a message, a cancel or a delete must find what an earlier
 * create has remembered. Calling this again would start with an empty memory.
 */
export function registerSessionHandlers({ handle }: Registrar, needs: PanelNeeds): void {
  const { panelSessions } = needs;
  const panel = new Panel(needs);
  handle('SESSION_CREATE', (payload) => panel.create(payload));
  handle('SESSION_SEND_MESSAGE', (payload, from) => panel.send(payload, from));
  // Cancelling does not open a session. If none is alive under the id, nothing happens and the
  // page gets ok: false.
  handle('SESSION_CANCEL', ({ sessionId }) => {
    const session = panel.find(text(sessionId));
    session?.cancel();
    return { ok: session !== undefined };
  });
  handle('SESSION_DELETE', (payload) => panel.delete(payload));
  handle('SESSION_LIST', () => panelSessions.listSessions());
  // An unknown session has an empty history here and is not an error, unlike in
  // SESSION_SEND_MESSAGE, which throws SESSION_NOT_FOUND.
  handle('SESSION_GET_HISTORY', ({ sessionId }) => panelSessions.getSession(text(sessionId))?.messages ?? []);
  handle('SESSION_SAVE_MESSAGE', (payload) => {
    validatePayload(payload, 'SESSION_SAVE_MESSAGE', { sessionId: 'string', message: 'object' });
    const { sessionId, roleId, roleName, message } = payload;
    panelSessions.appendMessage(sessionId, text(roleId), text(roleName), record(message));
    return { ok: true };
  });
  handle('PERMISSION_RESPONSE', (payload) => panel.answer(payload));
  handle('INPUT_READ_ATTACHMENT', ({ filePath }) => readAttachment(needs, text(filePath)));
  // A failed copy is answered with a message for the user and is not thrown, so the page has to
  // look at ok.
  handle('CLIPBOARD_WRITE_TEXT', async ({ text: copied }) => {
    try {
      await needs.writeClipboard(text(copied));
      return { ok: true };
    } catch {
      return { ok: false, message: t('没能复制，请重试') };
    }
  });
}

/**
 * Keeps two short memories: how each session was made, and the answer to each request. create and
 * send both go through #open, which may make a session; find, answer and delete only look for one
 * that is there. During a turn #forward carries the events of the session to the window that
 * asked.
 */
class Panel {
  readonly #needs: PanelNeeds;
  readonly #made = new BoundedMap<string, Made>(MAX_KNOWN);
  /**
   * Holds promises and not results, so a repeated request can join a turn that is still running. A
   * rejected promise stays here as well: the same id then gets the same failure, and a new attempt
   * needs a new id.
   */
  readonly #sent = new BoundedMap<string, Promise<Gets<'SESSION_SEND_MESSAGE'>>>(MAX_SENT);

  constructor(needs: PanelNeeds) {
    this.#needs = needs;
  }

  /**
   * The rate limit, the payload and the sign-in are checked before anything is remembered. The
   * session is opened at once and not at the first message, so a missing engine shows up here.
   */
  async create(payload: Sent<'SESSION_CREATE'>): Promise<Gets<'SESSION_CREATE'>> {
    rateLimit('SESSION_CREATE', 30);
    validatePayload(payload, 'SESSION_CREATE', { roleId: 'string' });
    const { authState, combinationFor, log } = this.#needs;
    const { roleId, moaEnabled, moaPreset } = payload;
    if (!authState.authenticated) {
      log.warn(SOURCE, '未认证用户尝试创建会话', { roleId });
      throw new CodedError('AUTH_REQUIRED', t('请先登录后再使用'));
    }
    const sessionId = `session_${randomUUID()}`;
    const profileId = text(payload.brainProfileId) || undefined;
    const preset = text(moaPreset);
    // With moaEnabled true and the preset "x" this is { on: true, preset: "x" }; an empty preset
    // is left out altogether.
    const choice = { on: Boolean(moaEnabled), ...(preset && { preset }) };
    // An undefined moaEnabled means that the page made no choice, which differs from false. This
    // must come before #open, which asks for the combination by session id alone.
    await combinationFor(sessionId, moaEnabled === undefined ? undefined : choice);
    // Has to be set before #open: #madeWith looks here first, and a new session that is not stored
    // yet would end in SESSION_NOT_FOUND.
    this.#made.set(sessionId, { roleId, profileId, workingDirectory: text(payload.workingDirectory) || undefined });
    const { brain, role, session } = await this.#open(sessionId);
    log.audit(SOURCE, '会话已创建', { sessionId, roleId: role.id, model: brain.model, engineId: session.engineId });
    // The name "default" is for the page only; #made keeps undefined, and brainFor is asked with
    // that.
    return { sessionId, roleId: role.id, brainProfileId: profileId ?? 'default', createdAt: Date.now() };
  }

  /** A page that lost the answer asks again with the same id, and gets the answer to the first time. */
  send(payload: Sent<'SESSION_SEND_MESSAGE'>, from: Pick<Window, 'send'>): Promise<Gets<'SESSION_SEND_MESSAGE'>> {
    validatePayload(payload, 'SESSION_SEND_MESSAGE', { sessionId: 'string', content: 'string' });
    // Without an id from the page a random one is used, so such a message is not matched with an
    // earlier one.
    const requestId = text(payload.requestId) || randomUUID();
    // #send runs only if the id is unknown. For a repeated id the new content, attachments and
    // window are ignored, and the events keep going to the window of the first request.
    const sent = this.#sent.get(requestId) ?? this.#send(payload.sessionId, payload.content, payload.attachments, from);
    this.#sent.set(requestId, sent);
    return sent;
  }

  /**
   * One turn from start to end: opens the session, saves the attachments, listens, sends. A
   * failure in opening or saving comes before the turn starts, so it is not counted.
   */
  async #send(sessionId: string, content: string, attachments: unknown, from: Pick<Window, 'send'>) {
    const { session, brain, roleId, workingDirectory } = await this.#open(sessionId);
    const message = appendAttachmentsToContent(content, saveAttachments(this.#needs, sessionId, attachments));
    // Listening starts before the message is sent, so that early events are not missed. The using
    // declaration ends it when the method is left, also after an error; otherwise the next turn
    // would reach the window twice.
    using _heard = this.#forward(session, from, { roleId, cwd: workingDirectory });
    try {
      await session.sendMessage(message);
    } finally {
      // Stands in finally because a turn that failed counts too.
      this.#needs.countTurn({ session, roleId, model: brain.model });
    }
    return { ok: true } as const;
  }

  /** The living session, or a new one that goes on with it. */
  async #open(sessionId: string) {
    // Goes through the same steps for a new session and for one that exists, since create is
    // handed the session id and all settings each time.
    const { brainFor, combinationFor, defaultFolder, readyForTurn, roleFor, sessionsFor } = this.#needs;
    const { roleId, profileId, workingDirectory = defaultFolder() } = this.#madeWith(sessionId);
    // The brain is resolved once to know which key to wait for, and again afterwards, because the
    // key may have arrived in between. Using the first result would keep the state from before the
    // wait.
    await readyForTurn(brainFor(roleId, profileId));
    const brain = brainFor(roleId, profileId);
    const role = roleFor(roleId, workingDirectory);
    // If there is no provider, the optional call skips its arguments too, so combinationFor is not
    // asked and the check below throws.
    const session = sessionsFor(role.id, brain)?.create({
      sessionId,
      // Mode and thinking are kept under this name.
      conversationId: sessionId,
      role,
      brain,
      workingDirectory,
      responseLocale: getLocale(),
      moa: await combinationFor(sessionId),
      interactive: true,
    });
    if (!session) throw new CodedError('ENGINE_UNAVAILABLE', t('适配器未初始化'));
    return { session, brain, role, roleId, workingDirectory };
  }

  #madeWith(sessionId: string): Made {
    // Memory comes first because it also knows the profile and the folder. The stored session is
    // the way back after a restart.
    const made = this.#made.get(sessionId) ?? this.#needs.panelSessions.getSession(sessionId);
    if (made) return made;
    throw new CodedError('SESSION_NOT_FOUND', t('找不到这个会话，请新建一个'));
  }

  /**
   * Gives undefined for an unknown or closed session and does not make one, so that cancelling or
   * answering cannot start an engine.
   */
  find(sessionId: string): EngineSession | undefined {
    return this.#provider(sessionId)?.get(sessionId);
  }

  /**
   * Unlike #madeWith this does not throw for an unknown session, because delete and answer must be
   * able to go on without a provider.
   */
  #provider(sessionId: string): SessionProvider | undefined {
    const { brainFor, panelSessions, sessionsFor } = this.#needs;
    const made = this.#made.get(sessionId) ?? panelSessions.getSession(sessionId);
    return made && sessionsFor(made.roleId, brainFor(made.roleId));
  }

  /** What a turn says goes to the window that asked for it, until it is over. */
  #forward(session: EngineSession, window: Pick<Window, 'send'>, asker: { roleId: string; cwd: string }) {
    const { approvals, log } = this.#needs;
    const { sessionId } = session;
    // The session id is written after the event, so it wins over a field of the same name.
    // Listeners in the main process get the same payload as the window, and get it first.
    const tell = (push: StreamPush, event: object) => {
      const payload = { ...event, sessionId };
      if (tapped.has(push)) tapRendererEvent(IPC_CHANNELS[push], payload);
      send(window, push, payload as Pushes['STREAM_ERROR']);
    };
    const heard = new DisposableStack();
    for (const event of Object.keys(forwarded) as (keyof typeof forwarded)[]) {
      heard.defer(session.on(event, (payload) => tell(forwarded[event], payload)));
    }
    heard.defer(
      session.on('toolUse', (call) => {
        // Only the name and the id of the call go into the audit log; the window gets the whole
        // call, with its input.
        const { toolName, toolUseId } = call;
        log.audit(SOURCE, '工具已调用', { sessionId, toolName, toolUseId });
        tell('STREAM_TOOL_USE', call);
      }),
    );
    heard.defer(
      session.on('permissionRequest', (request) => {
        const { description, requestId, toolName } = request;
        log.audit(SOURCE, '权限请求', { sessionId, toolName, description, requestId });
        // The judge gives a risk level only if a person has to decide. Otherwise there is nothing
        // to ask, and the window hears nothing of the request.
        const riskLevel = judgePermission(approvals, session, request, asker);
        if (riskLevel) tell('STREAM_PERMISSION_REQUEST', { ...request, riskLevel });
      }),
    );
    heard.defer(
      session.on('error', ({ cause: _, ...error }) => {
        // The kind is worked out from the message as it came, because redaction could remove words
        // that the classification depends on. Only the redacted text is sent on.
        const { kind } = classifyReplyError(error.message);
        tell('STREAM_ERROR', { ...error, message: redactSecrets(error.message), kind });
      }),
    );
    heard.defer(
      session.on('runtimeEvent', (event) => {
        if (event.kind !== 'context-compacted') return;
        // Both counts are needed for the longer text. From 90000 and 20000 it names the two; if
        // one is missing or 0, the general sentence is used.
        const [before, after] = [event.beforeTokens, event.afterTokens];
        log.info(SOURCE, '会话上下文已自动压缩', { sessionId, before, after });
        const message =
          before && after
            ? t('已自动压缩上下文：{p0} → {p1} tokens', { p0: before, p1: after })
            : t('已自动压缩较早对话上下文');
        tell('STREAM_WARNING', { code: 'context_compacted', message });
      }),
    );
    return heard;
  }

  /**
   * An answer has two possible receivers. A request waiting with the approvals is matched by its
   * id and, if it names a session, by that too; otherwise the session is told directly. Only a
   * literal true approves, so a missing or odd value refuses.
   */
  answer({ sessionId, requestId, approved }: Sent<'PERMISSION_RESPONSE'>): undefined {
    const { approvals, log } = this.#needs;
    const waiting = approvals
      .getPending()
      .find(
        (request) =>
          request.permissionRequestId === requestId && (!request.sessionId || request.sessionId === sessionId),
      );
    // That also tells the session.
    if (waiting) approvals[approved === true ? 'approve' : 'reject'](waiting.id, 'user');
    else if (!this.find(text(sessionId))?.respondToPermission(text(requestId), approved === true)) {
      // Reached if no session is alive under the id, or if the session does not accept the answer.
      // The page is not told; only the log shows it.
      log.warn(SOURCE, 'PERMISSION_RESPONSE 未找到 session', { requestId });
    }
  }

  delete(payload: Sent<'SESSION_DELETE'>): Gets<'SESSION_DELETE'> {
    validatePayload(payload, 'SESSION_DELETE', { sessionId: 'string' });
    const { forget, log, panelSessions } = this.#needs;
    const { sessionId } = payload;
    // Finding the provider is inside the try as well, since resolving the brain may throw. It must
    // happen before the removal below, because #provider needs the remembered or stored session to
    // learn the employee.
    try {
      const provider = this.#provider(sessionId);
      // The running turn is cancelled before its session is closed.
      provider?.cancel(sessionId);
      provider?.close(sessionId);
    } catch (error) {
      log.warn(SOURCE, 'provider.close 失败（持久化删除照常进行）', { sessionId, message: messageOf(error) });
    }
    // Runs even if closing failed, so a broken engine cannot keep a session in the list. The
    // answer says whether a stored session was removed; the memory is cleared either way.
    const removed = panelSessions.removeSession(sessionId);
    this.#made.delete(sessionId);
    forget(sessionId);
    log.audit(SOURCE, '会话已删除', { sessionId, removed });
    return { removed };
  }
}
