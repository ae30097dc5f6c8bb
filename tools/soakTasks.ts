// Tasks in the soak: people start them, answer their cards, throw in remarks and stop them, while agents, services and the
// application itself go away beneath them. At the end each run has one honest end, and no finished step's result is lost.

import type { CreatedTask } from '../src/bridge/requests/taskCommands.ts';
import type { RunTranscript } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask, RunSummary } from '../src/bridge/requests/tasks.ts';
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
  advice: [['end'], 'llm_call', step('Advise')],
});

export class SoakedTasks {
  readonly #page: Page;
  readonly #pick: <T>(from: readonly T[]) => T | undefined;
  readonly #account: () => string;
  /** By account. */
  readonly #tasks = new Map<string, string[]>();

  constructor(page: Page, pick: <T>(from: readonly T[]) => T | undefined, account: () => string) {
    this.#page = page;
    this.#pick = pick;
    this.#account = account;
  }

  get #known(): readonly string[] {
    return this.#tasks.get(this.#account()) ?? [];
  }

  /** A task that runs already refuses, and so does the fifth at once. */
  async start(): Promise<void> {
    const id = this.#known.length < TASKS_PER_ACCOUNT ? await this.#make() : (this.#pick(this.#known) ?? '');
    const { departmentId, workspaceId } = await this.#find(id);
    const request = JSON.stringify({ workspaceId, departmentId, taskId: id, triggerMessage: 'Which offer is better?' });
    await this.#page.run(`quorvane.workspaceTaskRunStart(${request}).then(() => 0, () => 0)`);
  }

  async #make(): Promise<string> {
    const { id } = await this.#page.run<CreatedTask>(
      `quorvane.workspaceTaskCreate({ name: 'Offers', description: '' })`,
    );
    const workflowDef = { ...workflow, id: `wf_${id}` };
    await this.#page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId: id, workflowDef })})`);
    this.#tasks.set(this.#account(), [...this.#known, id]);
    return id;
  }

  readonly remark = () => this.#control('interject', `, 'Shorter'`);
  readonly retry = () => this.#control('retry');
  readonly stop = () => this.#control('cancel');

  async #control(action: string, more = ''): Promise<void> {
    const runId = (await this.#runs(this.#pick(this.#known))).at(-1)?.runId;
    if (runId) await this.#page.run(`quorvane.control.${action}({ kind: 'run', runId: '${runId}' }${more})`);
  }

  /** Mostly a yes. */
  async answer(approved = this.#pick([true, true, true, false]) ?? true): Promise<void> {
    for (const taskId of this.#known) {
      const run = (await this.#runs(taskId)).at(-1);
      const nodeId = run?.pendingHumanConfirm?.nodeId;
      if (run?.status !== 'running' || !nodeId) continue;
      const answer = JSON.stringify({ runId: run.runId, nodeId, approved, reply: 'As you say' });
      await this.#page.run(`quorvane.workspaceTaskRunConfirm(${answer}).then(() => 0, () => 0)`);
    }
  }

  /** Lets all runs of the account come to their end; `decide` answers what employees ask meanwhile. Gives what isn't right. */
  async settle(decide: () => Promise<unknown>): Promise<readonly string[]> {
    const wrong: string[] = [];
    for (const taskId of this.#known) {
      await until(async () => {
        await decide();
        await this.answer(true);
        return (await this.#runs(taskId)).every(({ status }) => status !== 'running');
      });
      for (const run of await this.#runs(taskId)) wrong.push(...(await this.#lies(run)));
    }
    return wrong;
  }

  /** What the record says and the transcript doesn't. */
  async #lies({ nodeStates, runId, status }: RunSummary): Promise<readonly string[]> {
    const states = Object.entries(nodeStates);
    const { utterances } = await this.#page.run<RunTranscript>(`quorvane.workspaceTaskRunTranscript('${runId}')`);
    const said = new Set(utterances.filter(({ kind }) => kind === 'node').map(({ nodeId }) => nodeId));
    const silent = ['offers', 'dates', 'advice'].filter((id) => nodeStates[id] === 'done' && !said.has(id));
    return [
      ...states.filter(([, state]) => state === 'running').map(([id]) => `${runId} is over, but ${id} still runs`),
      ...(status === 'success' && nodeStates.end !== 'done' ? [`${runId} succeeded without its end`] : []),
      ...silent.map((id) => `${runId} has lost what ${id} said`),
    ];
  }

  async #runs(taskId: string | undefined): Promise<readonly RunSummary[]> {
    return taskId ? (await this.#find(taskId)).task.runs : [];
  }

  #find(taskId: string): Promise<FoundTask> {
    return this.#page.run(`quorvane.workspaceTaskGet({ taskId: '${taskId}' })`);
  }
}
