// The text of a YAML file of settings, such as the agent's `config.yaml`: whether it can be read, what it says, and how to
// change some of it.

import { isDeepStrictEqual } from 'node:util';
import { parseDocument } from 'yaml';
import { editYaml, isSettings, type Settings, withoutAliases } from './yamlEdit.ts';

export { detectEol, isSettings, type Settings } from './yamlEdit.ts';

/** A change looks at its text several times, and the next one begins with what the last has left. */
let lastParsed: { readonly text: string; readonly settings: Settings } | undefined;

/** Throws when the text is damaged. A tolerant reader takes the last of two equal keys. Who asks may change what they get. */
export function parseSettings(text: string, { uniqueKeys = true } = {}): Settings {
  if (uniqueKeys && lastParsed?.text === text) return plain(lastParsed.settings) as Settings;
  const document = parseDocument(text, { uniqueKeys });
  const [problem] = document.errors;
  // Below its first line it quotes the text, which may hold keys.
  if (problem) throw new Error(problem.message.split('\n', 1)[0]);
  const settings = plain(document.toJS()) ?? {};
  if (!isSettings(settings)) throw new Error('top level is not a mapping');
  if (uniqueKeys) lastParsed = { text, settings: plain(settings) as Settings };
  return settings;
}

/** Why the text can't hold the agent's settings; nothing when it can. */
export function yamlProblem(text: string): string | undefined {
  try {
    parseSettings(text);
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}

/**
 * The text after a change of its settings; nothing when they stay the same. Only what changed is written anew. Throws
 * when the text is damaged.
 */
export function patchAgentConfigText(text: string, mutate: (settings: Settings) => void): string | undefined {
  const before = parseSettings(text);
  const draft = structuredClone(before);
  mutate(draft);
  const after = plain(draft) as Settings;
  if (isDeepStrictEqual(before, after)) return undefined;
  const says = (edited: string) => !yamlProblem(edited) && isDeepStrictEqual(parseSettings(edited), after);
  const edited = editYaml(text, before, after);
  if (says(edited)) return edited;
  // Other values refer to a changed one: they keep what they said.
  const editedAlone = editYaml(withoutAliases(text), before, after);
  if (says(editedAlone)) return editedAlone;
  throw new Error("The change can't be written into this text");
}

/** Without what is undefined, and without two places that share one object. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain);
  if (!isSettings(value)) return value;
  const entries = Object.entries(value).filter(([, entry]) => entry !== undefined);
  return Object.fromEntries(entries.map(([name, entry]) => [name, plain(entry)]));
}
