// Finds out what the steps of a run lack, and has it provided.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { type OneAtATime, workQueue } from '../../../base/workQueue.ts';
import { replaceConnectorRequestsWithCards, skillRequestsIn } from '../../conversations/replies/markers.ts';
import { checkRequirement, type DependencyServices, requirementLabel } from '../../set-up/requirements/check.ts';
import { connectorWith } from '../../set-up/requirements/connectorCheck.ts';
import { missingFromError, type ToolOutput, unresolvedMissing } from '../../set-up/requirements/missing.ts';
import { requirementsForNode } from '../../set-up/requirements/ofStep.ts';
import { connectorNeed, type DependencyRequirement, requirementKey } from '../../set-up/requirements/requirement.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { StepContext } from '../../workflow/engine/executors.ts';
import type { CardPlace, DependencyGate, DependencyOutcome } from './gate.ts';
import type { FoundBy } from './provide.ts';
import type { StepServices } from './services.ts';

export interface DependencyGateRun {
  /** Known once the run has begun. */
  runId(): string;
  readonly workflow: Pick<WorkflowDefinition, 'nodes'>;
  readonly services: StepServices;
  /** Of the step's turn that has just ended. */
  toolCalls(nodeId: string): readonly ToolOutput[];
  resetToolCalls(nodeId: string): void;
  /** A line of the system in the run's transcript. */
  note(nodeId: string, text: string): void;
  /** From now on the task has this connector. */
  allowConnector(id: string): unknown;
  onSkipped(nodeId: string, note: string): void;
}

export type TurnEnd = { readonly reply: string } | { readonly error: unknown };

/** "again": now the employee has what it lacked. Otherwise the step does without, and this is its result. */
export type AfterTurn = 'over' | 'again' | { readonly result: string };

interface Found {
  readonly need: DependencyRequirement;
  readonly by: FoundBy;
}

type Step = Pick<StepContext, 'nodeId' | 'nodeName' | 'signal'>;

export class StepSetUp {
  readonly #gate: DependencyGate;
  readonly #run: DependencyGateRun;
  /** Employees who begin at the same step side by side wait for the same card. */
  readonly #preparing = new Map<string, Promise<string | undefined>>();
  readonly #queues = new Map<string, OneAtATime>();

  constructor(gate: DependencyGate, run: DependencyGateRun) {
    this.#gate = gate;
    this.#run = run;
  }

  /** The step's result when it has to do without. */
  beforeTurn(step: Step): Promise<string | undefined> {
    const { nodeId } = step;
    const known = this.#preparing.get(nodeId);
    if (known) return known;
    const preparing = this.#alone(nodeId, () => this.#prepare(step)).finally(() => this.#preparing.delete(nodeId));
    this.#preparing.set(nodeId, preparing);
    return preparing;
  }

  /** `handled` remembers what was done for this employee after earlier turns. */
  afterTurn(step: Step, end: TurnEnd, handled: Set<string>): Promise<AfterTurn> {
    return this.#alone(step.nodeId, () => this.#lookBack(step, end, handled));
  }

  /** A step has one card at a time. */
  #alone<Value>(nodeId: string, work: () => Promise<Value>): Promise<Value> {
    const queue = this.#queues.get(nodeId) ?? workQueue();
    this.#queues.set(nodeId, queue);
    return queue(work);
  }

  async #prepare(step: Step): Promise<string | undefined> {
    const found = this.#declaredBy(step).map((need): Found => ({ need, by: 'declared' }));
    return (await this.#provide(step, found)) === 'ready' ? undefined : this.#without(step, found);
  }

  #declaredBy({ nodeId }: Step): readonly DependencyRequirement[] {
    const node = this.#run.workflow.nodes.find(({ id }) => id === nodeId);
    return (node ? requirementsForNode(node) : []).flatMap((need) => this.#meant(need));
  }

  async #lookBack(step: Step, end: TurnEnd, handled: Set<string>): Promise<AfterTurn> {
    const reply = 'reply' in end ? end.reply : '';
    const had = new Set([...handled, ...this.#declaredBy(step).map(requirementKey)]);
    const lacking: Found[] = [];
    for (const found of this.#foundAfter(step, end)) {
      const { by, need } = found;
      await this.#readOffer(need);
      const { state } = await checkRequirement(this.#services, need, by === 'failure');
      // A connector that works, but that the task didn't have.
      const isNews = state === 'ok' && need.kind === 'connector' && !had.has(requirementKey(need));
      if (isNews || state === 'ask' || state === 'auto') lacking.push(found);
    }
    for (const { need } of lacking) handled.add(requirementKey(need));
    if (lacking.length > 0) {
      if ((await this.#provide(step, lacking)) === 'ready') return 'again';
      return { result: [await this.#without(step, lacking), reply].filter(Boolean).join('\n\n') };
    }
    return (await this.#installSkills(step, reply, handled)) ? 'again' : 'over';
  }

  #foundAfter({ nodeId }: Step, end: TurnEnd): readonly Found[] {
    const failed = 'error' in end;
    const reply = failed ? '' : end.reply;
    const missing = [
      ...unresolvedMissing(this.#run.toolCalls(nodeId), { failed, reply }),
      ...(failed ? missingFromError(messageOf(end.error)) : []),
    ].flatMap((need) => this.#meant(need));
    const { offers } = this.#run.services;
    const { connectorIds } = replaceConnectorRequestsWithCards(reply, (requested) => offers.idOf(requested));
    const found = [
      ...connectorIds.flatMap(connectorNeed).map((need): Found => ({ need, by: 'request' })),
      ...missing.map((need): Found => ({ need, by: 'failure' })),
    ];
    return [...new Map(found.map((one) => [requirementKey(one.need), one])).values()];
  }

  async #provide(step: Step, found: readonly Found[]): Promise<DependencyOutcome> {
    if (found.length === 0) return 'ready';
    for (const { need } of found) await this.#readOffer(need);
    const needs = found.map(({ need }) => need);
    const outcome = await this.#gate.ensure(this.#placeOf(step), needs, this.#services, {
      note: (text) => this.#run.note(step.nodeId, text),
      foundBy: (need) => found.find((one) => one.need === need)?.by ?? 'declared',
    });
    if (outcome === 'skipped') return outcome;
    const connectors = needs.flatMap((need) =>
      need.kind === 'connector' ? [connectorWith(this.#services, need.id)?.def.id ?? need.id] : [],
    );
    for (const id of connectors) await this.#run.allowConnector(id);
    if (connectors.length > 0) await this.#run.services.connectors.whenApplied();
    return outcome;
  }

  /** True when the employee got what it asked for. */
  async #installSkills(step: Step, reply: string, handled: Set<string>): Promise<boolean> {
    const wanted = new Set(skillRequestsIn(reply).filter((id) => !handled.has(`skill:${id}`)));
    if (wanted.size === 0) return false;
    const { installSkill, offeredSkills } = this.#run.services;
    const items = (await offeredSkills()).filter(({ id }) => wanted.has(id));
    for (const { id } of items) handled.add(`skill:${id}`);
    if (items.length === 0) return false;
    const note = (text: string) => this.#run.note(step.nodeId, text);
    return (await this.#gate.confirmSkillInstall(this.#placeOf(step), items, installSkill, note)) === 'ready';
  }

  /** The result for whoever comes next, who must not make up what is missing. */
  async #without({ nodeId }: Step, found: readonly Found[]): Promise<string> {
    const missing: string[] = [];
    for (const { by, need } of found) {
      const { state } = await checkRequirement(this.#services, need, by === 'failure');
      if (state !== 'ok') missing.push(requirementLabel(this.#services, need));
    }
    const names = missing.join(t('、'));
    this.#run.onSkipped(nodeId, t('待配置：{p0}', { p0: names }));
    return t('【待配置】这一步缺少：{p0}。缺的部分没有做，后面的步骤请如实说明，不要编造。', { p0: names });
  }

  /** What the vendor publishes counts too, once it has been read. */
  get #services(): DependencyServices {
    const { services } = this.#run;
    return { ...services, entryOf: (id) => services.offers.knownEntry(id) };
  }

  async #readOffer(need: DependencyRequirement): Promise<void> {
    if (need.kind === 'connector') await this.#run.services.offers.entry(need.id);
  }

  /** Connectors may go by the name that the market gives them. */
  #meant(need: DependencyRequirement): readonly DependencyRequirement[] {
    return need.kind === 'connector' ? connectorNeed(this.#run.services.offers.idOf(need.id) ?? need.id) : [need];
  }

  readonly #placeOf = ({ nodeId, nodeName, signal }: Step): CardPlace => ({
    ...{ nodeId, nodeName, signal },
    runId: this.#run.runId(),
  });
}
