// What cards use of the application, and the lines that they leave in a run's transcript.

import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { TaskRunEvent } from '../../../bridge/requests/taskRuns.ts';
import type { NewUtterance } from '../../conversations/transcripts/utterance.ts';
import { confirmNodeId, type ParkedChoices } from '../../tasks/parkedChoice.ts';
import type { TaskRunControl } from '../../tasks/runs/runControl.ts';
import type { TaskRuns } from '../../tasks/runs/taskRuns.ts';
import type { TaskStore } from '../../tasks/store/taskStore.ts';
import type { LiveTaskRun, LiveTaskRuns } from '../liveRun.ts';

export interface RunCardsNeeds {
  readonly live: LiveTaskRuns;
  readonly parkedChoices: ParkedChoices;
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  readonly taskRuns: Pick<TaskRuns, 'appendRunRecord'>;
  readonly startTaskRun: TaskRunControl['startTaskRun'];
  /** For runs that nobody drives. */
  readonly emit: (event: TaskRunEvent) => void;
  /** They lead people to the card while they are elsewhere. */
  readonly notices: {
    notifyTaskQuestion(question: {
      readonly conversationId: string;
      readonly requestId: string;
      readonly question: string;
      readonly title: string;
      readonly runId: string;
      /** It has waited for long. */
      readonly remind?: boolean;
    }): void;
    questionClosed(requestId: string): void;
  };
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now?: () => number;
}

/** What a person decided at a card: later steps follow it. */
export function sayDecision(run: LiveTaskRun, cardId: string, said: string): void {
  const speaker = { speakerId: 'user', speakerName: t('我'), kind: 'interjection' } as const;
  if (said) run.say({ ...speaker, ...ofCard(run, cardId), content: said });
}

/** Something was settled for somebody who wasn't there. */
export function sayRelease(run: LiveTaskRun, cardId: string, note: string): void {
  run.flag(confirmNodeId(cardId), 'unattended_release', note);
  const speaker = { speakerId: 'system', speakerName: t('系统'), kind: 'system' } as const;
  run.say({ ...speaker, ...ofCard(run, cardId), content: note });
}

/** The run's own cards belong to no step. */
function ofCard({ runId, workflow }: LiveTaskRun, cardId: string): Pick<NewUtterance, 'runId' | 'nodeId'> {
  const nodeId = confirmNodeId(cardId);
  return { runId, ...(workflow.nodes.some(({ id }) => id === nodeId) && { nodeId }) };
}
