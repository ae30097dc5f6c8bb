// Runs a program that helpers share: shards go through their stages side by side, as many at once as there may be. It ends
// when all is done, when a limit is reached, or when nobody wants it any more; what is finished is in the journal.

import { mapLimit } from '../../src/base/mapLimit.ts';
import { readChatOptions } from '../chat/options.ts';
import type { DynamicAgent, DynamicLimit, DynamicOrder, DynamicReport, DynamicResult, Usage } from '../contract.ts';
import type { WantedModel } from '../model/endpoint.ts';
import { PROCESS_ENDS } from '../turn/desk.ts';
import { doAssignment } from './helper.ts';
import { Journal } from './journal.ts';

const MAX_ACTIVITY = 80;

type Mutable<Fields> = { -readonly [Name in keyof Fields]: Fields[Name] };

export class HelpersAtWork {
  readonly #home: string;
  readonly #order: DynamicOrder;
  readonly #journal: Journal;
  /**
   * In the order they began, which timing decides when shards run side by side. Taken-over stages
   * stand here too, with no tokens.
   */
  readonly #agents: Mutable<DynamicAgent>[] = [];
  readonly #stop = new AbortController();
  readonly #model: WantedModel | undefined;
  /** Hears whenever an agent has changed. */
  readonly #onChange: (report: DynamicReport) => void;
  #begun = 0;
  /**
   * Stays undefined after a bare cutOff, so that run then throws instead of reporting a limit.
   */
  #limit: DynamicLimit | undefined;

  constructor(home: string, order: DynamicOrder, onChange: (report: DynamicReport) => void) {
    this.#home = home;
    this.#order = order;
    this.#onChange = onChange;
    const { model } = readChatOptions(order.args ?? []);
    this.#model = model.model ? model : undefined;
    this.#journal = new Journal(home, order.run_id, order.resume_from);
  }

  async run(): Promise<DynamicReport> {
    const { guardrails, vars } = this.#order;
    const timer = setTimeout(() => this.#end('RunTimeout'), guardrails.timeout_seconds * 1000).unref();
    try {
      const shard_results = await mapLimit(vars.shards, Math.max(1, guardrails.max_concurrency), (_, at) =>
        this.#doShard(at),
      );
      // Failed shards end up here as well: #doShard returns their results, and just a stop or an
      // unexpected error throws.
      return { ...this.#report('completed'), vars: { shard_results } };
    } catch (error) {
      if (!this.#limit) throw error;
      const status = this.#limit === 'RunCancelled' ? 'cancelled' : 'guardrail_stopped';
      return { ...this.#report(status), guardrail_hit: this.#limit };
    } finally {
      clearTimeout(timer);
    }
  }

  cancel(): void {
    this.#end('RunCancelled');
  }

  /** A later run may go on: agents leave their histories so that these tell what is unknown. */
  cutOff(): void {
    this.#stop.abort(PROCESS_ENDS);
  }

  #end(limit: DynamicLimit): void {
    // The first reason stands: a cancel after the token ceiling still reports BudgetExhausted.
    this.#limit ??= limit;
    this.cutOff();
  }

  async #doShard(at: number): Promise<DynamicResult> {
    const { ast, vars } = this.#order;
    const shard = vars.shards[at] ?? { label: '', data: '' };
    let result: DynamicResult = { ok: false, error: 'There is nothing to do' };
    let before: string | undefined;
    for (const [number, stage] of ast.stages.entries()) {
      // The journal finds results by this label, made of positions alone: the second shard's first
      // stage is pipeline[i1][s0]. A run that resumes another needs the same shards and stages in
      // the same order, or it takes over results of other work.
      const label = `pipeline[i${at}][s${number}]`;
      const known = this.#journal.resultOf(label);
      // A known failure is one whose agent may have acted outside; the journal has dropped the
      // others, so these are tried anew.
      if (known) this.#agents.push({ ...newAgent(label), status: known.ok ? 'cached' : 'failed' });
      result = known ?? (await this.#doStage({ label, stage, shard, before }));
      if (!result.ok) return result;
      before = result.output;
    }
    return result;
  }

  async #doStage(work: Omit<Parameters<typeof doAssignment>[1], 'history'>): Promise<DynamicResult> {
    const { signal } = this.#stop;
    signal.throwIfAborted();
    const { run_id: asksAs, turn } = this.#order;
    const { label } = work;
    const agent: Mutable<DynamicAgent> = newAgent(label);
    this.#agents.push(agent);
    this.#tell();
    try {
      const needs = {
        ...{ home: this.#home, signal, asksAs, turn, model: this.#model },
        countAgent: () => this.#countAgent(),
        onAct: () => this.#journal.noteActing(label),
        onActivity: (activity: string) => {
          agent.activity = activity.replace(/\s+/g, ' ').slice(0, MAX_ACTIVITY);
          this.#tell();
        },
        onSpent: (usage: Usage) => this.#spend(agent, usage),
      };
      // begin puts the history's name on disk before the agent starts, so a run cut off at any
      // later moment can be taken up with it.
      const result = await doAssignment(needs, { ...work, history: this.#journal.begin(label) });
      this.#journal.finish(label, result);
      agent.status = result.ok ? 'completed' : 'failed';
      return result;
    } catch (error) {
      agent.status = signal.aborted ? 'interrupted' : 'failed';
      // After a stop nothing is written to the journal: without a result the session stays open
      // there, and a later run continues it. Any other error becomes a failed result, so the
      // remaining shards go on.
      if (signal.aborted) throw error;
      const result = { ok: false, error: `${error}` } as const;
      this.#journal.finish(label, result);
      return result;
    } finally {
      delete agent.activity;
      agent.duration_seconds = Date.now() / 1000 - agent.started_at;
      this.#tell();
    }
  }

  #countAgent(): void {
    this.#begun += 1;
    // With max_agents at 20 the 21st call ends the run. A second request for the right form counts
    // too, replayed stages don't.
    if (this.#begun > this.#order.guardrails.max_agents) this.#end('AgentCapExceeded');
    this.#stop.signal.throwIfAborted();
  }

  #spend(agent: Mutable<DynamicAgent>, { input_tokens, output_tokens, cache_write_tokens = 0 }: Usage): void {
    const { input, output } = agent.tokens;
    // A new object takes the old one's place because reports copy agents shallowly: changing it in
    // place would alter reports already given out.
    agent.tokens = { input: input + input_tokens + cache_write_tokens, output: output + output_tokens };
    const spent = this.#agents.reduce((sum, { tokens }) => sum + tokens.input + tokens.output, 0);
    // Checked after spending, so the total may pass the ceiling. Stages taken over count as zero,
    // which gives a resumed run the full ceiling again.
    if (spent >= this.#order.guardrails.token_ceiling) this.#end('BudgetExhausted');
    this.#tell();
  }

  #tell(): void {
    this.#onChange(this.#report('running'));
  }

  #report(status: DynamicReport['status']): DynamicReport {
    const now = Date.now() / 1000;
    return {
      ...{ run_id: this.#order.run_id, status, replayed: this.#journal.replayed },
      agents: this.#agents.map((agent) =>
        agent.status === 'running' ? { ...agent, duration_seconds: now - agent.started_at } : { ...agent },
      ),
      ...(this.#journal.mayHaveActedInVain && { retry_blocked: true }),
    };
  }
}

const newAgent = (label: string): DynamicAgent => ({
  ...{ label, status: 'running', tokens: { input: 0, output: 0 } },
  ...{ started_at: Date.now() / 1000, duration_seconds: 0 },
});
