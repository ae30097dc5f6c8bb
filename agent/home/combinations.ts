// Combinations of models: several advise, one writes the reply. They lie in a file of the agent's home, with the switch
// that allows them at all.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { type Loose, list, record, text } from '../../src/base/loose.ts';

const FILE = 'combinations.json';
/** "0" forbids all of them, "1" allows them, whatever the file says. */
const SWITCH = 'QUORVANE_VIRTUAL_MODEL_DISPATCH';

export interface Combinations {
  readonly enabled: boolean;
  /** By name, as the desktop wrote them. */
  readonly combinations: Readonly<Record<string, Loose>>;
}

/** A model by its provider. "auto" stands for the provider of the chat's own model. */
export interface ModelSlot {
  readonly provider: string;
  readonly model: string;
}

export function readCombinations(home: string): Combinations {
  const { enabled, combinations } = storedIn(join(home, FILE));
  const named = Object.entries(record(combinations)).map(([name, spec]) => [name, record(spec)]);
  return { enabled: enabled === true, combinations: Object.fromEntries(named) };
}

export const writeCombinations = (home: string, changes: Partial<Combinations>): void =>
  writeJsonAtomic(join(home, FILE), { ...readCombinations(home), ...changes });

function storedIn(path: string): Loose {
  let content: string;
  try {
    content = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw error;
  }
  try {
    return record(JSON.parse(content));
  } catch {
    return {}; // a damaged file holds none, and the next change writes it anew
  }
}

/** Nothing while the environment leaves the choice to the file. */
export function forcedSwitch(environment: NodeJS.ProcessEnv = process.env): boolean | undefined {
  const value = environment[SWITCH]?.trim().toLowerCase();
  return value ? !['0', 'false', 'off', 'no'].includes(value) : undefined;
}

export const areAllowed = ({ enabled }: Combinations): boolean => forcedSwitch() ?? enabled;

/**
 * How several models come to one piece of advice: "moa" joins what all of them say, "cascade" lets each improve on the one
 * before, "best_of_n" picks the best, "critic" finds fault with a draft.
 */
export type Strategy = 'moa' | 'cascade' | 'best_of_n' | 'critic';

export interface Advisers {
  readonly strategy: Strategy;
  readonly models: readonly ModelSlot[];
  /** Joins or picks. Absent: with "moa" nobody does, else the chat's own model. */
  readonly judge?: ModelSlot | undefined;
}

/** Nothing when the combination is gone, works otherwise, or isn't allowed. */
export function advisersOf(home: string, name: string): Advisers | undefined {
  const stored = readCombinations(home);
  const spec = stored.combinations[name];
  if (!spec || !areAllowed(stored)) return undefined;
  const advisers = advisersIn(spec);
  return advisers && advisers.models.length > 0 ? advisers : undefined;
}

function advisersIn({ strategy = 'moa', reference_models, aggregator_model, params }: Loose): Advisers | undefined {
  const { candidates, critic_model, judge, steps } = record(params);
  switch (strategy) {
    case 'moa':
      return { strategy, models: slotsIn(reference_models), judge: named(aggregator_model) };
    case 'cascade':
      return { strategy, models: slotsIn(list(steps).map((step) => record(step).model ?? step)) };
    case 'best_of_n':
      return { strategy, models: slotsIn(candidates), judge: named(judge) };
    case 'critic':
      return { strategy, models: slotsIn([critic_model]) };
    default:
      return undefined;
  }
}

const slotsIn = (slots: unknown): readonly ModelSlot[] =>
  list(slots)
    .filter((slot) => record(slot).enabled !== false)
    .map(slotOf)
    .filter(({ model }) => model !== '');

/** "auto" as a model stands for the chat's own. */
const named = (slot: unknown) => slotsIn([slot]).find(({ model }) => model !== 'auto');

/** Some write only "provider/model". */
function slotOf(slot: unknown): ModelSlot {
  if (typeof slot !== 'string') return { provider: text(record(slot).provider), model: text(record(slot).model) };
  const [provider = ''] = slot.split('/', 1);
  return { provider, model: slot.slice(provider.length + 1) };
}
