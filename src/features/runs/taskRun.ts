// One run of a task, from its first step to its end. It follows the engine step by step: windows hear of each at once, the
// task's record a moment later. It ends once, whoever ends it first.

import type { Log } from '../../base/log/log.ts';
import type { I18nMsg } from '../../base/texts/messages.ts';
import { t } from '../../base/texts/translate.ts';
import type { TaskRunEvent, TaskRunNews } from '../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../bridge/requests/tasks.ts';
import type { SessionProvider } from '../../core/engines/provider.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import type { NewUtterance, ToolCallRecord, Utterance } from '../conversations/transcripts/utterance.ts';
import type { TurnHandle } from '../conversations/turns/turnControl.ts';
import type { ParkedChoice } from '../tasks/parkedChoice.ts';
import { workflowWorkspacePath } from '../tasks/runFiles/runFolder.ts';
import type { RunPatch } from '../tasks/runs/runRecord.ts';
import type { WorkflowNode } from '../workflow/document/definition.ts';
import { nameOf } from '../workflow/document/definition.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import type { WorkflowRunId } from '../workflow/engine/run.ts';
import type { CardIo } from './cards/cardIo.ts';
import type { RunCards } from './cards/runCards.ts';
import type { LiveUtterances } from './events/liveUtterances.ts';
import type { LiveTaskRun } from './liveRun.ts';
import type { PreparedRun } from './prepare.ts';
import { type ProgressNeeds, type RunBeginning, RunProgress } from './progress.ts';

const WORDS_LOOKED_FOR = 5;

export interface TaskRunHome extends ProgressNeeds {
  readonly engine: Pick<WorkflowEngine, 'getRun'>;
  readonly cards: RunCards;
  readonly liveUtterances: LiveUtterances;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getTranscript'>;
  /** The task's chat shows what was said last. */
  readonly conversations: Pick<ConversationStore, 'appendMessage'>;
  readonly emit: (event: TaskRunEvent) => void;
  /** People see the real words where models of others only got replacements. The same value where there are none. */
  readonly restoreMasked: <Value>(runId: string, value: Value) => Promise<Value>;
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now: () => number;
}

/** What accompanies a run and has to know where it is. */
export interface RunFollower {
  nodeEntered?(nodeId: string): void;
  nodeLeft?(nodeId: string): void;
  nodeFailed?(nodeId: string, error: string): void;
  nodeResult?(result: unknown): void;
  flag?(nodeId: string, code: string, text: string): void;
  /** The run is over, or goes on in the next process. */
  stop?(): void;
}

export class TaskRun implements LiveTaskRun {
  readonly prepared: PreparedRun;
  readonly conversationId: string;
  readonly progress: RunProgress;
  /** Of steps at work, each with whoever made it. */
  readonly sessions = new Map<string, SessionProvider>();
  readonly turns = new Set<TurnHandle>();
  readonly #home: TaskRunHome;
  readonly #followers: RunFollower[] = [];
  readonly #stop = new AbortController();
  /** By step and tool use. */
  readonly #toolCalls = new Map<string, Map<string, ToolCallRecord>>();
  #runId = '';
  #isOver = false;
  #currentNodeId: string | undefined;
  #autoResumes: number;

  constructor(home: TaskRunHome, prepared: PreparedRun, conversationId: string) {
    this.#home = home;
    this.prepared = prepared;
    this.conversationId = conversationId;
    this.#autoResumes = prepared.request.autoResumes ?? 0;
    const length = () => home.transcripts.getTranscript(prepared.groupSessionId).length;
    this.progress = new RunProgress(home, prepared.task.id, prepared.workflow, length);
  }

  /** Empty until the engine has begun it. */
  get runId(): WorkflowRunId {
    return this.#runId as WorkflowRunId;
  }
  get groupSessionId() {
    return this.prepared.groupSessionId;
  }
  get workspaceId() {
    return this.prepared.request.workspaceId;
  }
  get departmentId() {
    return this.prepared.request.departmentId;
  }
  get taskId() {
    return this.prepared.task.id;
  }
  get taskName() {
    return this.prepared.task.name;
  }
  get workflow() {
    return this.prepared.workflow;
  }
  get currentNodeId(): string | undefined {
    return this.#currentNodeId;
  }
  get runDir(): string {
    return workflowWorkspacePath(this.prepared.folders.workingRoot, this.#runId);
  }

  isActive(): boolean {
    return this.#runId !== '' && !this.#isOver;
  }

  /** Aborts with the end of the run. */
  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  follow(follower: RunFollower): void {
    this.#followers.push(follower);
  }

  /** The engine has it. From here on it can be found by this id. */
  bind(runId: string): void {
    this.#runId = runId;
  }

  /** Its record, then its first words. */
  begin(beginning: Omit<RunBeginning, 'runId'>, trigger: Utterance | undefined): void {
    this.progress.begin({ ...beginning, runId: this.#runId });
    if (trigger) this.showUtterance(trigger);
    this.emit({ kind: 'run-started', nodeStates: this.progress.nodeStates });
  }

  entered(node: WorkflowNode): void {
    this.#currentNodeId = node.id;
    this.progress.entered(node.id, this.#home.now());
    for (const follower of this.#followers) follower.nodeEntered?.(node.id);
    this.emit({ kind: 'node-entered', ...this.#at(node) });
  }

  completed(node: WorkflowNode, result: unknown): void {
    if (this.#autoResumes > 0) {
      this.#autoResumes = 0;
      this.patch({ autoResumes: 0 });
    }
    const enteredAt = this.progress.left(node.id, 'done');
    this.#home.cards.stepDone(this.#runId);
    for (const follower of this.#followers) {
      follower.nodeLeft?.(node.id);
      follower.nodeResult?.(result);
    }
    if (enteredAt !== undefined) {
      const { id: nodeId, type } = node;
      const costMs = this.#home.now() - enteredAt;
      this.#home.log.info('workflow-timing', '节点耗时', {
        runId: this.#runId,
        nodeId,
        nodeName: nameOf(node),
        type,
        costMs,
      });
    }
    this.emit({ kind: 'node-completed', ...this.#at(node) });
  }

  failed(node: WorkflowNode, error: string): void {
    for (const follower of this.#followers) {
      follower.nodeLeft?.(node.id);
      follower.nodeFailed?.(node.id, error);
    }
    this.progress.left(node.id, 'failed', error);
    this.emit({ kind: 'node-failed', ...this.#at(node), error });
  }

  again(node: WorkflowNode, rerunReason: string, rerunFeedback: string | undefined): void {
    this.progress.again(node.id);
    this.emit({ kind: 'node-rerun', ...this.#at(node), rerunReason, ...(rerunFeedback && { rerunFeedback }) });
  }

  /** The step at which another run would go on. Ask before the end. */
  resumeNodeId(): string | undefined {
    const { nodeStates } = this.progress;
    const steps = this.workflow.nodes.filter(({ type }) => type !== 'start' && type !== 'end');
    return steps.find(({ id }) => ['running', 'failed'].includes(nodeStates[id] ?? ''))?.id;
  }

  /** False when it was over already. */
  end(): boolean {
    if (this.#isOver) return false;
    this.#isOver = true;
    this.#stop.abort();
    for (const follower of this.#followers) follower.stop?.();
    this.turns.clear();
    return true;
  }

  #at(node: WorkflowNode) {
    return { nodeId: node.id, nodeName: nameOf(node), nodeStates: this.progress.nodeStates };
  }

  emit(news: TaskRunNews): void {
    const { groupSessionId } = this;
    this.#home.emit({ runId: this.#runId, groupSessionId, at: this.#home.now(), ...news });
  }

  flag(nodeId: string, code: string, text: string): void {
    for (const follower of this.#followers) follower.flag?.(nodeId, code, text);
  }

  /** Into the transcript and to windows. */
  say(utterance: NewUtterance): Utterance {
    const said = this.#home.transcripts.appendUtterance(this.groupSessionId, utterance).utterance;
    this.showUtterance(said);
    return said;
  }

  /** Whoever answers in the chat finds their words there, also when the card itself leaves others. */
  keepWords(words: string): void {
    const content = words.trim();
    const newest = this.#home.transcripts.getTranscript(this.groupSessionId).slice(-WORDS_LOOKED_FOR);
    if (newest.some((line) => line.speakerId === 'user' && line.content.trim() === content)) return;
    this.say({ speakerId: 'user', speakerName: t('我'), kind: 'interjection', runId: this.runId, content });
  }

  /** It is in the transcript. Windows put it in the place of the one that they saw being written. */
  showUtterance(utterance: Utterance): void {
    this.#home.liveUtterances.settle(this.#runId, utterance.id);
    const { nodeId } = utterance;
    const show = (shown: Utterance) =>
      this.emit({
        kind: 'utterance',
        utterance: shown,
        ...(nodeId && { nodeId }),
        nodeStates: this.progress.nodeStates,
      });
    show(utterance);
    const { kind, meta } = utterance;
    const content = meta?.said ?? utterance.content;
    if (kind !== 'system' && content) void this.#home.conversations.appendMessage(this.conversationId, content, false);
    void this.#home.restoreMasked(this.#runId, utterance).then((real) => real !== utterance && show(real));
  }

  /** A line of the system. */
  note(content: string, nodeId?: string, i18nLines?: readonly I18nMsg[]): void {
    const speaker = { speakerId: 'system', speakerName: t('系统'), kind: 'system' } as const;
    const about = { runId: this.#runId, ...(nodeId && { nodeId }), ...(i18nLines && { meta: { i18nLines } }) };
    this.say({ ...speaker, ...about, content });
  }

  /** Something was settled for somebody who wasn't there. */
  recordUnattended(nodeId: string, note: string): void {
    this.#home.cards.recordUnattended(this.#runId, nodeId, note);
  }

  patch(patch: RunPatch): void {
    this.progress.patch(patch);
  }

  writePendingConfirm(next?: HumanConfirmRequest, answeredId?: string): void {
    if (this.isActive()) this.progress.writePendingConfirm(next, answeredId);
  }

  parkedChoice(nodeId: string): ParkedChoice | undefined {
    const checkpoint = this.#home.engine.getRun(this.#runId)?.checkpoint;
    if (!checkpoint) return undefined;
    const { request, startedAt, transcriptFrom, workflow } = this.prepared;
    const rerunOfRunId = request.rerunFrom?.runId ?? request.resume?.parked.rerunOfRunId;
    const { workspaceId, departmentId, taskId, runId } = this;
    return {
      ...{ runId, workspaceId, departmentId, taskId, nodeId, workflowId: workflow.id, startedAt, transcriptFrom },
      triggerMessage: request.triggerMessage,
      ...(rerunOfRunId && { rerunOfRunId }),
      checkpoint,
      savedAt: this.#home.now(),
    };
  }

  /** For everything in the run that asks people. */
  readonly cardIo: Required<CardIo> = {
    runId: () => this.#runId,
    emitEvent: (news) => this.#relay(news),
    registerHumanConfirmResolver: (key, resolver) =>
      this.#home.cards.register(this.#runId, key.slice(this.#runId.length + 1), resolver),
    freeCardId: (cardId) => this.#home.cards.freeCardId(this.#runId, cardId),
  };

  /** What steps tell: cards are kept before anybody sees them, and what is being written outlives a reload. */
  #relay(news: TaskRunNews): void {
    if (!this.isActive()) return;
    this.#home.liveUtterances.follow(this.#runId, this.groupSessionId, news);
    if (news.kind === 'utterance-delta' && news.nodeId) this.#noteToolCalls(news.nodeId, news.delta.toolCalls);
    const { nodeStates } = this.progress;
    const told = news.kind === 'human-confirm-requested' ? this.#home.cards.requested(this.#runId, news) : news;
    this.emit({ nodeStates, ...told } as TaskRunNews);
  }

  #noteToolCalls(nodeId: string, calls: readonly ToolCallRecord[] = []): void {
    const known = this.#toolCalls.get(nodeId) ?? new Map<string, ToolCallRecord>();
    for (const call of calls) known.set(call.toolUseId, call);
    this.#toolCalls.set(nodeId, known);
  }

  /** Of the step's turns so far. */
  toolCallsOf(nodeId: string): readonly ToolCallRecord[] {
    return [...(this.#toolCalls.get(nodeId)?.values() ?? [])];
  }

  forgetToolCallsOf(nodeId: string): void {
    this.#toolCalls.delete(nodeId);
  }
}
