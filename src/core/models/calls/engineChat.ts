// One turn of an agent for a single question: a session of its own, which ends with the answer, at the time limit, or when
// the caller gives up. Nobody watches such a turn, so whatever would need a person's approval is denied.

import { randomUUID } from 'node:crypto';
import { SINGLE_QUESTIONS } from '../../../../agent/contract.ts';
import { channelReplyError } from '../../../base/billing/channelReplyError.ts';
import { noteBillingFailure } from '../../../base/billing/spendGuard.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import type { YelvoApiBridge } from '../runtimeBridge/bridge.ts';
import { type CredentialSource, isRuntimeModelConfigured } from '../settings/credentials.ts';
import type { ResolveBrainForRole } from '../settings/roleBrain.ts';
import { ModelCallError, noAddressError, timeoutError } from './channelError.ts';
import { probeBrainError } from './errorProbe.ts';
import { isDiscardedAttemptRetry, TurnTextCollector } from './turnText.ts';
import { usageForRecord } from './usage.ts';

/**
 * Three minutes, for callers that set no `timeoutMs`.
 */
export const ONESHOT_TIMEOUT_MS = 180_000;

export interface OneshotOptions {
  readonly systemPrompt?: string;
  /** The employee who answers, with their model and, without a `systemPrompt`, their own one. */
  readonly roleId?: string;
  /**
   * Counts only together with `model`. Alone it changes nothing, as `brainFor` looks at it just to
   * complete the model's name.
   */
  readonly provider?: string;
  readonly model?: string;
  /** In place of the stored key. */
  readonly credential?: { readonly provider: string; readonly apiKey: string; readonly baseUrl?: string };
  readonly temperature?: number;
  /** One text in, one text out: no tools. */
  readonly plainCompletion?: boolean;
  readonly toolsets?: readonly string[];
  /** Sets how hard the model thinks. */
  readonly thinkingTask?: string;
  readonly responseLocale?: string;
  /** Also what was written before the last tool call. */
  readonly fullTurnText?: boolean;
  /**
   * Limits the wait for the reply. Closing the session comes after it and isn't counted.
   */
  readonly timeoutMs?: number;
  /**
   * When it fires, the call fails with the signal's own reason.
   */
  readonly signal?: AbortSignal;
  /** Called whenever the agent gives a sign of life. */
  readonly onActivity?: () => void;
  /** Hears what is written so far, whenever that grows. */
  readonly onText?: (written: string) => void;
}

/** The reply ended before the model had said all. What there is can be gone on with. */
export class CutOffReply extends ModelCallError {
  /**
   * What the agent gave as its final message. It may be empty, but not together with `streamed`:
   * without any text an ordinary `ModelCallError` is thrown.
   */
  readonly final: string;
  readonly streamed: string;

  constructor({ kind, message }: { readonly kind: string; readonly message: string }, final: string, streamed: string) {
    super(kind, message);
    this.final = final;
    this.streamed = streamed;
  }
}

type Brain = ReturnType<ResolveBrainForRole>;

/**
 * The optional members can be left out without failing a call: then the employee brings no prompt,
 * no usage is recorded, or the record names no workspace.
 */
export interface EngineChatNeeds extends CredentialSource {
  readonly log: Log;
  readonly resolveBrainForRole: ResolveBrainForRole;
  /** The brain for a model named as "provider/model". */
  readonly applyModelOverride: (brain: Brain, model: string) => Brain;
  /**
   * Nothing when no engine is ready, which `chat` turns into `ENGINE_UNAVAILABLE`.
   */
  readonly resolveSessionProvider: (roleId: string | undefined, brain: Brain) => OneshotSessions | undefined;
  readonly resolveRoleById?: (roleId: string) => { readonly systemPrompt?: string } | undefined;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'deleteConversation'>;
  readonly tokenTracker?: { record(use: TokenUse): void };
  readonly activeWorkspaceId?: () => string | undefined;
}

export interface OneshotSessions {
  create(options: {
    readonly sessionId: string;
    readonly role?: { readonly id: string; readonly systemPrompt?: string };
    readonly brain: Brain;
    readonly responseLocale?: string;
    readonly toolsets?: readonly string[];
    readonly plainCompletion?: boolean;
    readonly thinkingTask?: string;
    readonly temperature?: number;
  }): OneshotSession;
  close(sessionId: string): unknown;
}

/**
 * A permission request and the end of the turn aren't among these, so `onActivity` isn't called
 * for them as such.
 */
const signsOfLife = ['token', 'toolUse', 'toolResult', 'stateChange', 'runtimeEvent'] as const;
type SignOfLife = (typeof signsOfLife)[number];

interface OneshotSession {
  sendMessage(content: string): Promise<void>;
  closeAndWait(): Promise<void>;
  respondToPermission(requestId: string, approved: boolean, detail: { readonly reason: string }): boolean;
  /**
   * Read once, after the turn. When nothing is known, the tokens count as 0 and the time is
   * measured here.
   */
  getCompletionStats():
    | {
        readonly tokensIn: number;
        readonly tokensOut: number;
        readonly cacheReadTokens?: number;
        readonly durationMs: number;
      }
    | undefined;
  on(event: 'token', hear: (token: { readonly text: string }) => void): () => void;
  on(event: 'permissionRequest', hear: (request: { readonly requestId: string }) => void): () => void;
  on(
    event: 'runtimeEvent',
    hear: (event: { readonly kind: string; readonly reasonKind?: unknown }) => void,
  ): () => void;
  on(event: 'complete', hear: (end: TurnEnd) => void): () => void;
  on(event: SignOfLife, hear: () => void): () => void;
}

/**
 * `partial` matters only next to a `failure`: it says that the text so far can be gone on with.
 */
interface TurnEnd {
  readonly finalMessage: string;
  readonly outcome?: {
    readonly partial?: boolean;
    readonly failure?: { readonly kind: string; readonly message: string };
  };
}

/**
 * Shared by all calls in this process. Only `runOneshotChat` changes it, up and down once per
 * call.
 */
let oneshotInFlight = 0;

/** How many run now. What would end them, such as a restart of the service, can wait. */
export const getOneshotInFlight = (): number => oneshotInFlight;

export async function runOneshotChat(
  needs: EngineChatNeeds,
  prompt: string,
  options: OneshotOptions = {},
): Promise<string> {
  // Counts from the moment of the call, before anything is awaited, so a restart can't slip in
  // while the session is still being set up.
  oneshotInFlight++;
  try {
    // The `await` matters: without it `finally` would run at once, and the count would drop while
    // the turn is still going.
    return await chat(needs, prompt, options);
  } finally {
    oneshotInFlight--;
  }
}

/**
 * Whatever can be refused is refused before the session is created: a signal that has fired, a
 * missing address, no engine. From then on, `finally` records and closes on every way out.
 */
async function chat(needs: EngineChatNeeds, prompt: string, options: OneshotOptions): Promise<string> {
  options.signal?.throwIfAborted();
  const { roleId, responseLocale, toolsets, plainCompletion, thinkingTask, temperature } = options;
  const brain = brainFor(needs, options);
  const sessions = needs.resolveSessionProvider(roleId, brain);
  if (!sessions) throw new CodedError('ENGINE_UNAVAILABLE', t('AI 引擎未就绪，请稍后重试'));

  const startedAt = Date.now();
  // The random part keeps turns that run at the same time apart. The conversation is deleted under
  // this id later.
  const sessionId = `${SINGLE_QUESTIONS.idPrefix}${randomUUID()}`;
  const role = roleFor(needs, options);
  const session = sessions.create({
    sessionId,
    role,
    brain,
    responseLocale,
    toolsets,
    plainCompletion,
    thinkingTask,
    temperature,
  });
  // Stays undefined when the turn fails. That is how the usage record tells a failure from an
  // empty reply.
  let reply: string | undefined;
  try {
    // Losing the race doesn't stop `replyOf`. The session is closed in `finally`, so an abandoned
    // turn isn't just left running.
    reply = await inTime(replyOf(needs, session, prompt, { ...options, brain }), brain.model, options);
    return reply;
  } finally {
    // Comes first, as the figures are read from the session and closing it starts right after.
    recordOneshotUsage(needs, session, { sessionId, prompt, reply, model: brain.model, roleId, startedAt });
    // Not awaited, so the caller gets the reply without waiting for the session to close.
    void endSession(needs, sessions, session, sessionId);
  }
}

function roleFor({ resolveRoleById }: EngineChatNeeds, { roleId, systemPrompt }: OneshotOptions) {
  // An empty `systemPrompt` also replaces the employee's own, because `??` passes over only null
  // and undefined. The role then has no prompt.
  const prompt = systemPrompt ?? (roleId && resolveRoleById?.(roleId)?.systemPrompt);
  // A prompt without an employee gets the id `oneshot`. With neither there is no role at all.
  return roleId || prompt ? { id: roleId ?? 'oneshot', ...(prompt && { systemPrompt: prompt }) } : undefined;
}

function brainFor(needs: EngineChatNeeds, { roleId, provider, model, credential }: OneshotOptions): Brain {
  // Without an employee the brain of `general_assistant` answers.
  const own = needs.resolveBrainForRole(roleId ?? 'general_assistant');
  // A model without a provider stays with the brain's own: `gpt-mini` on an `openai` brain becomes
  // "openai/gpt-mini".
  const brain = model ? needs.applyModelOverride(own, `${provider || own.provider}/${model}`) : own;
  if (!credential) return brain;
  // Comes after the model is chosen, so the provider of the key wins over the one in the model's
  // name.
  const withKey = applyCredential(needs, brain, credential);
  // Checked only for a key given with the call. The stored settings are used as they are.
  if (isRuntimeModelConfigured({ ...withKey, default: withKey.model })) return withKey;
  throw noAddressError(credential.provider);
}

/** A key never goes to another provider's address. */
export function applyCredential(
  { modelRegistry }: CredentialSource,
  brain: Brain,
  { provider, apiKey, baseUrl }: NonNullable<OneshotOptions['credential']>,
): Brain {
  const isSame = brain.provider.toLowerCase() === provider.toLowerCase();
  // The stored address may be used only if the key is for the same provider, whatever the
  // capitals.
  const known = isSame ? brain.baseUrl : undefined;
  // The address given with the key comes first, then the brain's own, then the public one from the
  // registry. An empty string counts as none, and if all are missing `brainFor` refuses the call.
  const address = baseUrl || known || modelRegistry?.listPremiumProviders()[provider]?.baseUrl;
  // The stored reference is emptied, so the brain doesn't name two keys at once.
  return { ...brain, provider, apiKey, apiKeyRef: '', baseUrl: address };
}

async function replyOf(
  { log }: EngineChatNeeds,
  session: OneshotSession,
  prompt: string,
  { brain, fullTurnText, onActivity = () => {}, onText }: OneshotOptions & { readonly brain: Brain },
): Promise<string> {
  // The listeners must be in place before the message is sent, or the first events would be lost.
  const written = new TurnTextCollector();
  // Stands in when no `complete` event arrives: the turn then ends with an empty reply and no
  // failure.
  let end: TurnEnd = { finalMessage: '' };
  session.on('token', ({ text }) => {
    written.onToken(text);
    // Hands over the text so far, not just the new piece, so a listener can replace what it shows.
    onText?.(written.tailStreamed());
  });
  session.on('toolUse', () => written.onToolUse());
  session.on('runtimeEvent', ({ kind, reasonKind }) => {
    // Only a retry that starts the attempt over drops its text. After another one, such as for the
    // network, the text goes on and must be kept.
    if (kind === 'retry-status' && isDiscardedAttemptRetry(reasonKind)) written.onRetry();
  });
  session.on('permissionRequest', ({ requestId }) => {
    // Answered at once, since the agent would otherwise wait for a person until the time limit.
    // The reason tells it to go on.
    session.respondToPermission(requestId, false, { reason: 'Nobody is there to approve this. Go on without it.' });
  });
  session.on('complete', (complete) => {
    end = complete;
  });
  // Added to the listeners above and not in their place, so a token both grows the text and counts
  // as a sign of life.
  for (const event of signsOfLife) session.on(event, onActivity);

  // Returns when the turn is over. `end` is filled by then, so it must not be read earlier.
  await session.sendMessage(prompt);
  const failure = end.outcome?.failure;
  if (failure) {
    // Noted before anything is thrown, whichever error the failure turns into below.
    noteBillingFailure(failure.message);
    const [final, streamed] = [end.finalMessage, written.tailStreamed()];
    // Needs both: the mark that the turn can be continued, and some text to continue from.
    if (end.outcome?.partial && (final || streamed)) throw new CutOffReply(failure, final, streamed);
    // An agent that only knows that nothing came doesn't know why: the provider may.
    const isUnexplained = failure.kind === 'incomplete' && end.finalMessage === '';
    // Costs one more request, so it is made only when the agent has no explanation. Without a
    // refusal its own message stands, and the kind stays the agent's either way.
    const refusal = isUnexplained ? await probeBrainError(brain) : undefined;
    throw new ModelCallError(failure.kind, refusal?.message ?? failure.message);
  }
  // A provider's error can arrive as if it were the reply. It is thrown here, so that callers
  // don't take it for an answer.
  const sentAsReply = channelReplyError(end.finalMessage);
  if (sentAsReply) throw sentAsReply;
  if (!fullTurnText) return end.finalMessage;
  const { text, ...figures } = written.assemble(end.finalMessage);
  if (figures.keptEarlier > 0) {
    log.info('llm-oneshot', '已把工具调用前写的内容并入回复', { ...figures, toolCalls: written.toolCallCount });
  }
  return text;
}

/** The reply, unless the time is up or the caller gives up first. */
async function inTime(
  reply: Promise<string>,
  model: string,
  { signal, timeoutMs = ONESHOT_TIMEOUT_MS }: OneshotOptions,
): Promise<string> {
  // Can only fail, so the race is won by the reply or lost to the time limit or the signal.
  const { promise: givenUp, reject } = Promise.withResolvers<never>();
  const stop = () => reject(signal?.reason);
  const timer = setTimeout(() => reject(timeoutError(model, timeoutMs)), timeoutMs);
  // A signal that has fired doesn't fire again for a new listener. `chat` checks it at its start
  // and awaits nothing before this point.
  signal?.addEventListener('abort', stop);
  try {
    // The race also handles a reply that fails after it was lost, so that failure doesn't surface
    // as an unhandled rejection.
    return await Promise.race([reply, givenUp]);
  } finally {
    clearTimeout(timer);
    // A caller may use one signal for many calls, and without this each would leave a listener on
    // it.
    signal?.removeEventListener('abort', stop);
  }
}

/** The caller has its answer already: what goes wrong here only reaches the log. */
async function endSession(
  { log, yelvoApiBridge }: EngineChatNeeds,
  sessions: OneshotSessions,
  session: OneshotSession,
  sessionId: string,
): Promise<void> {
  try {
    // The conversation is deleted only after the session has closed, so that a running turn isn't
    // deleted under itself.
    await sessions.close(sessionId);
    await session.closeAndWait();
  } catch (error) {
    // Caught here, so that the conversation is deleted even if closing failed.
    log.warn('llm-oneshot', '一次性会话未能正常关闭', { sessionId, message: messageOf(error) });
  }
  await yelvoApiBridge.deleteConversation(sessionId);
}

interface OneshotCall {
  readonly sessionId: string;
  readonly prompt: string;
  /** Absent when the turn failed. */
  readonly reply: string | undefined;
  readonly model: string;
  readonly roleId?: string;
  readonly startedAt: number;
}

/**
 * Without an employee the use is booked under `cluster_task`, which is neither the brain's
 * `general_assistant` nor the role's `oneshot`.
 */
function recordOneshotUsage(
  { tokenTracker, activeWorkspaceId }: EngineChatNeeds,
  session: OneshotSession,
  { sessionId, prompt, reply, model, roleId = 'cluster_task', startedAt }: OneshotCall,
): void {
  try {
    const timestamp = Date.now();
    const stats = session.getCompletionStats();
    const {
      tokensIn = 0,
      tokensOut = 0,
      cacheReadTokens: cachedTokens,
      durationMs = timestamp - startedAt,
    } = stats ?? {};
    const isCounted = tokensIn > 0 || tokensOut > 0;
    // A failed turn that used nothing leaves no record. One that failed after 7 tokens is recorded
    // with 7.
    if (!isCounted && reply === undefined) return;
    // An answer without figures is estimated from its texts, so it doesn't count as free: "Hi" and
    // "Hi there!" give 1 and 5.
    const counts = isCounted ? { tokensIn, tokensOut, cachedTokens } : usageForRecord(undefined, prompt, reply);
    tokenTracker?.record({
      timestamp,
      roleId,
      sessionId,
      conversationId: sessionId,
      workspaceId: activeWorkspaceId?.(),
      model,
      tokensIn: counts.tokensIn,
      tokensOut: counts.tokensOut,
      cachedTokens: counts.cachedTokens,
      durationMs,
    });
  } catch {
    // A reply doesn't fail for its bookkeeping.
  }
}
