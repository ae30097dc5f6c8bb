// What conversations and controls ask of the runs of tasks, whose feature stands above this one and is handed in.

import type { Utterance } from './transcripts/utterance.ts';

export interface TasksAtWork {
  cancel(runId: string): Promise<{ readonly ok: boolean }>;
  /** Gives the id of the run that was stopped. */
  cancelRunOfTask(taskId: string): Promise<string | undefined>;
  /** Something in the run waits for a person. */
  getPendingHumanConfirmKey(runId: string): string | undefined;
  /** The words as the answer to the run's card; `undecided`: it wants a clearer one, `ambiguous`: there are several. */
  respondHumanConfirmWithReply(
    runId: string,
    message: string,
  ): { readonly ok: boolean; readonly ambiguous?: true; readonly undecided?: true };
  interject(request: {
    readonly runId: string;
    readonly message: string;
    /** Those at work begin anew. */
    readonly rerun?: boolean;
  }): Promise<{ readonly ok: boolean; readonly mode?: string; readonly code?: string; readonly message?: string }>;
  /** What somebody says in the task's chat. False when no run has a use for it. */
  hearInChat(taskId: string, words: string): Promise<boolean>;
  /** With the company's real data, where models of others only got replacements. */
  withRealData(lines: readonly Utterance[]): Promise<readonly Utterance[]>;
}
