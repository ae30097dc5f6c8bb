// How much tool output each step of a turn hands to the model, as the settings have it.

import { type Loose, number, record } from '../../src/base/loose.ts';
import { shorten } from '../memory/shorten.ts';

const DEFAULTS = { result: 40_000, step: 120_000, preview: 2000 };
const ASK_AGAIN =
  ": too many results came at once. Read it again, alone, to see more; don't repeat what changes anything";

/** Shortens the results of one step: each to its own limit, and all further ones to a preview once its budget is spent. */
export function outputLimits(config: Loose): (output: string) => string {
  const settings = record(config.tools);
  const result = number(settings.max_output_chars) || number(settings.result_size_chars) || DEFAULTS.result;
  const step = number(settings.turn_budget_chars) || DEFAULTS.step;
  const preview = number(settings.preview_size_chars) || DEFAULTS.preview;
  let spent = 0;
  return (output) => {
    const shortened = spent < step ? shorten(output, result) : shorten(output, preview, ASK_AGAIN);
    spent += shortened.length;
    return shortened;
  };
}
