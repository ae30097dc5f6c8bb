// Tells the user's messaging chat how runs of tasks go. Windows have heard of each event before.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { TaskRunEvent } from '../../bridge/requests/taskRuns.ts';

type Source = 'task';

/** Joins runs with the chat that they were started from. */
export interface ImRunLink {
  onRunStarted(source: Source, runId: string, name: string | undefined): void;
  onRunOutput(source: Source, runId: string, text: string): void;
  onConfirmRequested(question: {
    readonly source: Source;
    readonly runId: string;
    readonly nodeId: string;
    readonly name: string | undefined;
    readonly question: string;
    readonly detail?: string;
    readonly options?: readonly string[];
  }): Promise<unknown>;
  onConfirmSettled(source: Source, runId: string, nodeId: string): void;
  onRunFinished(end: {
    readonly source: Source;
    readonly runId: string;
    readonly status: 'completed' | 'failed' | 'cancelled';
    readonly error?: string;
    /** By the end of the application: it goes on later. */
    readonly interrupted?: boolean;
  }): void;
}

export interface RunReportNeeds {
  readonly link: ImRunLink;
  /** What people call the task of this group. */
  readonly taskNameOf: (groupSessionId: string) => string | undefined;
  readonly log: Log;
}

/** Gives what hears each event. A chat that can't be told changes nothing for the run. */
export function reportRunsToChats(needs: RunReportNeeds): (event: TaskRunEvent) => void {
  const failed = (error: unknown) => needs.log.warn('im-link', 'run event bridge failed', { error: messageOf(error) });
  return (event) => {
    try {
      report(needs, event)?.catch(failed);
    } catch (error) {
      failed(error);
    }
  };
}

function report({ link, taskNameOf }: RunReportNeeds, event: TaskRunEvent): Promise<unknown> | undefined {
  const { runId } = event;
  const name = () => taskNameOf(event.groupSessionId);
  const source = 'task';
  switch (event.kind) {
    case 'run-started':
      link.onRunStarted(source, runId, name());
      return undefined;
    case 'utterance': {
      const { content, kind, speakerId } = event.utterance;
      if (kind === 'node' && speakerId !== 'user') link.onRunOutput(source, runId, content);
      return undefined;
    }
    case 'human-confirm-requested': {
      const { detail, options, question } = event.humanConfirm;
      const asked = { question, ...(detail && { detail }), ...(options && { options }) };
      return link.onConfirmRequested({ source, runId, nodeId: event.nodeId, name: name(), ...asked });
    }
    case 'human-confirm-resolved':
    case 'node-completed':
    case 'node-failed':
    case 'node-rerun':
      link.onConfirmSettled(source, runId, event.nodeId);
      return undefined;
    case 'run-completed':
      link.onRunFinished({ source, runId, status: 'completed' });
      return undefined;
    case 'run-failed':
      link.onRunFinished({ source, runId, status: 'failed', error: event.error });
      return undefined;
    case 'run-cancelled':
      link.onRunFinished({ source, runId, status: 'cancelled', interrupted: event.interrupted === true });
      return undefined;
    default:
      return undefined;
  }
}
