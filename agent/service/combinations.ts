// The combinations of models as the desktop reads and writes them. Which chat uses one, the desktop decides.

import { type Loose, record } from '../../src/base/loose.ts';
import { areAllowed, forcedSwitch, readCombinations, writeCombinations } from '../home/combinations.ts';

export const listCombinations = (home: string): Loose => ({
  combinations: Object.entries(readCombinations(home).combinations).map(([name, spec]) => ({
    name,
    builtin: false,
    spec,
  })),
});

/** All of them at once: what isn't named goes. */
export function replaceCombinations(home: string, body: Loose): Loose {
  const named = Object.entries(record(body.combinations)).map(([name, spec]) => [name, record(spec)]);
  writeCombinations(home, { combinations: Object.fromEntries(named) });
  return listCombinations(home);
}

export function moaState(home: string): Loose {
  const stored = readCombinations(home);
  return {
    active_name: '',
    builtin_defaults: { reference_models: [], aggregator_model: '' },
    builtin_ready: false,
    config_enabled: stored.enabled,
    dispatch_enabled: areAllowed(stored),
    env_override: forcedSwitch() ?? null,
    keep_tool_loop: true,
  };
}

export function changeMoaSettings(home: string, { enabled }: Loose): Loose {
  if (typeof enabled === 'boolean') writeCombinations(home, { enabled });
  return moaState(home);
}
