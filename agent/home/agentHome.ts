// The agent's home folder: settings, keys and identity, as the desktop and the person keep them there.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import { isSecretKeyName, secretsUnderNames } from '../../src/base/log/redaction.ts';
import { type Loose, record } from '../../src/base/loose.ts';
import { ENVIRONMENT } from '../contract.ts';
import { renewedKeys } from '../model/renewedKeys.ts';
import { secretMask } from './secretMask.ts';

export interface AgentHome {
  readonly folder: string;
  /** `config.yaml`; empty when it can't be read. */
  readonly config: Loose;
  /** The environment; variables of `.env` stand in where it has none. */
  readonly variables: Readonly<Record<string, string | undefined>>;
  /** The environment without keys: what the agent's commands get. */
  readonly commandEnvironment: NodeJS.ProcessEnv;
  /** Keeps keys out of whatever is shown or stored. */
  readonly mask: (text: string) => string;
  /** Who the agent is: `SOUL.md`. */
  readonly identity: string;
}

/** Everything that is itself a key or opens a door to the desktop. */
const secretVariable = /^QUORVANE_(?:\w+_)?(?:TOKEN|KEY|GUARD)$|^QUORVANE_SECRET_/;

/** `keyVariable` names the key of the session's model. */
export function readAgentHome(
  folder: string,
  { keyVariable = '' }: { readonly keyVariable?: string | undefined } = {},
  environment: NodeJS.ProcessEnv = process.env,
): AgentHome {
  const stored = parseVariables(readIfThere(join(folder, '.env')));
  const config = parseSettings(readIfThere(join(folder, 'config.yaml')));
  const keyNames = Object.values(record(config.providers)).map((provider) => String(record(provider).key_env));
  const doors = Object.keys(environment).filter((name) => secretVariable.test(name));
  // The desktop's own word counts: the files may be lost.
  const told = environment[ENVIRONMENT.keyVariables]?.split(',') ?? [];
  const inFile = Object.keys(stored).filter(isSecretKeyName);
  const secretNames = new Set([keyVariable, ...inFile, ...keyNames, ...told, ...doors]);
  const variables = { ...stored, ...withoutEmpty(environment) };
  const mask = secretMask([...[...secretNames].map((name) => variables[name]), ...secretsUnderNames(config)]);
  return {
    folder,
    config,
    variables,
    commandEnvironment: Object.fromEntries(Object.entries(environment).filter(([name]) => !secretNames.has(name))),
    mask: (text) => secretMask(renewedKeys())(mask(text)),
    identity: readIfThere(join(folder, 'SOUL.md')).trim(),
  };
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.error(`Can't read ${path}: ${error}`);
    return '';
  }
}

/** Every turn reads the settings anew, and they rarely change. */
let lastParsed = { content: '', settings: {} as Loose };

function parseSettings(content: string): Loose {
  if (content === lastParsed.content) return lastParsed.settings;
  try {
    // A prettier error would quote the lines around it, with the keys that stand there.
    const settings = record(parse(content, { prettyErrors: false, logLevel: 'error' }));
    lastParsed = { content, settings };
    return settings;
  } catch (error) {
    console.error(`config.yaml is damaged: ${error}`);
    return {};
  }
}

/** The first line of a name counts; quotes around a value go. */
function parseVariables(content: string): Record<string, string> {
  const lines = content.split(/\r?\n/).map((line) => line.trim());
  const pairs = lines
    .filter((line) => !line.startsWith('#') && line.includes('='))
    .map((line): [string, string] => {
      const [name = ''] = line.split('=', 1);
      const value = line.slice(name.length + 1).trim();
      return [name.trim(), value.replace(/^["']|["']$/g, '')];
    });
  return Object.fromEntries(pairs.reverse());
}

const withoutEmpty = (environment: NodeJS.ProcessEnv) =>
  Object.fromEntries(Object.entries(environment).filter(([, value]) => value));
