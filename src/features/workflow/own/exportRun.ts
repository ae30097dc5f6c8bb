// Saves what helps to understand a run where the user wants it. Runs of tasks and of the account's own workflows alike.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { type SaveDependencies, saveBufferViaDialog } from '../../../base/dialogs/saveFile.ts';
import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { buildDiagnosticZip, type DiagnosedRun } from './diagnostics.ts';

/**
 * The log files and the surroundings are fixed when the handler is registered; the trace recorder
 * and the secrets are asked for anew at each export.
 */
export interface RunExportNeeds extends Pick<DiagnosedRun, 'logFiles' | 'meta'> {
  readonly runTraces: () => Pick<RunTraceRecorder, 'load'>;
  readonly findWorkflow: (workflowId: string) => WorkflowDefinition | undefined;
  /** All that are configured on this computer. */
  readonly secrets: () => readonly string[];
  readonly log: Log;
  /** By default the system's. */
  readonly saveDialog?: SaveDependencies['dialog'];
}

export function registerRunExport({ handle }: Registrar, needs: RunExportNeeds): void {
  const { findWorkflow, log, logFiles, meta, runTraces, saveDialog, secrets } = needs;
  handle('WORKFLOW_RUN_EXPORT_DIAG', async ({ runId }) => {
    // An empty id is not looked up at all and ends in the same RUN_TRACE_MISSING as a trace that
    // could not be loaded.
    const trace = text(runId) ? await runTraces().load(text(runId)) : undefined;
    if (!trace) throw new CodedError('RUN_TRACE_MISSING', t('找不到运行轨迹（可能已过保留期被清理）'));
    // May give nothing, for instance for a removed workflow; the export then goes on without it.
    const workflow = findWorkflow(trace.workflowId);
    // Calling secrets() here also covers those configured since the handler was registered.
    const bytes = await buildDiagnosticZip({ trace, workflow, logFiles, meta, secrets: secrets() });
    // The start in UTC, down to the minute. File names on Windows may hold no colon, so "T09:30"
    // becomes "-09-30".
    const minute = new Date(trace.startedAt).toISOString().slice(0, 16).replaceAll(/[:T]/g, '-');
    const filePath = await saveBufferViaDialog(`quorvane-run-${minute}.zip`, bytes, {
      title: t('导出运行诊断包'),
      defaultDir: join(homedir(), 'Downloads'),
      ...(saveDialog && { dialog: saveDialog }),
    });
    // Closing the dialog is an answer and not an error: nothing is thrown or logged.
    if (!filePath) return { ok: false, canceled: true };
    log.info('workflow', '导出运行诊断包', { runId: trace.runId, bytes: bytes.length });
    return { ok: true, filePath, bytes: bytes.length };
  });
}
