// Which conversations run through a combination of models, and which combination serves where none is named.

import { list, record, text } from '../../../base/loose.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';

/**
 * A stored "off" isn't the same as no entry: getMoaChoice gives the first as an object and the
 * second as undefined.
 */
export interface MoaChoice {
  readonly on: boolean;
  /** Absent: the default one. */
  readonly preset?: string;
}

interface MoaSessionPrefs {
  /** By session or conversation. */
  readonly choices: Readonly<Record<string, MoaChoice>>;
  readonly defaultPreset?: string;
}

export class CombinationChoices {
  readonly #file: AccountFile<MoaSessionPrefs>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'model-combinations.json', parsePrefs);
  }

  getMoaChoice(key: string): MoaChoice | undefined {
    return this.#file.read().choices[key];
  }

  /** Without a choice, the key is forgotten. */
  setMoaChoice(key: string, choice: MoaChoice | undefined): void {
    // Starts from the whole stored record, so that the other choices and the default combination
    // are written back unchanged.
    const prefs = this.#file.read();
    const { [key]: before, ...others } = prefs.choices;
    // Forgetting a key that isn't there writes nothing.
    if (!before && !choice) return;
    this.#file.write({ ...prefs, choices: { ...others, ...(choice && { [key]: choice }) } });
  }

  getMoaDefaultPreset(): string {
    return this.#file.read().defaultPreset ?? '';
  }

  setMoaDefaultPreset(name: string): void {
    // A blank name leaves the field out, which getMoaDefaultPreset then gives as an empty text.
    const { choices } = this.#file.read();
    this.#file.write({ choices, ...(name.trim() && { defaultPreset: name.trim() }) });
  }
}

/**
 * Brings both forms of the file into the present one. The result has no "off" list: its keys live
 * on as choices.
 */
function parsePrefs(stored: unknown): MoaSessionPrefs {
  const { choices, defaultPreset, off } = record(stored);
  // The older form knew only those that were switched off.
  const switchedOff = list(off).map((key): [string, MoaChoice] => [text(key).trim(), { on: false }]);
  // Entries that aren't objects are dropped, such as a bare 1.
  const chosen = Object.entries(record(choices))
    .filter(([, choice]) => record(choice) === choice)
    .map(([key, choice]): [string, MoaChoice] => [key.trim(), parseChoice(choice)]);
  const preset = text(defaultPreset).trim();
  // Of two entries with the same key the later wins, so a choice in the present form beats the old
  // list. With "chat" switched on in the choices and "off" naming "chat" and "old", "chat" stays
  // on and "old" is off.
  return {
    choices: Object.fromEntries([...switchedOff, ...chosen].filter(([key]) => key !== '')),
    ...(preset && { defaultPreset: preset }),
  };
}

function parseChoice(stored: unknown): MoaChoice {
  const { on, preset } = record(stored);
  // Nothing but a real true switches on; the text "true" or a 1 means off.
  return { on: on === true, ...(text(preset).trim() && { preset: text(preset).trim() }) };
}
