// The command line and the environment with which a session starts its agent.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ENVIRONMENT, NO_TOOLS, PROTOCOL_VERSION } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import type { Log } from '../../../base/log/log.ts';
import { isSecretKeyName } from '../../../base/log/redaction.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { providerToEnvName } from '../../models/catalog/providers.ts';
import { capabilitiesOf } from '../../models/catalog/registry.ts';
import { readEnvRecord } from '../environment.ts';
import { sessionHeaderArgs } from '../launch/sessionHeaders.ts';
import type { EngineProcessOptions } from '../session.ts';

/**
 * Counted in string length and used only on the command line; a file gets the prompt whole. The
 * notice about the cut comes on top of it.
 */
const LONGEST_PROMPT_WITHOUT_FILE = 30_000;

export interface StartInput {
  readonly sessionId: string;
  readonly options: EngineProcessOptions;
  /** Of every process of this agent. */
  readonly environment: Readonly<Environment>;
  readonly agentHome?: string | undefined;
  /** The agent takes the end of its instructions with each turn instead of on its command line. */
  readonly takesSections: boolean;
  readonly log: Log;
}

/**
 * The arguments may name a prompt file that exists only until cleanUp, so the agent has to read it
 * before that call.
 */
export interface Start {
  readonly args: readonly string[];
  readonly env: Environment;
  /** To be called when the agent is ready or has failed. */
  readonly cleanUp: () => void;
}

/**
 * Has a side effect: the prompt file is written here, before the agent runs. In the environment
 * the later entry wins: defaults replace the common values, dynamic ones replace defaults, and the
 * headers and the session's key come after both.
 */
export function prepareStart(input: StartInput): Start {
  const { sessionId, options, environment } = input;
  const { brain = {}, role, moa, toolsets, worktree } = options;
  const { provider, model, baseUrl = '', apiKey, extraHeaders, reasoningDeclaration } = brain;
  const contextWindow = model ? capabilitiesOf(model, provider ?? '').contextWindow : 0;
  const headers = sessionHeaderArgs(baseUrl, extraHeaders, { model, declaration: reasoningDeclaration, contextWindow });
  // Only the name of a variable reaches the command line. With a key of the session it is the
  // fixed one filled below; without, it is the provider's usual one, such as OPENAI_API_KEY, and
  // no value is set for it here.
  const keyVariable = apiKey ? ENVIRONMENT.sessionApiKey : provider && providerToEnvName(provider);
  // No list leaves the choice to the agent, as no flag is given. An empty list joins to an empty
  // string and becomes NO_TOOLS, so "no tools" isn't mistaken for "no wish".
  const tools = toolsets && (toolsets.join(',') || NO_TOOLS);
  // Read once, so that the names listed as keys and the values passed on come from the same
  // answer.
  const dynamic = readEnvRecord(options.dynamicEnv);
  const keyNames = [environment[ENVIRONMENT.keyVariables], ...Object.keys(dynamic).filter(isSecretKeyName)];
  const prompt = promptArguments(input);
  return {
    args: [
      ...['chat', '--stream-json', '--session-id', sessionId, '--protocol-version', PROTOCOL_VERSION],
      ...given('--brain-model', model),
      ...given('--brain-provider', provider),
      ...given('--moa-model', moa?.enabled && moa.preset ? `moa:${moa.preset}` : ''),
      ...given('--brain-base-url', baseUrl),
      ...headers.args,
      ...given('--brain-api-key-env', keyVariable),
      ...prompt.args,
      ...given('--role-id', role?.id),
      ...given('--toolsets', tools),
      ...(worktree ? ['--worktree'] : []),
    ],
    env: {
      ...environment,
      ...withoutUsersOwn(readEnvRecord(options.envDefaults)),
      ...dynamic,
      [ENVIRONMENT.keyVariables]: keyNames.filter(Boolean).join(','),
      ...headers.env,
      ...(apiKey && { [ENVIRONMENT.sessionApiKey]: apiKey }),
      ...(tools && { [ENVIRONMENT.toolsets]: tools }),
    },
    cleanUp: () => {
      // Without a file the prompt went inline and nothing is left to remove. With force, a second
      // call or a file already gone does no harm.
      if (prompt.file) rmSync(prompt.file, { force: true });
    },
  };
}

/**
 * A flag comes with its value or not at all; an empty string counts as no value.
 */
const given = (name: string, value: string | undefined): string[] => (value ? [name, value] : []);

/**
 * Looks at this process's own environment, not at the one being built. A variable set there, even
 * to an empty string, keeps its default out.
 */
const withoutUsersOwn = (defaults: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(defaults).filter(([name]) => process.env[name] === undefined));

/** Every user of the machine can read command lines: instructions go into a private file, wherever one can be written. */
function promptArguments(input: StartInput): { readonly args: readonly string[]; readonly file?: string } {
  const prompt = rolePrompt(input);
  if (prompt) {
    // A failed write must not cost the user the session: it is logged, and the prompt goes inline
    // below.
    try {
      const file = writePrompt(prompt, input);
      return { args: ['--role-system-prompt-file', file], file };
    } catch (error) {
      const message = messageOf(error);
      input.log.warn('quorvane-agent', '[quorvane-agent] 角色提示词临时文件写失败，回退内联 argv', { message });
    }
  }
  // No argument holds a zero character.
  const text = prompt.replaceAll('\0', '');
  // Measured after the zero characters are gone: 30 000 characters pass whole, 30 001 lose the
  // last and gain the notice.
  const inline =
    text.length > LONGEST_PROMPT_WITHOUT_FILE
      ? `${text.slice(0, LONGEST_PROMPT_WITHOUT_FILE)}\n[角色定义过长已截断]`
      : text;
  return { args: given('--role-system-prompt', inline) };
}

function writePrompt(prompt: string, { sessionId, agentHome }: StartInput): string {
  const folder = agentHome ? join(agentHome, 'tmp') : tmpdir();
  const file = join(folder, `role-prompt-${safeFileName(sessionId)}.txt`);
  mkdirSync(folder, { recursive: true });
  // A file left by an earlier start of the same session would make the exclusive creation below
  // fail.
  rmSync(file, { force: true });
  // The mode takes effect only when a file is created, and "wx" refuses an existing one, so the
  // prompt can't land in a file with wider rights.
  writeFileSync(file, prompt, { mode: 0o600, flag: 'wx' });
  return file;
}

function rolePrompt({ options, takesSections }: StartInput): string {
  const { role, plainCompletion, systemPromptSuffix } = options;
  const own = role?.systemPrompt ?? '';
  // The identity only introduces a role's own prompt: without one, or for a plain completion, it
  // is left out.
  const identity = own && !plainCompletion ? `${IDENTITY}\n\n${own}` : own;
  const suffix = takesSections ? '' : (orNothing(systemPromptSuffix)?.trim() ?? '');
  return [identity, suffix].filter(Boolean).join('\n\n');
}

const IDENTITY =
  '# Your role\nYou are the employee described here. Where this differs from who you were said to be before, this holds.';

/** What a caller's function gives; nothing when it fails, for it only adds to a session. */
export function orNothing<Value>(ask: (() => Value) | undefined): Value | undefined {
  // Catches only what is thrown during the call; if the function gives a promise, its later
  // rejection passes to the caller.
  try {
    return ask?.();
  } catch {
    return undefined;
  }
}
