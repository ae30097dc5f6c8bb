// Tells the agent about the address of one session: extra headers, how its model is told to think and how much it reads
// at once. Headers can hold keys, and every user of the machine can read a command line: there they stand as `${NAME}`,
// their values go into the child's environment, under names that the agent keeps from the commands that it runs.

import { type Loose, list, record, text } from '../../../base/loose.ts';

export interface SessionHeaderArgs {
  readonly args: readonly string[];
  /** For the environment of the same child. */
  readonly env: Readonly<Record<string, string>>;
}

export function sessionHeaderArgs(
  baseUrl: string,
  headers: Readonly<Record<string, unknown>> = {},
  known: { readonly model?: string | undefined; readonly declaration?: unknown; readonly contextWindow?: number } = {},
): SessionHeaderArgs {
  const address = baseUrl.trim();
  const given = Object.entries(headers).filter(([name, value]) => name.trim() !== '' && text(value) !== '');
  const models = declaredModel(known.model?.trim() ?? '', record(known.declaration), known.contextWindow);
  if (address === '' || (given.length === 0 && !models)) return { args: [], env: {} };

  const variable = (index: number) => `QUORVANE_SECRET_HEADER_${index + 1}`;
  const provider = {
    name: 'quorvane-session-headers',
    base_url: address,
    ...(given.length > 0 && {
      extra_headers: Object.fromEntries(given.map(([name], index) => [name, `\${${variable(index)}}`])),
    }),
    ...(models && { models }),
  };
  return {
    args: ['--config-json', JSON.stringify({ custom_providers: [provider] })],
    env: Object.fromEntries(given.map(([, value], index) => [variable(index), text(value)])),
  };
}

function declaredModel(model: string, declaration: Loose, contextWindow = 0): Loose | undefined {
  const efforts = list(declaration.reasoning_efforts).filter((effort) => text(effort).trim() !== '');
  const format = record(declaration.compat).thinking_format;
  const declared = {
    ...(contextWindow > 0 && { context_length: contextWindow }),
    ...(efforts.length > 0 && {
      reasoning_efforts: efforts,
      ...(format ? { compat: { thinking_format: format } } : {}),
    }),
  };
  return model !== '' && Object.keys(declared).length > 0 ? { [model]: declared } : undefined;
}
