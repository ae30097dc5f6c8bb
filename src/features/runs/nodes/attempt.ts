// What the steps of one attempt at a run have in common.

import { present } from '../../../base/loose.ts';
import type { NewUtterance, Utterance } from '../../conversations/transcripts/utterance.ts';
import { ensureWorkflowWorkspace, workflowWorkspacePath } from '../../tasks/runFiles/runFolder.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import { NodeSessionCarry } from '../../workflow/turns/sessionCarry.ts';
import type { NodeNeeds } from './needs.ts';
import type { GroupRelayOptions } from './options.ts';

interface SaidByPerson {
  /** The step at which they said it, if any. */
  readonly nodeId: string;
  readonly words: string;
}

export class Attempt {
  readonly needs: NodeNeeds;
  readonly options: GroupRelayOptions;
  /** Milliseconds since 1970. */
  readonly startedAt = Date.now();
  readonly sessions: NodeSessionCarry;
  /** Titles of options that are settled: nobody is asked about them again. */
  readonly decidedTitles = new Set<string>();
  /** Steps whose employee has asked a person meanwhile: what then stands in its reply is no question any more. */
  readonly askedPerson = new Set<string>();
  readonly #notices = new Set<string>();
  #resumeChoice: GroupRelayOptions['resumeChoice'];

  constructor(needs: NodeNeeds, options: GroupRelayOptions) {
    this.needs = needs;
    this.options = options;
    this.sessions = new NodeSessionCarry(() => options.runId() || undefined);
    this.#resumeChoice = options.resumeChoice;
  }

  get runId(): string {
    return this.options.runId();
  }

  /** Of this run alone. */
  get runFolder(): string {
    return workflowWorkspacePath(this.options.workingDirectory, this.runId);
  }

  /** The same, and it is there. */
  workFolder(): Promise<string> {
    return ensureWorkflowWorkspace(this.options.workingDirectory, this.runId);
  }

  readonly node = (nodeId: string): WorkflowNode | undefined =>
    this.options.workflow.nodes.find(({ id }) => id === nodeId);

  /** What a person answered after a restart to the card that the step had open before it. Given out once. */
  takeResumeChoice(nodeId: string): HumanDecision | undefined {
    if (this.#resumeChoice?.nodeId !== nodeId) return undefined;
    const { decision } = this.#resumeChoice;
    this.#resumeChoice = undefined;
    return decision;
  }

  /** True once for each key: the group hears the same thing once. */
  isNewNotice(key: string): boolean {
    return !this.#notices.has(key) && this.#notices.add(key) !== undefined;
  }

  /** Proposals that people picked are the employees' words, not theirs. */
  saidByPeople(runIds: string | readonly string[] = this.runId): readonly SaidByPerson[] {
    return this.needs.transcripts
      .getRunTranscript(this.options.groupSessionId, runIds)
      .filter(({ speakerId }) => speakerId === 'user')
      .map(({ content, meta, nodeId = '' }) => ({ nodeId, words: meta?.said ?? content }));
  }

  /** It is in the transcript before anybody hears of it. */
  say(nodeId: string | undefined, said: Omit<NewUtterance, 'runId' | 'nodeId'>): Utterance {
    const { groupSessionId, onUtterance } = this.options;
    const line = present({ ...said, runId: this.runId || undefined, nodeId });
    const { utterance } = this.needs.transcripts.appendUtterance(groupSessionId, line);
    onUtterance(utterance);
    return utterance;
  }
}
