// Tells the recorder of run traces what an engine does.

import { t } from '../../../base/texts/translate.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { WorkflowEngine } from '../engine/engine.ts';

/** For each engine once. `onSeatEvent` of its configuration is `recorder.seatEvent`. */
export function attachRunTraceRecorder(engine: WorkflowEngine, recorder: RunTraceRecorder): void {
  engine.on('run:started', ({ run }) => recorder.runStarted(run));
  engine.on('node:entered', ({ run, node, inputSnapshot }) =>
    recorder.record(run, (recording) => {
      // Who asked what the step may cost enters it once more, and goes on with the same attempt.
      const isGoingOn = recording.trace.nodes[node.id]?.attempts.at(-1)?.status === 'running';
      // Any other last status, such as `done` or `rerun`, means a new round, which needs an
      // attempt of its own. Without this check, a step that asked about its cost would show up as
      // two attempts.
      if (!isGoingOn) recording.nodeEntered(node, inputSnapshot);
    }),
  );
  engine.on('node:completed', ({ run, node, result, durationMs }) =>
    recorder.record(run, (trace) => trace.nodeCompleted(node, result, durationMs)),
  );
  engine.on('node:failed', ({ run, node, error, durationMs }) =>
    recorder.record(run, (trace) => trace.nodeFailed(node, error, durationMs)),
  );
  // The feedback ends up as the note of the attempt, and the metrics count a `rerun` with a note
  // as a rejection.
  engine.on('node:rerun', ({ run, node, feedback }) =>
    recorder.record(run, (trace) => trace.nodeRerun(node, feedback)),
  );
  // The answer may come in another process.
  engine.on('node:waiting_human', ({ run }) => void recorder.flush(run.id));
  // Of the problems, the trace gets the messages alone.
  engine.on('node:data_check', ({ run, node, ok, problems }) =>
    recorder.record(run, (trace) =>
      trace.dataCheck(
        node,
        ok,
        problems.map(({ message }) => message),
      ),
    ),
  );
  // All of the event but run and step is passed on; the metrics read `phase`, `helpers` and
  // `helpersPeak` from it.
  engine.on('node:scale_out', ({ run, node, ...event }) =>
    recorder.record(run, (trace) => trace.scaleOut(node.id, event)),
  );
  engine.on('node:suspicious', ({ run, node, findings }) => recorder.flag(run.id, node.id, findings, 'workflow'));
  // The event may lack the model that failed; a dash then takes its place in the message.
  engine.on('node:model_fallback', ({ run, node, from = '—', to, error }) => {
    const message = t('主模型 {p0} 调用失败，已切到备用模型 {p1}：{p2}', { p0: from, p1: to, p2: error });
    recorder.flag(run.id, node.id, [{ level: 'warn', code: 'model_fallback', message }], 'model');
  });
  engine.on('node:governance', ({ run, node, flag: { code, text: message } }) =>
    recorder.flag(run.id, node.id, [{ level: 'warn', code, message }], 'governance'),
  );
  // The three endings differ in the status they hand over, and success has no error to pass on.
  engine.on('run:completed', ({ run, finalVariables: variables }) =>
    recorder.runFinished(run, 'success', { variables }),
  );
  engine.on('run:failed', ({ run, error, finalVariables: variables }) =>
    recorder.runFinished(run, 'failed', { error, variables }),
  );
  // Kept apart from `failed`, yet the metrics count it among the finished runs, so it lowers the
  // success rate.
  engine.on('run:cancelled', ({ run, error, finalVariables: variables }) =>
    recorder.runFinished(run, 'cancelled', { error, variables }),
  );
}
