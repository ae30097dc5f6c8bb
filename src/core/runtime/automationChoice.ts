// How much AI employees may do unasked, as last chosen on this account: by the mode of a conversation or by the
// automation level. Each lies in its own file with its time, and the newer one counts.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../base/files/atomicWrite.ts';
import { number, record, text } from '../../base/loose.ts';

export interface AutomationChoice {
  readonly value: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface AutomationChoices {
  readonly mode?: AutomationChoice | undefined;
  readonly level?: AutomationChoice | undefined;
}

const files = { mode: 'interaction-mode.json', level: 'automation-level.json' } as const;

export const readAutomationChoiceFiles = (accountFolder: string): AutomationChoices => ({
  mode: read(accountFolder, 'mode'),
  level: read(accountFolder, 'level'),
});

export function saveAutomationChoice(accountFolder: string, kind: keyof AutomationChoices, value: string): void {
  writeJsonAtomic(join(accountFolder, files[kind]), { [kind]: value, updatedAt: Date.now() });
}

/** Of two choices at the same time the mode counts. */
export function latestAutomationChoice({ mode, level }: AutomationChoices): string | undefined {
  return (mode && level && level.at > mode.at ? level : (mode ?? level))?.value;
}

/** A file that can't be read holds no choice. */
function read(accountFolder: string, kind: keyof AutomationChoices): AutomationChoice | undefined {
  try {
    const stored = record(JSON.parse(readFileSync(join(accountFolder, files[kind]), 'utf8')));
    const value = text(stored[kind]);
    return value === '' ? undefined : { value, at: number(stored.updatedAt) };
  } catch {
    return undefined;
  }
}
