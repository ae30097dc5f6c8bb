// What the command line of `chat` says about a session.

import { readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { list, record } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import type { WantedModel } from '../model/endpoint.ts';

export interface Notice {
  readonly code: string;
  readonly message: string;
}

export interface ChatOptions {
  readonly sessionId: string;
  readonly model: WantedModel;
  readonly role: string;
  readonly combination?: string | undefined;
  readonly toolsets?: readonly string[] | undefined;
  /** What was asked for and isn't to be had, for the person. */
  readonly notices: readonly Notice[];
}

/**
 * An unreadable prompt file or malformed `config-json` throws here, before any session exists.
 * `missing` and `textOptions` are constants declared further down, so this can be called only once
 * the module has been evaluated.
 */
export function readChatOptions(args: readonly string[], environment = process.env): ChatOptions {
  const { values } = parseArgs({
    args: [...args],
    // Options of a newer desktop are passed over.
    strict: false,
    options: { 'stream-json': { type: 'boolean' }, worktree: { type: 'boolean' }, ...textOptions },
  });
  // With `strict: false` a text option without its value comes back as `true`, hence the test of
  // the type. An empty string counts as not given, so that the fallbacks below apply:
  // `--session-id=` gets a random id.
  const given = (name: keyof typeof textOptions) => {
    const value = values[name];
    return typeof value === 'string' && value !== '' ? value : undefined;
  };
  // The file wins when both forms of the prompt are given.
  const promptFile = given('role-system-prompt-file');
  return {
    sessionId: given('session-id') ?? crypto.randomUUID(),
    model: {
      provider: given('brain-provider'),
      model: given('brain-model'),
      baseUrl: given('brain-base-url'),
      keyVariable: given('brain-api-key-env'),
      customProviders: customProviders(given('config-json'), environment),
    },
    role: promptFile ? readFileSync(promptFile, 'utf8') : (given('role-system-prompt') ?? ''),
    combination: given('moa-model')?.replace(/^moa:/, ''),
    toolsets: given('toolsets')?.split(','),
    notices: Object.entries(missing).flatMap(([name, notice]) => (values[name] ? [notice] : [])),
  };
}

/**
 * Keyed by the name of the option. An option that is set adds its notice, and the session goes
 * ahead without what was asked for.
 */
const missing: Readonly<Record<string, Notice>> = {
  worktree: {
    code: 'worktree_unavailable',
    message: i18nKey('独立工作目录暂不可用，这一轮直接在原文件夹里进行'),
  },
};

const textOption = { type: 'string' } as const;
const textOptions = {
  'session-id': textOption,
  'protocol-version': textOption,
  'brain-model': textOption,
  'brain-provider': textOption,
  'brain-base-url': textOption,
  'brain-api-key-env': textOption,
  'config-json': textOption,
  'moa-model': textOption,
  'role-system-prompt': textOption,
  'role-system-prompt-file': textOption,
  'role-id': textOption,
  toolsets: textOption,
};

/** `${NAME}` stands for a variable, so that no key has to stand on a command line that every user can read. */
function customProviders(json = '{}', environment: NodeJS.ProcessEnv): readonly unknown[] {
  // Placeholders are filled in after parsing, string by string, so a quote in a variable can't
  // break the JSON. With KEY set to `a"b`, the value `${KEY}` becomes `a"b`. An unset variable
  // leaves an empty string, and names of properties stay as written.
  const settings = JSON.parse(json, (_, value) =>
    typeof value === 'string' ? value.replace(/\$\{(\w+)\}/g, (_, name) => environment[name] ?? '') : value,
  );
  return list(record(settings).custom_providers);
}
