// Judges a run that has succeeded: whether it reached what was asked, kept to what it may, and delivered what it should.

import { renderI18nMsg } from '../../base/texts/messages.ts';
import type { RunTraceRecorder } from '../../core/telemetry/traces/recorder.ts';
import type { RunTrace } from '../../core/telemetry/traces/runTrace.ts';
import type { Utterance } from '../conversations/transcripts/utterance.ts';
import type { RunRequirements } from './goal/runRequirements.ts';
import { runDeliverableNames } from './governance/requestedOutput.ts';
import type { RunGovernance } from './governance/runGovernance.ts';
import type { TaskRun } from './taskRun.ts';
import { allHumanDecisionLines } from './verdict/decisions.ts';
import type { VerdictInput } from './verdict/gate.ts';
import { computeRunVerdict, runVerdictNoteLines } from './verdict/runVerdict.ts';

/**
 * The recorder is fetched through a function, at the time of judging.
 */
export interface JudgingNeeds {
  readonly runTraces: () => Pick<RunTraceRecorder, 'load'>;
  readonly askModel: (purpose: string, prompt: string) => Promise<string>;
  readonly utterancesOf: (run: TaskRun) => readonly Utterance[];
}

/**
 * Gathers the run's trace, deliverables and human decisions, has the verdict computed from them,
 * then stores, announces and notes it in that order.
 */
export async function judgeRun(
  needs: JudgingNeeds,
  run: TaskRun,
  { state: gov, legacy }: Pick<RunGovernance, 'state' | 'legacy'>,
  requirements: RunRequirements,
): Promise<void> {
  const { prepared, runDir, runId, workflow } = run;
  const { sharedDataDir, sourceRunDirs } = prepared.folders;
  // A trace that can't be loaded doesn't stop the verdict: it is then computed with no data
  // checks.
  const trace = await needs
    .runTraces()
    .load(runId)
    .catch(() => undefined);
  // Deliverables are looked for in the run's own folder, in the shared one if there is one, and in
  // those of the source runs.
  const folders = [runDir, ...(sharedDataDir ? [sharedDataDir] : []), ...sourceRunDirs];
  const runVerdict = await computeRunVerdict({
    ...{ workflow, gov, legacy },
    request: prepared.rootTriggerMessage,
    checklist: requirements.checklist(),
    nodeStates: run.progress.nodeStates,
    dataChecks: lastDataChecks(trace),
    deliverables: await runDeliverableNames(folders, prepared.requestedOutput),
    humanDecisions: allHumanDecisionLines(needs.utterancesOf(run), workflow),
    judgeGoal: (prompt) => needs.askModel('run-goal-judge', prompt),
  });
  // Patched before the event goes out, so that whoever reacts to the event finds the verdict on
  // the run.
  run.patch({ verdict: runVerdict });
  run.emit({ kind: 'run-verdict', runVerdict });
  const lines = runVerdictNoteLines(runVerdict);
  // The note carries the lines twice: as rendered text and as messages that can be rendered again.
  run.note(lines.map((line) => renderI18nMsg([line])).join('\n'), undefined, lines);
}

/**
 * Maps node ids to the check of their last attempt. If the first attempt of a step has a failed
 * check and the second a passed one, the passed one counts.
 */
const lastDataChecks = (trace: RunTrace | undefined): VerdictInput['dataChecks'] =>
  Object.fromEntries(
    Object.entries(trace?.nodes ?? {}).flatMap(([id, { attempts }]) => {
      // A step whose last attempt has no check is left out, even when an earlier attempt had one.
      const check = attempts.at(-1)?.dataCheck;
      return check ? [[id, check] as const] : [];
    }),
  );
