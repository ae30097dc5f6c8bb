// Tasks in the soak: people start them, answer their cards, throw in remarks and stop them, while agents, services and the
// application itself go away beneath them. At the end each run has one honest end: its record, its transcript and what people
// were told agree, and nothing that was finished or said is lost.

import { silentLog } from '../src/base/log/log.ts';
import type { ControlResult } from '../src/bridge/requests/agents.ts';
import type { CreatedTask, StartedRun } from '../src/bridge/requests/taskCommands.ts';
import type { CardAnswered } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import type { AccountScope } from '../src/core/accounts/accountScope.ts';
import type { TranscriptStore } from '../src/features/conversations/transcripts/transcriptStore.ts';
import { isFinished, openCards, type TaskRunRecord } from '../src/features/tasks/runs/runRecord.ts';
import type { WorkspaceTask } from '../src/features/tasks/store/task.ts';
import { TaskStore } from '../src/features/tasks/store/taskStore.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import type { Page } from '../tests/page.ts';
import { until } from '../tests/until.ts';

const TASKS_PER_ACCOUNT = 3;

const step = (goal: string) => ({ roleId: 'general_assistant', goal });
const workflow = workflowOf({
  start: [['offers', 'dates'], 'start'],
  offers: [['check'], 'llm_call', step('Compare the offers')],
  dates: [['check'], 'llm_call', step('Run `sleep 1`')],
  check: [['advice'], 'human_confirm', { question: 'Go on?' }],
  advice: [['letter'], 'llm_call', step('Advise')],
  letter: [['end'], 'llm_call', step('Write a file letter.txt with the text "Dear all"')],
});
const SPEAKING = workflow.nodes.filter(({ type }) => type === 'llm_call').map(({ id }) => id);

/** What people were told of a run. */
interface Told {
  readonly taskId: string;
  readonly words: string[];
  isStopped: boolean;
}

export class SoakedTasks {
  readonly #page: Page;
  readonly #pick: <T>(from: readonly T[]) => T | undefined;
  readonly #account: () => string;
  /** By account. */
  readonly #tasks = new Map<string, string[]>();
  /** By run, of those that have begun. */
  readonly #told = new Map<string, Told>();
  #wordsSaid = 0;

  constructor(page: Page, pick: <T>(from: readonly T[]) => T | undefined, account: () => string) {
    this.#page = page;
    this.#pick = pick;
    this.#account = account;
  }

  get count(): number {
    return this.#told.size;
  }

  get #known(): readonly string[] {
    return this.#tasks.get(this.#account()) ?? [];
  }

  /** A task that runs already refuses, and so does the fifth at once. */
  readonly start = async () => {
    const id = this.#known.length < TASKS_PER_ACCOUNT ? await this.#make() : (this.#pick(this.#known) ?? '');
    const { departmentId, workspaceId } = await this.#find(id);
    const request = JSON.stringify({ workspaceId, departmentId, taskId: id, triggerMessage: 'Which offer is better?' });
    const started = await this.#page.run<StartedRun | 0>(
      `quorvane.workspaceTaskRunStart(${request}).then((started) => started, () => 0)`,
    );
    if (started) this.#told.set(started.runId, { taskId: id, words: [], isStopped: false });
  };

  async #make(): Promise<string> {
    const { id } = await this.#page.run<CreatedTask>(
      `quorvane.workspaceTaskCreate({ name: 'Offers', description: '' })`,
    );
    const workflowDef = { ...workflow, id: `wf_${id}` };
    await this.#page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId: id, workflowDef })})`);
    this.#tasks.set(this.#account(), [...this.#known, id]);
    return id;
  }

  readonly remark = async () => {
    const words = this.#newWords('Shorter');
    const runId = await this.#control('interject', `, '${words}'`);
    this.#told.get(runId)?.words.push(words);
  };
  readonly retry = () => this.#control('retry');
  readonly stop = async () => {
    const stopped = this.#told.get(await this.#control('cancel'));
    if (stopped) stopped.isStopped = true;
  };

  #newWords(what: string): string {
    this.#wordsSaid += 1;
    return `${what} (word ${this.#wordsSaid})`;
  }

  /** Gives the newest run of some task; an empty text when that refuses. */
  async #control(action: string, more = ''): Promise<string> {
    const runId = (await this.#runs(this.#pick(this.#known))).at(-1)?.runId;
    if (!runId) return '';
    const { ok } = await this.#page.run<ControlResult>(
      `quorvane.control.${action}({ kind: 'run', runId: '${runId}' }${more})`,
    );
    return ok ? runId : '';
  }

  /** Mostly a yes. */
  async answer(approved = this.#pick([true, true, true, false]) ?? true): Promise<void> {
    for (const taskId of this.#known) {
      const run = (await this.#runs(taskId)).at(-1);
      const card = run?.pendingHumanConfirm;
      if (run?.status !== 'running' || !card?.nodeId) continue;
      const reply = this.#newWords('As you say');
      const selectedOption = this.#pick(card.options ?? []);
      const answer = JSON.stringify({ runId: run.runId, nodeId: card.nodeId, approved, selectedOption, reply });
      const answered = await this.#page.run<CardAnswered | undefined>(
        `quorvane.workspaceTaskRunConfirm(${answer}).catch(() => undefined)`,
      );
      if (answered?.ok) this.#told.get(run.runId)?.words.push(reply);
    }
  }

  /** Lets all runs of the account come to their end; `decide` answers what employees ask meanwhile. */
  async settle(decide: () => Promise<unknown>): Promise<void> {
    for (const taskId of this.#known) {
      await until(
        async () => {
          await decide();
          await this.answer(true);
          const runs = await this.#runs(taskId);
          return runs.every(isFinished) && !runs.at(-1)?.autoResumePending;
        },
        async () => JSON.stringify((await this.#runs(taskId)).at(-1)),
      );
    }
  }

  /** For after the end of the application: whatever of the runs isn't right, a sentence each. */
  lies(scope: Pick<AccountScope, 'accountPath' | 'setActiveAccountKey'>, transcripts: TranscriptStore): string[] {
    return [...this.#tasks].flatMap(([account, taskIds]) => {
      scope.setActiveAccountKey(account);
      const tasks = new TaskStore({ scope, log: silentLog });
      return taskIds.flatMap((taskId) => {
        const task = tasks.findTaskLocation(taskId)?.task;
        if (!task) return `${taskId} is gone`;
        const runs = [...tasks.archive.readArchivedRuns(taskId), ...task.runs];
        const lost = [...this.#told].filter(
          ([id, told]) => told.taskId === taskId && !runs.some((r) => r.runId === id),
        );
        const untrue = runs.flatMap((run) => this.#liesOf(run, runs, task, transcripts));
        return [...lost.map(([runId]) => `${runId} had begun and is gone`), ...untrue].map(
          (lie) => `${account}: ${lie}`,
        );
      });
    });
  }

  #liesOf(
    run: TaskRunRecord,
    runs: readonly TaskRunRecord[],
    { groupSessionId }: WorkspaceTask,
    transcripts: TranscriptStore,
  ): string[] {
    const { interrupted, nodeStates, runId, status } = run;
    const { isStopped, words = [] } = this.#told.get(runId) ?? {};
    const lines = transcripts.getTranscript(groupSessionId);
    const all = lines.map(({ content }) => content).join('\n');
    const wentOn = runs.find(({ rerunOf }) => rerunOf === runId);
    const line = lineOf(run, runs);
    const hasSpoken = (id: string) =>
      lines.some(({ content, kind, nodeId, runId: of }) => {
        return kind === 'node' && nodeId === id && of !== undefined && line.has(of) && content !== '';
      });
    const isDone = (id: string) => nodeStates[id] === 'done';
    return [
      ...(isFinished(run) ? [] : ['isn’t over']),
      ...(openCards(run).length > 0 ? ['is over and still asks'] : []),
      ...(Object.values(nodeStates).includes('running') ? ['is over, and a step of it still runs'] : []),
      ...(status === 'success' && workflow.nodes.some(({ id }) => !isDone(id)) ? ['succeeded with steps undone'] : []),
      ...(status === 'cancelled' && isDone('end') ? ['did all and counts as stopped'] : []),
      ...(isStopped && (interrupted || wentOn) ? ['was stopped and went on'] : []),
      ...SPEAKING.filter((id) => isDone(id) && !hasSpoken(id)).map((id) => `has lost what ${id} said`),
      ...words
        .filter((word) => all.split(word).length !== 2)
        .map((word) => `has “${word}” ${all.split(word).length - 1} times`),
    ].map((lie) => `${runId} (${status}) ${lie}`);
  }

  async #runs(taskId: string | undefined): Promise<readonly TaskRunRecord[]> {
    if (!taskId) return [];
    return (await this.#find(taskId)).task.runs as readonly TaskRunRecord[];
  }

  #find(taskId: string): Promise<FoundTask> {
    return this.#page.run(`quorvane.workspaceTaskGet({ taskId: '${taskId}' })`);
  }
}

/** The run with all those whose results it goes on with. */
function lineOf(run: TaskRunRecord, runs: readonly TaskRunRecord[]): ReadonlySet<string> {
  const line = new Set<string>();
  for (let next: TaskRunRecord | undefined = run; next && !line.has(next.runId); ) {
    line.add(next.runId);
    const { rerunOf }: TaskRunRecord = next;
    next = runs.find(({ runId }) => runId === rerunOf);
  }
  return line;
}
