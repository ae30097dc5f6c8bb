// What other machines made of the work that this one gave them: each result is saved whole, noted in the history and shown.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, present, record, text } from '../../base/loose.ts';

const PREVIEW_CHARS = 500;

export interface OutboundTaskRecord {
  readonly taskId: string;
  readonly targetNodeId: string;
  /** The kind of work. */
  readonly roleId: string;
  /** When the result came. Milliseconds since 1970. */
  readonly dispatchedAt: number;
  readonly status: 'failed' | 'success';
  readonly durationMs?: number;
  readonly error?: string;
  readonly outputPreview: string;
  /** Absent when it couldn't be saved. */
  readonly savedFile?: string;
}

/** Also of work that couldn't be sent. */
export interface DispatchOutcome {
  readonly dispatch: { readonly taskId?: string; readonly targetNodeId?: string; readonly roleId: string };
  readonly result: unknown;
}

export interface ClusterResultNeeds {
  /** False for what machines do among themselves. */
  readonly isRealClusterTask: (kind: string) => boolean;
  /** Gives the file's path; nothing when it can't be written. */
  readonly saveResult: (taskId: string, outcome: DispatchOutcome) => string | undefined;
  readonly history: { record(entry: OutboundTaskRecord): void };
  readonly tell: (entry: OutboundTaskRecord) => void;
  readonly log: Log;
  readonly now?: () => number;
}

/** Gives what hears each result. */
export function recordClusterResults(needs: ClusterResultNeeds): (outcome: DispatchOutcome) => void {
  const { history, isRealClusterTask, log, now = Date.now, saveResult, tell } = needs;
  return (outcome) => {
    const { dispatch } = outcome;
    const { durationMs, error, nodeId, output, status, taskId: ofResult } = record(outcome.result);
    if (!isRealClusterTask(dispatch.roleId)) return;
    try {
      const taskId = text(ofResult) || dispatch.taskId || `task-${now()}`;
      const entry: OutboundTaskRecord = {
        taskId,
        targetNodeId: text(nodeId) || (dispatch.targetNodeId ?? ''),
        roleId: dispatch.roleId,
        dispatchedAt: now(),
        status: status === 'failed' ? 'failed' : 'success',
        outputPreview: previewOf(output),
        ...present({
          durationMs: finiteNumber(durationMs),
          error: error ? messageOf(error) : undefined,
          savedFile: saveResult(taskId, outcome),
        }),
      };
      history.record(entry);
      tell(entry);
    } catch (failure) {
      log.warn('cluster', 'dispatch:result 处理失败', { error: messageOf(failure) });
    }
  };
}

function previewOf(output: unknown): string {
  const words = typeof output === 'string' ? output : (record(output).text ?? JSON.stringify(output) ?? '');
  return String(words).slice(0, PREVIEW_CHARS);
}
