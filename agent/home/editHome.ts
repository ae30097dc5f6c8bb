// Changes what stands in the home: settings and variables. The desktop and people write there, too: nobody's words are lost,
// and damaged settings stay as they are until they are repaired.

import { join } from 'node:path';
import { editText } from '../../src/base/files/sharedFile.ts';
import { isRecord } from '../../src/base/loose.ts';
import { type EnvPatch, patchEnvText } from '../../src/base/settingsText/envText.ts';
import { patchAgentConfigText, type Settings, yamlProblem } from '../../src/base/settingsText/yamlText.ts';
import { Refusal } from '../service/refusal.ts';

export const editVariables = (home: string, patch: EnvPatch): void =>
  editText(join(home, '.env'), (text) => patchEnvText(text, patch));

export function editSettings(home: string, mutate: (settings: Settings) => void): void {
  editText(join(home, 'config.yaml'), (text) => {
    if (yamlProblem(text)) throw new Refusal(409, 'settings_damaged', 'config.yaml is damaged: nothing was changed');
    return patchAgentConfigText(text, mutate);
  });
}

/** A part of the settings to write into, made when there is none. */
export function partOf(settings: Settings, ...names: readonly string[]): Settings {
  let part = settings;
  for (const name of names) {
    const inner = part[name] ?? {};
    if (!isRecord(inner)) throw new Refusal(409, 'settings_unusual', `"${name}" in config.yaml holds something else`);
    part[name] = inner;
    part = inner as Settings;
  }
  return part;
}
