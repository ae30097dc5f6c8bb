// What people say to helpers while they work. Those at work read it on their team's board, later ones find it in their task,
// and whoever merges the results follows it in any case.

import { LEAD_NOTE } from '../../../../agent/contract.ts';
import { rerunError, type WorkflowExecutors } from '../engine/executors.ts';
import { resultText } from './outcomes.ts';

type Boards = Pick<WorkflowExecutors, 'boardRead' | 'boardWrite' | 'boardDrop'>;

/** Reaches the helpers of one step while they share its work. */
export class TeamLine {
  /** Aborts when the run ends early, or when the step is to begin anew. */
  readonly signal: AbortSignal;
  #notes: readonly string[];
  readonly #keep: (notes: readonly string[]) => void;
  batchesRunning = 0;
  /** The board's name, where helpers have one. */
  board: string | undefined;
  #boards: Boards = {};
  readonly #stop = new AbortController();
  #isOpen = true;
  #lastNoteAt = 0;

  /** `notes` are from earlier attempts at the step; `keep` hears of each new one. */
  constructor(runSignal: AbortSignal, notes: readonly string[], keep: (notes: readonly string[]) => void) {
    this.signal = AbortSignal.any([runSignal, this.#stop.signal]);
    this.#notes = notes;
    this.#keep = keep;
  }

  get notes(): readonly string[] {
    return this.#notes;
  }

  openBoard(board: string, boards: Boards): void {
    this.board = board;
    this.#boards = boards;
  }

  /** What helpers noted there. */
  async readBoard(): Promise<string[]> {
    if (this.board === undefined) return [];
    const entries = Object.entries((await this.#boards.boardRead?.(this.board)) ?? {});
    return entries.filter(([key]) => !key.startsWith(LEAD_NOTE)).map(([key, value]) => `${key}: ${resultText(value)}`);
  }

  async dropBoard(): Promise<void> {
    try {
      if (this.board !== undefined) await this.#boards.boardDrop?.(this.board);
    } catch {
      // Nobody reads it any more.
    }
  }

  /** Whether it reaches somebody who still works on the step. */
  async note(text: string): Promise<boolean> {
    if (!this.isOpen) return false;
    this.#notes = [...this.#notes, text];
    this.#keep(this.#notes);
    const isHeardAnyway = this.batchesRunning === 0;
    return (await this.#writeOnBoard(text)) || isHeardAnyway;
  }

  async #writeOnBoard(text: string): Promise<boolean> {
    const { boardWrite } = this.#boards;
    if (this.board === undefined || !boardWrite) return false;
    this.#lastNoteAt = Math.max(Date.now(), this.#lastNoteAt + 1);
    try {
      await boardWrite(this.board, `${LEAD_NOTE}${this.#lastNoteAt}`, text);
      return true;
    } catch {
      // Who begins later still hears it.
      return false;
    }
  }

  get isOpen(): boolean {
    return this.#isOpen && !this.signal.aborted;
  }

  /** From now on nobody reads notes any more. */
  close(): void {
    this.#isOpen = false;
  }

  /** The step begins anew, and follows `feedback` then. False when it has ended already. */
  interrupt(feedback: string): boolean {
    if (this.signal.aborted) return false;
    this.#stop.abort(rerunError('redo', feedback, 'interject-rerun'));
    return true;
  }
}

type TeamLines = ReadonlyMap<string, TeamLine>;

/** Gives the number of steps that heard it. */
export function steerScaleOut(teams: TeamLines, words: string, nodeId?: string): number {
  const text = words.trim();
  const heard = [...teams].filter(([id, team]) => text !== '' && team.isOpen && (nodeId ?? id) === id);
  for (const [, team] of heard) void team.note(text);
  return heard.length;
}

export interface ScaleOutInterjection {
  /** Steps whose helpers heard it. */
  readonly steered: number;
  /** Steps that begin anew. */
  readonly rerun: number;
  /** Those that were steered. */
  readonly nodeIds?: readonly string[];
}

export async function interjectScaleOut(teams: TeamLines, words: string, redo: boolean): Promise<ScaleOutInterjection> {
  const text = words.trim();
  if (text === '') return { steered: 0, rerun: 0 };
  if (redo) return { steered: 0, rerun: [...teams.values()].filter((team) => team.interrupt(text)).length };
  const heard = await Promise.all([...teams].map(async ([id, team]) => ((await team.note(text)) ? [id] : [])));
  const nodeIds = heard.flat();
  return { steered: nodeIds.length, rerun: 0, ...(nodeIds.length > 0 && { nodeIds }) };
}
