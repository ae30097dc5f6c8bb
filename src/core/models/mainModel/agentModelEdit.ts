// When an agent changes the main model in its own settings, that counts as if its user had done so on the settings page:
// the whole application follows, or the agent's settings are written back, and the conversation says which.

import { TOOL_ROWS } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { OneAtATime } from '../../../base/workQueue.ts';
import { readQuorvaneModelConfig } from '../agentHome/modelBlock.ts';
import { isAgentModelOutdated, resolveModelAnchorFromAppConfig } from '../agentHome/recovery.ts';
import { isSameEndpoint } from '../catalog/addresses.ts';
import { needsKey, resolveProviderCredential } from '../settings/credentials.ts';
import { type AgentModelEdit, detectAgentModelEdit } from './editDetection.ts';
import { channelLabel, isSameModel, readEffectiveMainModel } from './mainModel.ts';
import { type MainModelNeeds, resolveMainModelTarget, setMainModel } from './switch.ts';

export interface AgentModelEditNeeds extends MainModelNeeds {
  readonly oneAtATime: OneAtATime;
  readonly log: Log;
}

export interface AgentToolResult {
  /** Only "ok" counts. */
  readonly status: string;
  readonly toolName: string;
  readonly toolInput?: unknown;
}

/** For people; `data` goes with it into the conversation. */
export interface ModelEditOutcome {
  readonly applied: boolean;
  readonly text: string;
  readonly data: {
    readonly applied: boolean;
    /** Why it wasn't. */
    readonly code?: string;
    readonly model: string;
    readonly channel: string;
  };
}

/** Puts a notice into a conversation. */
export type WriteNotice = (
  conversationId: string,
  kind: 'model-switched',
  text: string,
  notice: { readonly data: ModelEditOutcome['data']; readonly dedupe: false },
) => unknown;

/** After each tool call of an agent; without a conversation, nobody is told. Never fails, and no turn waits for it. */
export async function noteAgentModelEdit(
  needs: AgentModelEditNeeds,
  conversationId: string | undefined,
  { status, toolName, toolInput }: AgentToolResult,
  writeNotice: WriteNotice,
): Promise<ModelEditOutcome | undefined> {
  if (status !== 'ok') return undefined;
  const { agentHome, log, oneAtATime } = needs;
  try {
    // Files and commands can change the settings in ways that no call tells.
    const edit = detectAgentModelEdit(toolName, toolInput) ?? (mayHaveChanged(needs, toolName) ? {} : undefined);
    if (!edit) return undefined;
    const outcome = await oneAtATime(() => reconcileAgentModelEdit(needs, edit));
    unmended.set(agentHome(), modelIn(needs));
    if (!outcome) return undefined;
    const { applied, text, data } = outcome;
    log.info('models', 'AI 用 agent 配置通道改了主模型，已按设置页事务处理', { toolName, applied });
    if (conversationId) await writeNotice(conversationId, 'model-switched', text, { data, dedupe: false });
    return outcome;
  } catch (error) {
    log.warn('models', 'AI 改主模型的接管失败', { toolName, error: messageOf(error) });
    return undefined;
  }
}

/** By home, the agent's model as it was left: what can't be put back isn't tried again after each call. */
const unmended = new Map<string, string>();
const modelIn = ({ agentHome }: MainModelNeeds) => JSON.stringify(readQuorvaneModelConfig(agentHome()) ?? null);

function mayHaveChanged(needs: MainModelNeeds, toolName: string): boolean {
  if (TOOL_ROWS.get(toolName)?.does === 'reads' || !isAgentModelOutdated(needs.appConfig, needs.agentHome()))
    return false;
  return unmended.get(needs.agentHome()) !== modelIn(needs);
}

/** Nothing when the main model is the same as before. What the agent's settings say counts more than the call. */
export async function reconcileAgentModelEdit(
  needs: MainModelNeeds,
  edit: AgentModelEdit,
): Promise<ModelEditOutcome | undefined> {
  if (!isAgentModelOutdated(needs.appConfig, needs.agentHome())) return undefined;
  const chosen = resolveModelAnchorFromAppConfig(needs.appConfig, needs.agentHome());
  const { baseUrl } = readQuorvaneModelConfig(needs.agentHome()) ?? {};
  const isElsewhere = baseUrl !== undefined && !isSameEndpoint(baseUrl, chosen?.baseUrl);
  if (edit.unsupported || isElsewhere)
    return writeBack(needs, t('模型端点和凭据只能在设置页修改'), 'UNSUPPORTED_MODEL_EDIT');

  const before = readEffectiveMainModel(needs);
  const { default: model = edit.model, provider = edit.provider } = readQuorvaneModelConfig(needs.agentHome()) ?? {};
  // A relay names its models after their makers: another one of them doesn't change the provider.
  const isRelayed = [before.modelId, model].every((id) => id?.includes('/'));
  const unnamed = isRelayed ? before.provider : undefined;
  const request = { model, provider: provider === 'custom' ? unnamed : provider };
  const target = resolveMainModelTarget(needs, request);
  if (!target.model || (target.provider === before.provider && isSameModel(target.model, before.modelId))) {
    await rewriteAgentModel(needs);
    return undefined;
  }
  if (needsKey(target.provider) && !resolveProviderCredential(needs, target.provider).apiKey) {
    const reason = t('「{p0}」还没有 API Key', { p0: channelLabel(needs, target.provider) });
    return writeBack(needs, reason, 'KEY_REQUIRED');
  }
  const result = await setMainModel(needs, request);
  if (!result.ok) return writeBack(needs, result.error, result.code);
  const { model: name, channel } = result.after;
  return { applied: true, text: result.message, data: { applied: true, model: name, channel } };
}

async function writeBack(needs: MainModelNeeds, reason: string, code: string): Promise<ModelEditOutcome> {
  await rewriteAgentModel(needs);
  const { model, channel } = readEffectiveMainModel(needs);
  const text = t('主模型没有切换（{p0}），当前仍是「{p1}」。要换模型请到「设置 → AI 模型」。', {
    p0: reason.trimEnd().replace(/[。.]$/, ''),
    p1: model || '—',
  });
  return { applied: false, text, data: { applied: false, code, model, channel } };
}

/** The application's choice takes its place again. */
async function rewriteAgentModel({ applyModelRuntimeChange }: MainModelNeeds): Promise<void> {
  try {
    await applyModelRuntimeChange('agent-model-edit-revert', { force: true, throwOnImFailure: false });
  } catch {
    // Whoever looks at the model next sees that the two differ.
  }
}
