// Has the machines of the team do steps of a run. What was sent to a machine and failed there fails the step: done once more
// here, it might act on the world outside a second time.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record, text } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../workflow/document/definition.ts';
import { nodeConnectorIds } from '../../workflow/document/picked.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { isStopped } from '../../workflow/stopped.ts';
import { type Cluster, type Dispatch, ownNodeId } from './cluster.ts';
import { cancelRemote, dispatchWithAbort } from './dispatch.ts';
import { type Target, type TargetNeeds, Targets } from './target.ts';

export interface PlacementNeeds extends TargetNeeds {
  /** Nothing while this machine works alone. */
  readonly cluster: Cluster | undefined;
  /** The key for a model, where this machine has one. */
  readonly credentialFor: (model: string) => ModelCredential | undefined;
  readonly emit: (event: NodeDispatched) => void;
}

export interface ModelCredential {
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl?: string;
}

/** Where a step is done. */
export interface NodeDispatched {
  readonly kind: 'node:dispatched';
  readonly runId: string;
  readonly workflowId: '';
  readonly nodeId: string;
  readonly dispatchStatus: 'local' | 'fallback' | 'dispatched' | 'failed' | 'done';
  readonly dispatchHost?: string | undefined;
  readonly dispatchTargetId?: string | undefined;
  readonly dispatchRole?: string | undefined;
  readonly dispatchModel?: string | undefined;
  readonly dispatchLegionId?: string | undefined;
  readonly at: number;
}

export interface PlacedRun {
  readonly runId: () => string;
  /** How much employees may do unasked in it. */
  readonly permissionMode: () => ConversationMode;
}

interface Work extends Pick<Dispatch, 'payload'> {
  readonly nodeId: string;
  readonly kind: 'delegate.run' | 'worker.run';
  readonly role: string | undefined;
  readonly model: string | undefined;
  readonly signal: AbortSignal;
  /** The same on this machine. */
  readonly here: () => Promise<string>;
}

export function buildDistributedExecutors(
  needs: PlacementNeeds,
  base: WorkflowExecutors,
  workflow: WorkflowDefinition,
  run: PlacedRun,
): WorkflowExecutors {
  const { cluster } = needs;
  if (!cluster) return base;
  const placement = new Placement(needs, cluster, workflow, run);
  return {
    ...base,
    llmCall: (prompt, roleId, step, model) =>
      placement.do({
        ...{ nodeId: step.nodeId, kind: 'worker.run', role: roleId, model, signal: step.signal },
        payload: { prompt, roleId, model, permissionMode: run.permissionMode() },
        here: () => base.llmCall(prompt, roleId, step, model),
      }),
    delegate: (options) => {
      const { goal, model, nodeId, role, signal, toolsets } = options;
      const picked = nodeConnectorIds(placement.config(nodeId)).map((id) => `mcp-${id}`);
      return placement.do({
        ...{ nodeId, kind: 'delegate.run', role, model, signal },
        payload: { goal, role, model, toolsets: toolsets?.filter((toolset) => !picked.includes(toolset)) },
        async here() {
          if (base.delegate) return base.delegate(options);
          throw new CodedError('NOWHERE_TO_RUN', t('指定本机/无在线员工机，且本机未注册 delegate executor'));
        },
      });
    },
  };
}

class Placement {
  readonly #needs: PlacementNeeds;
  readonly #cluster: Cluster;
  readonly #nodes: ReadonlyMap<string, WorkflowNode>;
  readonly #run: PlacedRun;
  readonly #targets: Targets;

  constructor(needs: PlacementNeeds, cluster: Cluster, workflow: WorkflowDefinition, run: PlacedRun) {
    this.#needs = needs;
    this.#cluster = cluster;
    this.#nodes = new Map(workflow.nodes.map((node) => [node.id, node]));
    this.#run = run;
    this.#targets = new Targets(needs, cluster, run.runId);
  }

  config(nodeId: string): NonNullable<WorkflowNode['config']> {
    return this.#nodes.get(nodeId)?.config ?? {};
  }

  async do(work: Work): Promise<string> {
    const target = await this.#targets.of(this.config(work.nodeId), work.role);
    if (target.kind !== 'remote') {
      this.#tell(work, target.kind);
      return work.here();
    }
    const { nodeId: targetNodeId } = target.node;
    this.#tell(work, 'dispatched', target);
    const dispatch: Dispatch = {
      ...{ taskId: crypto.randomUUID(), idempotencyKey: crypto.randomUUID(), targetNodeId },
      ...{ roleId: work.kind, priority: 'normal' },
      payload: {
        ...work.payload,
        ...this.#credential(work.model, targetNodeId),
        ...{ dispatcherNodeId: ownNodeId(this.#cluster), responseLocale: getLocale() },
      },
    };
    const p0 = targetNodeId.slice(0, 8);
    const result = await dispatchWithAbort(this.#cluster, dispatch, work.signal).catch((error) => {
      if (isStopped(error)) throw error;
      this.#tell(work, 'failed', target);
      if (!this.#cluster.isPreDispatchFailure(error)) cancelRemote(this.#cluster, dispatch);
      const msg = messageOf(error);
      throw notRepeated(t('分布式 delegate {p0}… 派发中断(不本机重跑，避免副作用重复): {msg}', { p0, msg }));
    });
    if (result.status !== 'success') {
      this.#tell(work, 'failed', target);
      const p1 = result.error || t('未知');
      throw notRepeated(t('分布式 delegate {p0}… 失败(不本机重跑,避免副作用重复): {p1}', { p0, p1 }));
    }
    this.#tell(work, 'done', target);
    const output = record(result.output);
    const { final_output, summary } = record(output.result);
    return text(final_output) || text(summary) || text(output.text);
  }

  /** A key goes only where nobody else can read it; otherwise the machine uses its own. */
  #credential(model: string | undefined, nodeId: string): { readonly credential?: ModelCredential } {
    const credential = model && this.#cluster.isEncrypted(nodeId) ? this.#needs.credentialFor(model) : undefined;
    return credential ? { credential } : {};
  }

  #tell(
    { model: dispatchModel, nodeId, role: dispatchRole }: Work,
    dispatchStatus: NodeDispatched['dispatchStatus'],
    target?: Extract<Target, { kind: 'remote' }>,
  ): void {
    try {
      this.#needs.emit({
        ...{ kind: 'node:dispatched', runId: this.#run.runId(), workflowId: '', nodeId, dispatchStatus },
        ...{ dispatchHost: target?.node.host, dispatchTargetId: target?.node.nodeId, dispatchRole, dispatchModel },
        ...{ dispatchLegionId: this.config(nodeId).legionId, at: Date.now() },
      });
    } catch (error) {
      this.#needs.log.warn('cluster', t('推送 node:dispatched 失败: {p0}', { p0: messageOf(error) }));
    }
  }
}

/** Neither another attempt nor another model may do it again. */
const notRepeated = (message: string): Error =>
  Object.assign(new CodedError('DISPATCH_FAILED', message), { __workflowNoRetry: true });
