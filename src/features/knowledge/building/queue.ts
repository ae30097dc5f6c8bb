// Builds documents one after the other, for all graphs. A failure is told and written down, and the next one begins.

import { CallThread } from '../../../base/callThread.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { BuildStage } from '../../../bridge/requests/knowledge.ts';
import type { KnowledgeFolder } from '../folder.ts';
import { docStateIn, markFailed } from '../graphs/builds.ts';
import { type BuildNeeds, buildDocument } from './buildDocument.ts';
import type { DocumentText } from './documentText.ts';

interface Job {
  readonly folder: KnowledgeFolder;
  readonly graphId: string;
  readonly docId: string;
  /**
   * One for each job, so that cancelling one document leaves the others alone.
   */
  readonly controller: AbortController;
  state: 'queued' | 'building';
}

export type BuildEvent =
  | {
      readonly type: 'build-progress';
      readonly graphId: string;
      readonly docId: string;
      readonly stage: BuildStage;
      readonly percent: number;
      readonly message?: string;
    }
  /** The job has left the queue. */
  | { readonly type: 'changed'; readonly graphId: string; readonly docId: string };

export interface BuilderNeeds extends BuildNeeds {
  readonly onEvent: (event: BuildEvent) => void;
  /** Reads one document; tests exchange it. */
  readonly buildOne?: typeof buildDocument;
}

export class KnowledgeBuilder {
  readonly #needs: BuilderNeeds;
  /** In the order in which they are built. */
  readonly #jobs = new Map<string, Job>();
  /**
   * The run that is under way, or undefined while there is none. It makes sure that only one run
   * takes jobs from the map.
   */
  #running: Promise<void> | undefined;

  constructor(needs: BuilderNeeds) {
    this.#needs = needs;
  }

  stateOf = (graphId: string, docId: string): Job['state'] | undefined => this.#find(graphId, docId)?.state;
  busy = (): boolean => this.#jobs.size > 0;

  /** Gives the ids that are queued now. What the graph knows as it is is built again only by `force`. */
  enqueue(folder: KnowledgeFolder, graphId: string, docIds: readonly string[], force = false): readonly string[] {
    const queued: string[] = [];
    for (const docId of docIds) {
      const doc = folder.doc(docId);
      // Unknown documents and those already in the queue are passed over. An id given twice is
      // queued once, since its first turn puts it into the map.
      if (!doc || this.#find(graphId, docId)) continue;
      if (!force && docStateIn(folder, graphId, doc) === 'built') continue;
      const job: Job = { folder, graphId, docId, controller: new AbortController(), state: 'queued' };
      this.#jobs.set(keyOf(job), job);
      queued.push(docId);
      this.#progress({ graphId, docId }, 'queued', 0);
    }
    // A run under way finds the new jobs by itself, as it looks at the map again after each build.
    // A second run beside it would take the same first job.
    this.#running ??= this.#run().finally(() => {
      this.#running = undefined;
    });
    return queued;
  }

  cancel(graphId: string, docId: string): void {
    const job = this.#find(graphId, docId);
    if (!job) return;
    job.controller.abort();
    // The one that is being built leaves when it has noticed.
    if (job.state === 'queued') this.#leave(job, () => this.#progress(job, 'canceled', 0));
  }

  /** Gives the moment when nothing is worked on any more. */
  cancelAll(): Promise<void> {
    // Goes through a copy, because `cancel` takes queued jobs out of the map during the loop.
    for (const { graphId, docId } of [...this.#jobs.values()]) this.cancel(graphId, docId);
    return this.idle();
  }

  async idle(): Promise<void> {
    // Returns at once when nothing runs. Jobs that are added during a run are waited for too.
    await this.#running;
  }

  async #run(): Promise<void> {
    // Whoever enqueues gets the answer first.
    await Promise.resolve();
    // One thread serves all jobs of a run, which works because they are built one after the other.
    const thread = new CallThread<DocumentText>(new URL('./textWorker.ts', import.meta.url));
    try {
      // Takes the oldest job each time, as a map keeps the order of insertion. The job stays in
      // the map while it is built, so `#build` must remove it however it ends: otherwise the loop
      // would build it again and again.
      for (let [job] = this.#jobs.values(); job; [job] = this.#jobs.values()) {
        job.state = 'building';
        await this.#build(job, thread);
      }
    } finally {
      thread.stop();
    }
  }

  async #build(job: Job, thread: CallThread<DocumentText>): Promise<void> {
    const { folder, graphId, docId, controller } = job;
    const { buildOne = buildDocument } = this.#needs;
    // Only prepared here and called by `#leave` after the job is removed. Whoever hears of the end
    // can then ask `stateOf` or enqueue the document again.
    let end = () => this.#progress(job, 'built', 100);
    try {
      const onProgress = (stage: BuildStage, percent: number) => this.#progress(job, stage, percent);
      await buildOne(this.#needs, { folder, graphId, docId, signal: controller.signal, thread, onProgress });
    } catch (error) {
      // Once the signal is aborted, any error counts as cancelling, and no failure is logged or
      // written down. A build that still succeeds after an abort ends as `built`.
      const message = controller.signal.aborted ? undefined : this.#recordFailure(job, error);
      end = () => (message ? this.#progress(job, 'failed', 100, message) : this.#progress(job, 'canceled', 0));
    }
    this.#leave(job, end);
  }

  #recordFailure({ folder, graphId, docId }: Job, error: unknown): string {
    // The log gets this shortened detail, while the window and the graph get the message made from
    // it for people.
    const detail = headOf(messageOf(error), 300);
    this.#needs.log.warn('knowledge-base', '知识图谱构建失败', { docId, detail });
    const message = userFacingError(detail, t('形成知识图谱失败'));
    try {
      // The document may have been removed during the build. Then there is nothing to mark.
      if (folder.doc(docId)) markFailed(folder, graphId, docId, message);
    } catch {
      // The window hears of it all the same.
    }
    return message;
  }

  #leave(job: Job, tellEnd: () => void): void {
    this.#jobs.delete(keyOf(job));
    tellEnd();
    this.#tell({ type: 'changed', graphId: job.graphId, docId: job.docId });
  }

  /**
   * `message` is left out of the event altogether when there is none or it is empty.
   */
  #progress({ graphId, docId }: Pick<Job, 'graphId' | 'docId'>, stage: BuildStage, percent: number, message?: string) {
    this.#tell({ type: 'build-progress', graphId, docId, stage, percent, ...(message && { message }) });
  }

  #tell(event: BuildEvent): void {
    // A listener that throws must not stop the run: the error would otherwise leave the loop, and
    // the jobs behind it would stay unbuilt.
    try {
      this.#needs.onEvent(event);
    } catch (error) {
      this.#needs.log.warn('knowledge-base', '知识库的变化没能通知到窗口', { detail: messageOf(error) });
    }
  }

  #find = (graphId: string, docId: string): Job | undefined => this.#jobs.get(keyOf({ graphId, docId }));
}

/**
 * The graph is part of the key, so one document can wait for two graphs at once, as `g1/d1` and
 * `g2/d1`.
 */
const keyOf = ({ graphId, docId }: Pick<Job, 'graphId' | 'docId'>): string => `${graphId}/${docId}`;
