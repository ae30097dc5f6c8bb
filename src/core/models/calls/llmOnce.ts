// The one entry for every question that a feature asks a model outside of a chat. The question is fitted to what the model
// takes in one piece, then goes one of three ways: to the runtime service, straight to the provider, or as one turn of an
// agent, which may use tools. Whichever way it goes, what it took is counted.

import { getRestrictedBrand } from '../../../base/brand/current.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { appendAgentResponseLanguageDirective } from '../../../base/texts/replyLanguage.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ModelSelection, resolveModelSelection } from '../catalog/modelIds.ts';
import { isCustomLlmId } from '../catalog/providers.ts';
import type { YelvoApiBridge } from '../runtimeBridge/bridge.ts';
import { resolveProviderCredential } from '../settings/credentials.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import { usualBrain } from '../settings/roleBrain.ts';
import type { ModelTier } from '../tiers/rules.ts';
import {
  channelError,
  ModelCallError,
  noAddressError,
  notConfiguredError,
  timeoutError,
  unreachableError,
} from './channelError.ts';
import { DirectCompletionError, directCompletion, type Message } from './directCompletion.ts';
import { type EngineChatNeeds, ONESHOT_TIMEOUT_MS, type OneshotOptions, runOneshotChat } from './engineChat.ts';
import { fitMessagesForModel, fitOversizeInput } from './oversizeInput.ts';
import { inputBudgetChars } from './tokenEstimate.ts';
import { type CompletionUsage, type OnUsage, usageForRecord } from './usage.ts';

export interface LlmOnceRequest extends OneshotOptions {
  /** Names the calling feature in the log. */
  readonly purpose: string;
  /** The runtime service answers; without it an agent or, for a plain completion elsewhere, the provider itself. */
  readonly via?: 'agent-api';
  readonly prompt?: string;
  /** A whole conversation; it wins over `prompt` and `systemPrompt`, except with an agent. */
  readonly messages?: readonly Message[];
  /** Only the runtime service heeds this and the next. */
  readonly maxTokens?: number;
  readonly jsonObject?: boolean;
  /** Not called by an agent, which counts for itself. Whoever gives this counts what the call took. */
  readonly onUsage?: OnUsage;
  /** Its model answers unless one is named, and the usual one where it can't. */
  readonly tier?: ModelTier;
}

export interface LlmNeeds extends EngineChatNeeds {
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'chatCompletionsForText' | 'deleteConversation'>;
  readonly tierModel?: (tier: ModelTier) => string | undefined;
}

const ANTHROPIC_HOST = 'api.anthropic.com';
const DIRECT_TEMPERATURE = 0.4;

export async function llmOnce(needs: LlmNeeds, { tier, ...request }: LlmOnceRequest): Promise<string> {
  const model = tier && !request.model ? needs.tierModel?.(tier) : undefined;
  if (!model) return answer(needs, request);
  try {
    return await answer(needs, withTierModel(needs, request, model));
  } catch (error) {
    request.signal?.throwIfAborted();
    needs.log.warn(request.purpose, '档位模型没有回答，改用默认模型', { tier, model, error: messageOf(error) });
    return answer(needs, request);
  }
}

/** The runtime service only reaches the provider of the default model. */
function withTierModel({ appConfig }: LlmNeeds, request: LlmOnceRequest, named: string): LlmOnceRequest {
  const { provider, model } = chosenModel({ purpose: '', model: named });
  if (!provider || provider === defaultModelRef(appConfig).provider) return { ...request, model };
  const { via: _, ...question } = request;
  return { ...question, provider, model };
}

async function answer(needs: LlmNeeds, request: LlmOnceRequest): Promise<string> {
  const fitted = fitRequestForModel(needs, request);
  if (fitted.via === 'agent-api') {
    return counted(needs, fitted, (question) =>
      needs.yelvoApiBridge.chatCompletionsForText({ ...question, messages: messagesOf(question) }),
    );
  }
  const target = crossProviderTarget(needs, fitted);
  if (target) return counted(needs, fitted, (question) => directChannel(needs, question, target));
  return runOneshotChat(needs, fitted.prompt || folded(fitted.messages ?? []), { ...fitted, ...chosenModel(fitted) });
}

async function counted(
  needs: LlmNeeds,
  request: LlmOnceRequest,
  call: (question: LlmOnceRequest) => Promise<string>,
): Promise<string> {
  const { tokenTracker } = needs;
  if (request.onUsage || !tokenTracker) return call(request);
  const startedAt = Date.now();
  let usage: CompletionUsage | undefined;
  const onUsage = (reported: CompletionUsage) => {
    usage = reported;
  };
  let reply: string | undefined;
  try {
    reply = await call({ ...request, onUsage });
    return reply;
  } finally {
    // A model may be paid for a reply that is of no use.
    if (usage || reply !== undefined) {
      const { tokensIn, tokensOut, cachedTokens } = usageForRecord(usage, folded(messagesOf(request)), reply);
      const timestamp = Date.now();
      tokenTracker.record({
        timestamp,
        roleId: request.purpose,
        sessionId: request.purpose,
        // Prices go by the name in the settings; providers may call their models otherwise.
        model: chosenModel(request).model || usage?.model || usualBrain(needs.resolveBrainForRole)?.model || '',
        tokensIn,
        tokensOut,
        cachedTokens,
        durationMs: timestamp - startedAt,
      });
    }
  }
}

/** The request, with its longest text cut when it is too long for the model. */
export function fitRequestForModel(needs: LlmNeeds, request: LlmOnceRequest): LlmOnceRequest {
  const budget = inputBudgetChars(request.model ? request : usualBrain(needs.resolveBrainForRole));
  const { purpose, prompt = '', messages = [] } = request;
  if (prompt || messages.length === 0) {
    const { text, spilled } = fitOversizeInput(prompt, { budgetChars: budget, label: 'oneshot' });
    if (!spilled) return request;
    const size = { chars: spilled.totalChars, budget };
    needs.log.warn(purpose, '一次性调用的提示词超出模型一次能接收的量，只保留头尾', size);
    return { ...request, prompt: text };
  }
  const fitted = fitMessagesForModel(messages, budget);
  if (!fitted.clipped) return request;
  const size = { chars: fitted.clipped.totalChars, budget };
  needs.log.warn(purpose, '一次性调用的请求超出模型一次能接收的量，最长的一段只保留头尾', size);
  return { ...request, messages: fitted.messages };
}

export function messagesOf(request: LlmOnceRequest): readonly Message[] {
  const given = request.messages?.length ? request.messages : promptMessages(request);
  if (!request.responseLocale) return given;
  const [first, ...others] = given;
  const hasSystem = first?.role === 'system';
  const content = appendAgentResponseLanguageDirective(hasSystem ? first.content : '', request.responseLocale);
  return content ? [{ role: 'system', content }, ...(hasSystem ? others : given)] : given;
}

const promptMessages = ({ systemPrompt, prompt = '' }: LlmOnceRequest): readonly Message[] => [
  ...(systemPrompt ? [{ role: 'system', content: systemPrompt } as const] : []),
  { role: 'user', content: prompt },
];

/** An agent takes one text. */
const folded = (messages: readonly Message[]): string =>
  messages.length === 1
    ? (messages[0]?.content ?? '')
    : messages.map(({ role, content }) => `[${role}]\n${content}`).join('\n\n');

/** "Qwen/Qwen3-32B" is a model's whole name: only a known provider or channel is split off. */
function chosenModel({ provider, model = '' }: LlmOnceRequest): Partial<ModelSelection> {
  const prefix = model.trim().split('/', 1)[0];
  return resolveModelSelection(model, provider || (isCustomLlmId(prefix) ? prefix : ''));
}

/** The model of a plain completion that another provider than the default one serves. */
export function crossProviderTarget(needs: LlmNeeds, request: LlmOnceRequest): ModelSelection | undefined {
  if (!request.plainCompletion || request.credential || request.toolsets) return undefined;
  const { provider, model } = chosenModel(request);
  const standard = defaultModelRef(needs.appConfig).provider;
  if (!provider || !model || !standard || provider === standard || getRestrictedBrand()) return undefined;
  const { baseUrl } = resolveProviderCredential(needs, provider);
  return URL.parse(baseUrl)?.hostname === ANTHROPIC_HOST ? undefined : { provider, model };
}

async function directChannel(needs: LlmNeeds, request: LlmOnceRequest, target: ModelSelection): Promise<string> {
  const { purpose, temperature = DIRECT_TEMPERATURE, timeoutMs = ONESHOT_TIMEOUT_MS, onUsage, signal } = request;
  const { provider, model } = target;
  const credential = resolveProviderCredential(needs, provider);
  const { label, baseUrl, apiKey } = credential;
  if (!baseUrl) throw noAddressError(label);
  if (!apiKey) {
    throw notConfiguredError(
      t('通道「{p0}」还没有可用的 Key，请到「设置 → AI 模型」配置（Velmaro统一通道需登录Velmaro账号）', { p0: label }),
    );
  }
  const messages = messagesOf(request);
  try {
    const text = await directCompletion(credential, { model, messages, temperature, timeoutMs, onUsage, signal });
    if (text.trim()) return text;
  } catch (error) {
    signal?.throwIfAborted();
    if (record(error).name === 'AbortError') throw timeoutError(model, timeoutMs);
    if (!(error instanceof DirectCompletionError)) throw unreachableError(label, error);
    const { status, detail } = error;
    if (status) throw channelError({ purpose, provider, label, model, status, detail }, needs.log);
  }
  throw new ModelCallError('empty', t('模型 {p0} 没有返回内容', { p0: model }));
}
