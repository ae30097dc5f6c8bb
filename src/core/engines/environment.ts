// The environment in which every process of the agent starts: the application's own, with what the agent needs to know.

import { delimiter, dirname, join, relative } from 'node:path';
import { ENVIRONMENT } from '../../../agent/contract.ts';
import { record } from '../../base/loose.ts';
import { AGENT_PERF_NEUTRAL_ENV, type Environment, withAgentPerfNeutralEnv } from '../../base/processes/environment.ts';
import { buildPythonEnv } from '../../base/processes/pythonEnvironment.ts';

/** Speeds up the agent's start. Whatever the user set himself stays, an empty value too. */
export const AGENT_ENV_DEFAULTS: Readonly<Record<string, string>> = {
  QUORVANE_TOOL_SEARCH: '1',
  QUORVANE_TOOL_SEARCH_THRESHOLD: '40',
  QUORVANE_DISABLE_LAZY_INSTALLS: '1',
  QUORVANE_TOOL_OPTIMISTIC_PROBE: '1',
  QUORVANE_TOOL_PROBE_BUDGET: '20',
  QUORVANE_TOOL_PROBE_TIMEOUT: '8',
};

/** Here an empty value counts as none. */
const defaultsWhenEmpty: Readonly<Record<string, string>> = {
  ...AGENT_PERF_NEUTRAL_ENV,
  AGENT_BROWSER_HEADLESS: '0',
  AGENT_BROWSER_HEADED: '1',
  BROWSER_FOREGROUND: '1',
  BROWSER_FOREGROUND_AUTOLAUNCH: '1',
};

const fixed: Readonly<Record<string, string>> = {
  QUORVANE_DISABLE_CLAUDE_CONSUMER_OAUTH: '1',
  QUORVANE_INTERACTIVE: '1',
  QUORVANE_GATEWAY_SESSION: '1',
  QUORVANE_ACCEPT_HOOKS: '1',
};

const MAX_VALUE = 32_768;
const variableName = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

/** Callers lay over it what concerns their own process: keys, dynamic variables. */
export function agentProcessEnv(agentHome?: string, userEnv: Readonly<Environment> = process.env): Environment {
  const env = { ...buildPythonEnv(withoutNpm(withoutDebugger(userEnv)), { keepUserSite: true }), ...fixed };
  if (agentHome) env[ENVIRONMENT.home] = agentHome;
  for (const [name, value] of Object.entries(defaultsWhenEmpty)) env[name] ||= value;
  for (const [name, value] of Object.entries(AGENT_ENV_DEFAULTS)) env[name] ??= value;
  const { platform, arch } = process;
  return withAgentPerfNeutralEnv(env, { env: userEnv, platform, arch });
}

/** A child must not open a debugger because the application runs under one. */
export function withoutDebugger({ VSCODE_INSPECTOR_OPTIONS: _, ...env }: Readonly<Environment>): Environment {
  const options = (env.NODE_OPTIONS ?? '').split(/\s+/).filter((option) => !option.startsWith('--inspect'));
  const { NODE_OPTIONS: __, ...others } = env;
  const kept = options.join(' ').trim();
  return kept === '' ? others : { ...others, NODE_OPTIONS: kept };
}

/**
 * Started by npm, the application has its own packages first in the path. An agent works in the user's projects, with the
 * programs that the user has there.
 */
export function withoutNpm(env: Readonly<Environment>): Environment {
  const { npm_package_json: manifest, NODE_COMPILE_CACHE: cache, ...others } = env;
  if (!manifest) return { ...env };
  const folder = dirname(manifest);
  const isOurs = (entry: string) =>
    entry.endsWith('node-gyp-bin') ||
    (entry.endsWith(join('node_modules', '.bin')) && !relative(dirname(dirname(entry)), folder).startsWith('..'));
  const kept = Object.entries(others).map(([name, value]) => {
    const isPath = name.toUpperCase() === 'PATH';
    return [
      name,
      isPath
        ? value
            ?.split(delimiter)
            .filter((entry) => !isOurs(entry))
            .join(delimiter)
        : value,
    ] as const;
  });
  return {
    ...Object.fromEntries(kept.filter(([name]) => !/^npm_|^INIT_CWD$/i.test(name))),
    ...(cache && !cache.startsWith(folder) && { NODE_COMPILE_CACHE: cache }),
  };
}

/** Variables from a caller's function; whatever can't be one is left out, and a failing function gives none. */
export function readEnvRecord(provider: unknown): Record<string, string> {
  if (typeof provider !== 'function') return {};
  try {
    const entries = Object.entries(record(provider())).filter(
      (entry): entry is [string, string] =>
        variableName.test(entry[0]) && typeof entry[1] === 'string' && entry[1].length <= MAX_VALUE,
    );
    return Object.fromEntries(entries);
  } catch {
    return {};
  }
}
