// Who takes part in a council, and how each is asked: models on this machine, or the machines of the cluster with the model
// that each has. The chairman always speaks from here.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { type Loose, list, record, text } from '../../base/loose.ts';
import { getLocale, t } from '../../base/texts/translate.ts';
import { isSupportedLocale } from '../../base/texts/uiLocale.ts';
import type { CouncilMember, CouncilStage } from '../../bridge/requests/council.ts';
import type { ModelOfProvider } from '../../bridge/requests/models.ts';
import { ONESHOT_TIMEOUT_MS } from '../../core/models/calls/engineChat.ts';
import { type LlmNeeds, type LlmOnceRequest, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { MemberStage } from './council.ts';

/** Tools of other programs, as far as the council has to do with them. */
export interface CouncilConnectors {
  listUsableLocalConnectorIds(): readonly string[];
  /**
   * Asked only when the request names a scope; otherwise nothing counts as declined.
   */
  getDeclinedConnectors(scopeId: string): readonly string[];
  /**
   * Without a hint in the result the question goes out unchanged.
   */
  routeMcpHintForTurn(
    turn: string,
    options: { readonly enabledIds: readonly string[]; readonly declinedIds: readonly string[]; readonly judge: false },
  ): Promise<{ readonly hint?: string }>;
  /**
   * Applied to the finished answers after the council has ended, so members and chairman work with
   * the replies as they were written.
   */
  resolveReplyConnectorCards(reply: string): Promise<{ readonly text: string }>;
  /** Under which the agent knows their tools. */
  toolsetsOf(connectorIds: readonly string[]): readonly string[];
}

/** The machines of the team. */
export interface CouncilCluster {
  /**
   * With any value but 'ready', seatsOfCluster refuses to form a council.
   */
  getStatus(): string;
  getSelf(): { readonly nodeId: string };
  /**
   * This machine may be in the list; seatsOfCluster takes it out by nodeId and gives it a seat of
   * its own.
   */
  getOnlineNodes(): readonly {
    readonly nodeId: string;
    readonly host?: string;
    readonly port?: number;
    readonly roles: readonly string[];
  }[];
  /**
   * Counts as answered only if status is 'success' and output holds a string under text.
   */
  dispatchTask(dispatch: {
    readonly taskId: string;
    readonly idempotencyKey: string;
    readonly targetNodeId: string;
    readonly roleId: string;
    readonly priority: 'normal';
    readonly payload: Loose;
  }): Promise<StageResult>;
}

/**
 * Without connectors no tools are offered and no hint is added. The cluster is needed only when
 * the request names no models.
 */
export interface CouncilNeeds {
  readonly modelCalls: LlmNeeds;
  readonly connectors?: CouncilConnectors;
  readonly cluster?: CouncilCluster;
}

/**
 * The contract between two machines: zedevedSubHandler fills it on the one that is asked, and
 * askNode reads it on the one that asks.
 */
export interface StageResult {
  readonly status: string;
  readonly output?: unknown;
  readonly error?: string;
}

/**
 * Joins a member to the way of reaching it, so the council needn't know whether a model here or
 * another machine answers. The id has to be unique among the seats, because the ask function is
 * looked up by it.
 */
export interface Seat {
  readonly member: CouncilMember;
  readonly ask: (prompt: string, stage: MemberStage, signal: AbortSignal) => Promise<string>;
}

/**
 * Has to match the roleId that askNode builds from the stage.
 */
const STAGE_ROLE_IDS: readonly unknown[] = ['zedeved.stage1', 'zedeved.stage2'];

/** Only whoever answers the question may use tools. */
function zedevedStageOptions(
  { connectors }: CouncilNeeds,
  stage: CouncilStage,
  connectorIds: readonly string[] = [],
): Partial<LlmOnceRequest> {
  // Tools need all three: stage 1, connectors on this machine, and at least one toolset for the
  // given ids. If one is lacking, the call is a plain completion; stage 2 with connector ids given
  // is one too.
  const toolsets = stage === 'stage1' ? (connectors?.toolsetsOf(connectorIds) ?? []) : [];
  return toolsets.length > 0 ? { toolsets, fullTurnText: true } : { plainCompletion: true };
}

/**
 * Passes no connector ids, and its stage would rule tools out anyway, so the chairman works from
 * the prompt alone.
 */
export const askChairman = (needs: CouncilNeeds, prompt: string, signal: AbortSignal): Promise<string> =>
  llmOnce(needs.modelCalls, {
    purpose: 'zedeved.chairman',
    prompt,
    ...zedevedStageOptions(needs, 'chairman'),
    responseLocale: getLocale(),
    timeoutMs: ONESHOT_TIMEOUT_MS,
    signal,
  });

/**
 * Serves named models and this machine's own seat in a cluster. The latter passes no model, so the
 * request then names none and the choice is left to llmOnce.
 */
const askHere =
  (needs: CouncilNeeds, connectorIds: readonly string[], model?: ModelOfProvider): Seat['ask'] =>
  (prompt, stage, signal) =>
    llmOnce(needs.modelCalls, {
      purpose: 'zedeved.self',
      prompt,
      ...model,
      ...zedevedStageOptions(needs, stage, connectorIds),
      responseLocale: getLocale(),
      timeoutMs: ONESHOT_TIMEOUT_MS,
      signal,
    });

/** Each model once. */
export function seatsOfModels(
  needs: CouncilNeeds,
  models: readonly ModelOfProvider[],
  connectorIds: readonly string[],
): readonly Seat[] {
  // Keyed by provider and model, so the same model name from two providers gives two seats, while
  // a repeated pair gives one. Merging can leave fewer than two members, which runZedeved then
  // refuses.
  const byId = new Map(models.map((model) => [`${model.provider}/${model.model}`, model]));
  return [...byId].map(([id, model]) => ({
    member: { id, displayName: model.model, tags: [model.provider] },
    ask: askHere(needs, connectorIds, model),
  }));
}

/** This machine comes first. */
export function seatsOfCluster(needs: CouncilNeeds, connectorIds: readonly string[]): readonly Seat[] {
  const { cluster } = needs;
  if (!cluster) {
    throw new CodedError('NO_CLUSTER', t('议会需要 LAN 集群发现已启用（当前 deploymentRole=non_cluster？）'));
  }
  const procStatus = cluster.getStatus();
  if (procStatus !== 'ready') {
    throw new CodedError('CLUSTER_NOT_READY', t('议会需要 LAN transport=ready（当前={procStatus}）', { procStatus }));
  }
  const self = cluster.getSelf().nodeId;
  // Without this filter this machine could sit twice under one id, and the later seat would
  // replace the direct one when asks are looked up.
  const others = cluster.getOnlineNodes().filter(({ nodeId }) => nodeId !== self);
  return [
    {
      member: { id: self, displayName: t('总控（本机）'), tags: ['orchestrator'] },
      ask: askHere(needs, connectorIds),
    },
    ...others.map(({ nodeId, host, port, roles }) => ({
      member: { id: nodeId, displayName: host ? `${host}:${port}` : nodeId.slice(0, 8), tags: roles },
      ask: askNode(cluster, nodeId, connectorIds),
    })),
  ];
}

/**
 * Hands the prompt to another machine, where zedevedSubHandler answers it. Connector ids travel
 * only in stage 1, since stage 2 uses no tools, and the other machine keeps just those it can use
 * itself.
 */
const askNode =
  (cluster: CouncilCluster, nodeId: string, connectorIds: readonly string[]): Seat['ask'] =>
  async (prompt, stage) => {
    // Both ids are new for each call, so the ranking isn't mistaken for a repeat of the answer
    // that the same node gave before.
    const { status, output, error } = await cluster.dispatchTask({
      taskId: randomUUID(),
      idempotencyKey: randomUUID(),
      targetNodeId: nodeId,
      roleId: `zedeved.${stage}`,
      priority: 'normal',
      payload: {
        prompt,
        timeoutMs: ONESHOT_TIMEOUT_MS,
        dispatcherNodeId: cluster.getSelf().nodeId,
        responseLocale: getLocale(),
        ...(stage === 'stage1' && connectorIds.length > 0 && { connectorIds }),
      },
    });
    // An empty error text also falls back to the general message, because || is used and not ??.
    if (status !== 'success') {
      throw new CodedError('MEMBER_FAILED', error || t('员工节点 {p0} {stage} 失败', { p0: nodeId, stage }));
    }
    const reply = record(output).text;
    // An empty string passes here; asking in the council turns it into a missing answer.
    if (typeof reply === 'string') return reply;
    // JSON.stringify gives undefined for an undefined output, hence the empty string in its place.
    const values = { p0: nodeId, stage, p1: JSON.stringify(output) ?? '' };
    throw new CodedError('MEMBER_FAILED', t('员工节点 {p0} {stage} 返回非文本: {p1}', values));
  };

/** Answers the council of another machine. Never fails: the answer says why there is none. */
export async function zedevedSubHandler(
  needs: CouncilNeeds,
  { roleId, payload }: { readonly roleId: string; readonly payload: unknown },
): Promise<StageResult> {
  // The payload comes from another machine as unknown, so each field is checked before use, and an
  // optional one of the wrong type is left out. Its roleId is not the outer one: the outer names
  // the stage, this one is passed on to the model call.
  const { prompt, connectorIds, roleId: employee, timeoutMs, responseLocale } = record(payload);
  // Must come before the stage is derived below, where everything that isn't stage 1 is taken as
  // stage 2.
  if (!STAGE_ROLE_IDS.includes(roleId)) {
    return { status: 'failed', error: t('未知 council roleId: {p0}', { p0: roleId }) };
  }
  if (text(prompt) === '') return { status: 'failed', error: t('payload.prompt 必填') };
  const stage = roleId === 'zedeved.stage1' ? 'stage1' : 'stage2';
  try {
    const reply = await llmOnce(needs.modelCalls, {
      purpose: 'zedeved.stage',
      prompt: text(prompt),
      ...zedevedStageOptions(needs, stage, usableConnectors(needs, connectorIds)),
      ...(typeof employee === 'string' && { roleId: employee }),
      ...(typeof timeoutMs === 'number' && { timeoutMs }),
      ...(isSupportedLocale(responseLocale) && { responseLocale }),
    });
    return { status: 'success', output: { text: reply } };
  } catch (error) {
    return { status: 'failed', error: messageOf(error) };
  }
}

/** In the order in which they were given. */
export function usableConnectors({ connectors }: CouncilNeeds, ids: unknown): readonly string[] {
  // Without connectors nothing is usable and every id drops out. With a and b usable, the ids b,
  // x, a give b, a.
  const usable = connectors?.listUsableLocalConnectorIds() ?? [];
  return list(ids)
    .map((id) => text(id))
    .filter((id) => usable.includes(id));
}
