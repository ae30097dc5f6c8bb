// What people say while a workflow is being written for them: the model starts again with a goal that holds their words, up
// to three times. Later words are handed back with the result. Whoever stops it gets nothing, and no more words are taken.

import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

export const MAX_GENERATION_RESTARTS = 3;
const RESTART_FLAG = '__generationRestart';

export type RegisterAbort = (abort: (() => void) | null) => void;
/** "append": the words come too late to start again. */
export type Interjected = { readonly ok: false } | { readonly ok: true; readonly mode: 'restart' | 'append' };

/** One round of a generation. */
export interface GenerationSlot {
  readonly generationId: string;
  readonly conversationId: string | undefined;
  /** What was said in this round. */
  supplements: string[];
  abort: (() => void) | null;
  /** Whatever the round still begins is aborted at once. */
  abortRequested: boolean;
  restarts: number;
  restartPending: boolean;
  cancelled: boolean;
  /** It is over, but can still be found. */
  closed: boolean;
}

export interface GenerationRun<Result> {
  readonly generationId: string;
  readonly conversationId?: string | undefined;
  readonly goal: string;
  /** Said before it began. */
  readonly supplements?: readonly string[];
  /** One round. `goal` holds what was said so far, which `supplements` lists once more. */
  readonly run: (goal: string, registerAbort: RegisterAbort, supplements: readonly string[]) => Promise<Result>;
  readonly onRestart?: (restarts: number, goal: string) => void;
  /** Rethrows what should end all. Otherwise the run ends without a result. */
  readonly onFailure: (error: unknown) => void;
  /** Keeps the generation findable when it is over. */
  readonly hold?: boolean;
}

export interface GenerationOutcome<Result> {
  readonly result: Result | undefined;
  /** Of the last round. */
  readonly goal: string;
  readonly restarts: number;
  readonly cancelled: boolean;
  /** All that was said, also what came too late for the goal. */
  readonly supplements: readonly string[];
}

const byId = new Map<string, GenerationSlot>();
const byConversation = new Map<string, GenerationSlot>();
const slotOf = (key: string): GenerationSlot | undefined => byId.get(key) ?? byConversation.get(key);

export const makeGenerationRestartError = (): Error =>
  Object.assign(new Error(t('正在按补充的要求重新生成')), { [RESTART_FLAG]: true });

export const isGenerationRestart = (error: unknown): boolean =>
  error instanceof Error && record(error)[RESTART_FLAG] === true;

/** The words that came later win where they contradict the goal. */
export function mergeGenerationIntent(goal: string, supplements: readonly string[]): string {
  const said = supplements.map((words) => words.trim()).filter((words) => words !== '');
  if (said.length === 0) return goal;
  const heading = t('补充要求（与前文不一致时以此为准）：');
  const lines = said.map((words) => `- ${words}`);
  return [goal, ...(goal.includes(`\n${heading}\n`) ? lines : ['', heading, ...lines])].join('\n');
}

export function beginGeneration(generationId: string, conversationId?: string): GenerationSlot {
  const before = byId.get(generationId);
  const slot: GenerationSlot = {
    generationId,
    conversationId,
    supplements: [],
    abort: null,
    abortRequested: false,
    restarts: before?.restarts ?? 0,
    restartPending: false,
    // Somebody may have stopped it between two rounds.
    cancelled: before?.cancelled ?? false,
    closed: false,
  };
  byId.set(generationId, slot);
  if (conversationId) byConversation.set(conversationId, slot);
  return slot;
}

/** `key` is the id of a generation or of its conversation. */
export function interjectGeneration(key: string, message: string): Interjected {
  const slot = slotOf(key);
  if (!slot || slot.closed || slot.cancelled) return { ok: false };
  slot.supplements.push(message);
  if (slot.restarts >= MAX_GENERATION_RESTARTS) return { ok: true, mode: 'append' };
  if (!slot.restartPending) {
    slot.restartPending = true;
    abortTurn(slot);
  }
  return { ok: true, mode: 'restart' };
}

/** False when there is none. */
export function cancelGeneration(key: string): boolean {
  const slot = slotOf(key);
  if (!slot) return false;
  slot.cancelled = true;
  slot.supplements = [];
  abortTurn(slot);
  return true;
}

/** For when their people are gone. */
export function cancelAllGenerations(): void {
  for (const id of byId.keys()) cancelGeneration(id);
}

function abortTurn(slot: GenerationSlot): void {
  const { abort } = slot;
  slot.abort = null;
  slot.abortRequested = true;
  if (abort) attempt(abort);
}

/** The round ends by itself when its turn can't be aborted. */
function attempt(abort: () => void): void {
  try {
    abort();
  } catch {
    // What was said counts all the same.
  }
}

/** Says how the running turn is aborted, or with null that there is none. */
export function bindGenerationAbort(generationId: string, abort: (() => void) | null): void {
  const slot = byId.get(generationId);
  if (!slot) return;
  if (abort && slot.abortRequested) attempt(abort);
  else slot.abort = abort;
}

/** What was said in the round that just ended. */
export function endGeneration(generationId: string): readonly string[] {
  const slot = byId.get(generationId);
  const said = slot?.supplements ?? [];
  if (slot) slot.supplements = [];
  return said;
}

/** Counts one, unless there were enough. */
export function noteRestart(generationId: string): boolean {
  const slot = byId.get(generationId);
  if (!slot || slot.restarts >= MAX_GENERATION_RESTARTS) return false;
  slot.restarts += 1;
  return true;
}

export const isGenerationCancelled = (generationId: string): boolean => byId.get(generationId)?.cancelled === true;

/** No more words are taken. */
export function closeGeneration(generationId: string): void {
  const slot = byId.get(generationId);
  if (!slot) return;
  slot.closed = true;
  slot.abort = null;
}

export function disposeGeneration(generationId: string): void {
  const slot = byId.get(generationId);
  byId.delete(generationId);
  const conversationId = slot?.conversationId ?? '';
  // The conversation may have a newer one.
  if (byConversation.get(conversationId) === slot) byConversation.delete(conversationId);
}

export async function runGenerationWithInterject<Result>(
  options: GenerationRun<Result>,
): Promise<GenerationOutcome<Result>> {
  const { generationId, conversationId, run, onRestart, onFailure, hold } = options;
  const supplements = [...(options.supplements ?? [])];
  let goal = mergeGenerationIntent(options.goal, supplements);
  let restarts = 0;
  const registerAbort: RegisterAbort = (abort) => bindGenerationAbort(generationId, abort);
  const ended = (result: Result | undefined, cancelled = false) => ({ result, goal, restarts, cancelled, supplements });
  try {
    while (true) {
      beginGeneration(generationId, conversationId);
      let result: Result | undefined;
      try {
        result = await run(goal, registerAbort, [...supplements]);
      } catch (error) {
        // Whoever stopped it needs no reason.
        if (!isGenerationRestart(error) && !isGenerationCancelled(generationId)) onFailure(error);
      }
      if (isGenerationCancelled(generationId)) return ended(undefined, true);
      const said = endGeneration(generationId);
      supplements.push(...said);
      if (said.length === 0 || !noteRestart(generationId)) return ended(result);
      restarts += 1;
      goal = mergeGenerationIntent(goal, said);
      onRestart?.(restarts, goal);
    }
  } finally {
    if (hold) closeGeneration(generationId);
    else disposeGeneration(generationId);
  }
}
