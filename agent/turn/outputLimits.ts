// How much tool output a turn hands to the model, as the settings have it.

import { type Loose, number, record } from '../../src/base/loose.ts';

const DEFAULTS = { result: 40_000, turn: 120_000, preview: 2000 };
const HEAD_SHARE = 0.6;

/** Shortens results: each to its own limit, and all further ones to a preview once the turn's budget is spent. */
export function outputLimits(config: Loose): (output: string) => string {
  const settings = record(config.tools);
  const result = number(settings.max_output_chars) || number(settings.result_size_chars) || DEFAULTS.result;
  const turn = number(settings.turn_budget_chars) || DEFAULTS.turn;
  const preview = number(settings.preview_size_chars) || DEFAULTS.preview;
  let spent = 0;
  return (output) => {
    const shortened = clip(output, spent < turn ? result : preview);
    spent += shortened.length;
    return shortened;
  };
}

function clip(output: string, limit: number): string {
  if (output.length <= limit) return output;
  const head = Math.floor(limit * HEAD_SHARE);
  const left = output.length - limit;
  return `${output.slice(0, head)}\n[… ${left} characters left out …]\n${output.slice(head + left)}`;
}
