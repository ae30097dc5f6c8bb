// While helpers work, their lead reads what they note on the board, and tells all of them when they drift apart.

import { headOf } from '../../../base/texts/clip.ts';
import { askPlannerIfPossible } from './planner.ts';
import { leadWatchQuestion, listed } from './questions.ts';
import { parseLeadInstruction } from './replies.ts';
import type { Team } from './team.ts';

const MOST_LOOKS = 3;
const MOST_NOTES = 8000;

export class LeadWatch {
  /** Instructions that were given. */
  hints = 0;
  #looks = 0;
  #isLooking = false;
  #seen = '';

  /** Never throws. */
  async look(team: Team, task: string): Promise<void> {
    if (this.#isLooking || this.#looks >= MOST_LOOKS || team.line.board === undefined) return;
    if (team.step.live.home.configuration.scaleOutLeadWatch === false) return;
    this.#isLooking = true;
    try {
      const notes = await team.line.readBoard();
      const written = listed(notes);
      if (notes.length < 2 || written === this.#seen) return;
      this.#seen = written;
      this.#looks += 1;
      const reply = await askPlannerIfPossible(team, leadWatchQuestion(task, headOf(written, MOST_NOTES)));
      const instruction = parseLeadInstruction(reply);
      const { signal, notes: said } = team.line;
      if (instruction === '' || said.includes(instruction) || signal.aborted) return;
      this.hints += 1;
      await team.line.note(instruction);
    } catch {
      // The helpers do their work without it.
    } finally {
      this.#isLooking = false;
    }
  }
}
