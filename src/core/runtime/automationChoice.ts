// How much AI employees may do unasked, as last chosen on this account: by the mode of a conversation or by the
// automation level. Each lies in its own file with its time, and the newer one counts.

import { readFileSync, statSync } from 'node:fs';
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

/** Counts from now on, also when the clock was set back since the last choice. */
export function saveAutomationChoice(accountFolder: string, kind: keyof AutomationChoices, value: string): void {
  const { mode, level } = readAutomationChoiceFiles(accountFolder);
  const updatedAt = Math.max(Date.now(), (mode?.at ?? 0) + 1, (level?.at ?? 0) + 1);
  writeJsonAtomic(join(accountFolder, files[kind]), { [kind]: value, updatedAt });
}

/** Of two choices at the same time the mode counts. */
export function latestAutomationChoice({ mode, level }: AutomationChoices): string | undefined {
  return (mode && level && level.at > mode.at ? level : (mode ?? level))?.value;
}

function read(accountFolder: string, kind: keyof AutomationChoices): AutomationChoice | undefined {
  const path = join(accountFolder, files[kind]);
  try {
    const stored = record(JSON.parse(readFileSync(path, 'utf8')));
    const value = text(stored[kind]);
    return value === '' ? undefined : { value, at: number(stored.updatedAt) };
  } catch {
    // Somebody chose something that nobody can read any more: it must not become full automation.
    const file = statSync(path, { throwIfNoEntry: false });
    return file && { value: 'strict', at: file.mtime.getTime() };
  }
}
