// What the soak finds when all is over: whether the record of each run, its transcript, its files and what people were told
// agree.

import { globSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import { silentLog } from '../src/base/log/log.ts';
import { record } from '../src/base/loose.ts';
import type { AccountScope } from '../src/core/accounts/accountScope.ts';
import type { TranscriptStore } from '../src/features/conversations/transcripts/transcriptStore.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import { changedFilesOfUtterance } from '../src/features/conversations/turns/reply/changedFiles.ts';
import { workflowWorkspacePath } from '../src/features/tasks/runFiles/runFolder.ts';
import { isFinished, openCards, type TaskRunRecord } from '../src/features/tasks/runs/runRecord.ts';
import { TaskStore } from '../src/features/tasks/store/taskStore.ts';

/** What people were told of a run. */
export interface ToldOfRun {
  /**
   * Ties a run that was begun to its task, so that a run missing from the task's record can be
   * noticed.
   */
  readonly taskId: string;
  /** Of theirs, those that were taken. */
  readonly words: string[];
  /**
   * Becomes true only when the application has accepted a cancel, not when one was merely asked
   * for.
   */
  isStopped: boolean;
}

export interface SoakedRuns {
  /** Sentences about what isn't as it should be. */
  readonly lies: readonly string[];
  readonly succeeded: number;
  readonly runs: number;
}

interface Places {
  readonly scope: Pick<AccountScope, 'accountPath' | 'setActiveAccountKey'>;
  /**
   * Has to be built on the same `scope`, because switching the account there decides whose
   * transcripts are read.
   */
  readonly transcripts: TranscriptStore;
  /** Folders in which employees leave their files. */
  readonly places: readonly string[];
}

/** `tasks`: their ids, by account. `told`: by run. */
export function judgeRuns(
  tasks: ReadonlyMap<string, readonly string[]>,
  told: ReadonlyMap<string, ToldOfRun>,
  { places, scope, transcripts }: Places,
): SoakedRuns {
  // Paths relative to each place, gathered once for all tasks, so later comparisons look only at
  // how a path ends.
  const written = places.flatMap((cwd) => globSync('**/workflow-runs/*/**', { cwd }));
  const found = [...tasks].flatMap(([account, taskIds]) => {
    // Must come before the store and the transcripts are read, as both go by the active account.
    scope.setActiveAccountKey(account);
    const store = new TaskStore({ scope, log: silentLog });
    return taskIds.map((taskId) => {
      // A task that isn't found gives no newest runs, so its begun runs are reported as gone
      // unless the archive has them.
      const { groupSessionId = '', runs: newest = [] } = store.findTaskLocation(taskId)?.task ?? {};
      // Archived runs go first: `lineOf` walks back from the end, and `liesOf` takes the last one
      // for the newest.
      const runs = [...store.archive.readArchivedRuns(taskId), ...newest];
      const lines = transcripts.getTranscript(groupSessionId);
      const begun = [...told].flatMap(([runId, run]) => (run.taskId === taskId ? runId : []));
      const lost = begun.filter((id) => !runs.some(({ runId }) => runId === id)).map((id) => `${id} is gone`);
      // Runs that `start` didn't note have nothing in `told`; for them `liesOf` assumes no words
      // and no stop.
      const lies = runs.flatMap((run) => liesOf(run, runs, lines, written, told.get(run.runId)));
      return { runs, lies: [...lost, ...lies].map((lie) => `${account} ${taskId}: ${lie}`) };
    });
  });
  const runs = found.flatMap((task) => task.runs);
  const succeeded = runs.filter(({ status }) => status === 'success').length;
  return { lies: found.flatMap(({ lies }) => lies), runs: runs.length, succeeded };
}

function liesOf(
  run: TaskRunRecord,
  runs: readonly TaskRunRecord[],
  lines: readonly Utterance[],
  written: readonly string[],
  { isStopped = false, words = [] }: Partial<ToldOfRun> = {},
): string[] {
  const { interrupted, nodeStates, runId, status } = run;
  const states = Object.entries(nodeStates);
  const line = lineOf(run, runs);
  // Results of earlier runs in the line count too, since a rerun needn't repeat the steps it takes
  // over.
  const results = lines.filter(({ kind, runId: of = '' }) => kind === 'node' && line.has(of));
  // Steps that are done but left no text. The three excluded ids are those of the workflow in
  // `soakTasks.ts` that aren't `llm_call` steps, so the two must change together.
  const mute = states.filter(([id, state]) => {
    const isSpeaking = state === 'done' && !['start', 'check', 'end'].includes(id);
    return isSpeaking && !results.some(({ content, nodeId }) => nodeId === id && content !== '');
  });
  const folder = basename(workflowWorkspacePath('', runId));
  // Only this run's own results, because relative paths are looked up in its own folder below.
  const files = results.flatMap((result) => (result.runId === runId ? changedFilesOfUtterance(result) : []));
  // A relative `letter.txt` must end with this run's folder and that name; of an absolute path
  // only the file name is compared, in whichever run folder it lies.
  const lostFiles = files.filter(
    (path) => !written.some((file) => file.endsWith(isAbsolute(path) ? basename(path) : `${folder}/${path}`)),
  );
  // Without a finishing time, any auto-resume notice in the task's conversation will do.
  const isExplained = lines.some(({ meta, timestamp }) => {
    return timestamp >= (run.finishedAt ?? 0) && record(meta?.timeline).kind === 'auto-resume';
  });
  // Counts utterances, not occurrences. The closing bracket in `(word 1)` keeps it from matching
  // `(word 12)`.
  const timesSaid = (word: string) => lines.filter(({ content }) => content.includes(word)).length;
  // Each check yields a sentence or `false`; the last line drops the `false` ones.
  const lies = [
    !isFinished(run) && 'isn’t over',
    openCards(run).length > 0 && 'is over and still asks',
    states.some(([, state]) => state === 'running') && 'is over, and a step of it still runs',
    status === 'success' && states.some(([, state]) => state !== 'done') && 'succeeded with steps undone',
    status === 'cancelled' && nodeStates.end === 'done' && 'did all and counts as stopped',
    isStopped && (interrupted || runs.some(({ rerunOf }) => rerunOf === runId)) && 'was stopped and went on',
    interrupted &&
      !run.autoResumePending &&
      run === runs.at(-1) &&
      !isExplained &&
      'was broken off, and nobody was told why it stays so',
    ...mute.map(([id]) => `has lost what ${id} said`),
    ...(status === 'success' ? lostFiles.map((path) => `has lost its file ${path}`) : []),
    ...words.filter((word) => timesSaid(word) !== 1).map((word) => `has “${word}” ${timesSaid(word)} times`),
  ];
  return lies.flatMap((lie) => (lie ? `${runId} (${status}) ${lie}` : []));
}

/** The run with all those whose results it goes on with. */
function lineOf(run: TaskRunRecord, runs: readonly TaskRunRecord[]): ReadonlySet<string> {
  const line = new Set([run.runId]);
  // Newest first, so one pass follows a whole chain: if C reruns B and B reruns A, C adds B before
  // B is visited, and B then adds A. Oldest first, A would be missed.
  for (const { rerunOf, runId } of runs.toReversed()) if (line.has(runId) && rerunOf) line.add(rerunOf);
  return line;
}
