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

/** The models that advise; none when the combination is gone, works otherwise, or isn't allowed. */
export function advisersOf(home: string, name: string): readonly ModelSlot[] {
  const stored = readCombinations(home);
  const { strategy = 'moa', reference_models } = stored.combinations[name] ?? {};
  if (strategy !== 'moa' || !areAllowed(stored)) return [];
  return list(reference_models)
    .filter((slot) => record(slot).enabled !== false)
    .map(slotOf)
    .filter(({ model }) => model !== '');
}

/** Some write only "provider/model". */
function slotOf(slot: unknown): ModelSlot {
  if (typeof slot !== 'string') return { provider: text(record(slot).provider), model: text(record(slot).model) };
  const [provider = ''] = slot.split('/', 1);
  return { provider, model: slot.slice(provider.length + 1) };
}
