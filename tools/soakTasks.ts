// Tasks in the soak: people start them, answer their cards, throw in remarks and stop them, while agents, services and the
// application itself go away beneath them. At the end each run has one honest end, and nothing that was finished or said is
// lost (`soakedRuns.ts`).

import type { ControlResult } from '../src/bridge/requests/agents.ts';
import type { CreatedTask, StartedRun } from '../src/bridge/requests/taskCommands.ts';
import type { CardAnswered } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import { isFinished, type TaskRunRecord } from '../src/features/tasks/runs/runRecord.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import type { Page } from '../tests/page.ts';
import { until } from '../tests/until.ts';
import { judgeRuns, type SoakedRuns, type ToldOfRun } from './soakedRuns.ts';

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

export class SoakedTasks {
  readonly #page: Page;
  readonly #pick: <T>(from: readonly T[]) => T | undefined;
  readonly #account: () => string;
  /** By account. */
  readonly #tasks = new Map<string, string[]>();
  /** By run, of those that have begun. */
  readonly #told = new Map<string, ToldOfRun>();
  #wordsSaid = 0;

  constructor(page: Page, pick: <T>(from: readonly T[]) => T | undefined, account: () => string) {
    this.#page = page;
    this.#pick = pick;
    this.#account = account;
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

  /** For after the end of the application. */
  judge(places: Parameters<typeof judgeRuns>[2]): SoakedRuns {
    return judgeRuns(this.#tasks, this.#told, places);
  }

  async #runs(taskId: string | undefined): Promise<readonly TaskRunRecord[]> {
    if (!taskId) return [];
    return (await this.#find(taskId)).task.runs as readonly TaskRunRecord[];
  }

  #find(taskId: string): Promise<FoundTask> {
    return this.#page.run(`quorvane.workspaceTaskGet({ taskId: '${taskId}' })`);
  }
}
