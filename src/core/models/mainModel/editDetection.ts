// Whether a tool call of an agent was meant to change the main model in the agent's own settings, through its
// configuration tool or on its command line. The words alone prove nothing: only the settings show what was changed.

import { record, text } from '../../../base/loose.ts';

/** Empty: the model was touched in a way that can't be read from the call. */
export interface AgentModelEdit {
  readonly model?: string;
  readonly provider?: string;
  /** More than the choice of a model: its address or key, or removing it. */
  readonly unsupported?: true;
}

/** Takes time in proportion to the text, whatever it says. */
const configCommands =
  /\bquorvane\s+config\s+(set|unset)\s+(model(?:\.[a-z_]+)?)(?![\w.-])(?:[^\S\n]+("[^"]*"|'[^']*'|[^\s;&|]+))?/gi;
const modelCommand = /\bquorvane\s+model\b/i;

const editedFields: Readonly<Record<string, 'model' | 'provider'>> = {
  model: 'model',
  'model.default': 'model',
  'model.name': 'model',
  'model.provider': 'provider',
};

export function detectAgentModelEdit(toolName: string, input: unknown): AgentModelEdit | undefined {
  const { action, key, value, command, cmd, code, script } = record(input);
  if (toolName.trim().toLowerCase() === 'quorvane_config') {
    return action === 'set' || action === 'unset' ? editOf(action, text(key), String(value ?? '')) : undefined;
  }
  const typed = [command, cmd, code, script].map((field) => text(field)).find(Boolean) ?? '';
  const edits = Array.from(typed.matchAll(configCommands), ([, verb = '', name = '', words = '']) =>
    editOf(verb.toLowerCase(), name, words.replace(/^(["'])(.*)\1$/s, '$2')),
  );
  if (edits.length > 0) return Object.assign({}, ...edits);
  return modelCommand.test(typed) ? {} : undefined;
}

function editOf(action: string, key: string, value: string): AgentModelEdit | undefined {
  const name = key.trim().toLowerCase();
  if (name !== 'model' && !name.startsWith('model.')) return undefined;
  const field = editedFields[name];
  const wanted = value.trim();
  return action === 'set' && field && wanted ? { [field]: wanted } : { unsupported: true };
}
