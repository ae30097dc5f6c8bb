// Work that helpers share: a process for each run, so that one that hangs or dies costs nobody else anything. What it finished
// until then is in its journal, and another run may go on with it.

import type { ChildProcess } from 'node:child_process';
import { BoundedMap } from '../../src/base/boundedMap.ts';
import { jsonIn, type Loose, list, record, text } from '../../src/base/loose.ts';
import { readRegisteredBackgroundPids } from '../../src/base/processes/backgroundPids.ts';
import { endWithUs, launchManaged } from '../../src/base/processes/managed.ts';
import { endTree, waitExit } from '../../src/base/processes/tree.ts';
import { linesOf } from '../chat/lines.ts';
import type { DynamicJournal, DynamicReport } from '../contract.ts';
import { dropOldJournals, readJournal } from '../workflows/journal.ts';
import { Refusal } from './refusal.ts';

/** Runs that are over can still be asked about for a while. */
const REMEMBERED = 100;
const KEPT_ERROR_OUTPUT = 4096;
/** Then the process is ended with all that it started. */
const CANCEL_MS = 5000;

interface Run {
  readonly child: ChildProcess;
  report: DynamicReport;
  isOver: boolean;
}

export class HelperProcesses {
  readonly #home: string;
  readonly #runs = new BoundedMap<string, Run>(REMEMBERED);

  constructor(home: string) {
    this.#home = home;
    dropOldJournals(home);
  }

  /** Waits until nothing more will be done. Whoever hangs up cancels it. */
  async run(order: Loose, signal: AbortSignal): Promise<DynamicReport> {
    // One that was cancelled may still be at work on the histories with which this one goes on.
    const earlier = list(order.resume_from).flatMap((name) => this.#runs.get(text(name)) ?? []);
    await Promise.all(earlier.map((run) => waitExit(run.child, 2 * CANCEL_MS)));
    signal.throwIfAborted();
    const id = text(order.run_id);
    if (id === '' || this.#runs.get(id)?.isOver === false) {
      throw new Refusal(409, 'run_exists', 'A run needs a name that no other one has');
    }
    const child = launchManaged(process.execPath, [process.argv[1] ?? '', '--__helpers'], {
      // Nothing of the service's own doors and keys.
      env: record(order.env) as NodeJS.ProcessEnv,
      cwd: text(order.folder),
      stdio: 'pipe',
      protect: this.#protect,
    });
    const letGo = endWithUs(child);
    const beginning = { run_id: id, status: 'running', agents: [], replayed: 0 } as const;
    const run: Run = { child, report: beginning, isOver: false };
    this.#runs.set(id, run);
    signal.addEventListener('abort', () => void this.#cancel(run));
    child.stdin?.on('error', () => {});
    child.stdin?.write(`${JSON.stringify(order)}\n`);
    try {
      const errors = await this.#listen(run);
      if (run.report.status === 'cancelling') run.report = endedByForce(run.report);
      if (run.report.status !== 'running') return run.report;
      throw new Refusal(502, 'helpers_lost', errors.trim() || "The helpers' process has ended");
    } finally {
      run.isOver = true;
      letGo();
      void endTree(child, { protect: this.#protect });
    }
  }

  status(id: string): DynamicReport {
    return this.#of(id).report;
  }

  journal(id: string): DynamicJournal {
    const journal = readJournal(this.#home, id);
    if (!journal) throw notFound();
    return journal;
  }

  /** Answers at once. */
  cancel(id: string): Loose {
    const run = this.#of(id);
    if (!run.isOver) void this.#cancel(run);
    return { ok: true };
  }

  async stop(): Promise<void> {
    const running = [...this.#runs.values()].filter(({ isOver }) => !isOver);
    await Promise.all(
      running.map(async ({ child }) => {
        // Its agents may still write last words to their histories.
        child.stdin?.end();
        if (!(await waitExit(child, 1000))) await endTree(child, { protect: this.#protect });
      }),
    );
  }

  readonly #protect = () => readRegisteredBackgroundPids(this.#home);

  #of(id: string): Run {
    const run = this.#runs.get(id);
    if (!run) throw notFound();
    return run;
  }

  async #cancel(run: Run): Promise<void> {
    if (run.isOver || run.report.status !== 'running') return;
    run.report = { ...run.report, status: 'cancelling' };
    run.child.stdin?.write('cancel\n');
    if (!(await waitExit(run.child, CANCEL_MS))) await endTree(run.child, { protect: this.#protect });
  }

  /** Until the process has ended. Gives the end of its error output. */
  async #listen(run: Run): Promise<string> {
    const { child } = run;
    let errors = '';
    child.stderr?.setEncoding('utf8').on('data', (piece: string) => {
      errors = (errors + piece).slice(-KEPT_ERROR_OUTPUT);
    });
    const { promise: failed, reject } = Promise.withResolvers<never>();
    child.on('error', reject);
    const heard = async () => {
      if (!child.stdout) return;
      for await (const line of linesOf(child.stdout)) {
        const report = record(jsonIn(line)) as unknown as DynamicReport;
        const isCancelling = run.report.status === 'cancelling' && report.status === 'running';
        if (report.run_id) run.report = isCancelling ? { ...report, status: 'cancelling' } : report;
      }
    };
    await Promise.race([heard(), failed]);
    return errors;
  }
}

const endedByForce = (report: DynamicReport): DynamicReport => ({
  ...report,
  ...{ status: 'cancelled', guardrail_hit: 'RunCancelled' },
  agents: report.agents.map((agent) => (agent.status === 'running' ? { ...agent, status: 'interrupted' } : agent)),
});

const notFound = () => new Refusal(404, 'run_not_found', 'There is no such run');
