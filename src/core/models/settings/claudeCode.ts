// Keys of models for Claude Code, another program that people may have: it finds them in its own settings. Only there, and
// only as long as they are in use here.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { updateAgentHomeFileText } from '../agentHome/configFile.ts';
import { providerToEnvName } from '../catalog/providers.ts';
import type { KeyToSync } from './keySync.ts';

const LOG_SOURCE = 'apikey-sync';
const ADDRESS = 'ANTHROPIC_BASE_URL';

type Variables = Readonly<Record<string, unknown>>;

export const claudeHomeOfUser = (): string => join(homedir(), '.claude');

/** True when it wrote. Changes nothing but the variables, and nothing at all where the program isn't installed. */
export const writeClaudeCodeSettings = (claudeHome: string, key: KeyToSync, log: Log): boolean =>
  updateVariables(claudeHome, log, (present) => ({ ...present, ...variablesOf(key) }));

/** Takes out those of these keys that stand there: others are the user's own. True when it wrote. */
export const withdrawClaudeCodeKeys = (claudeHome: string, keys: Variables, log: Log): boolean =>
  updateVariables(claudeHome, log, (present) => {
    const isOurs = (name: string) =>
      Object.hasOwn(keys, name) && (present[name] === '' || present[name] === keys[name]);
    // Without our key, its address would take the user's own there.
    const hasOurAddress = isOurs(providerToEnvName('anthropic'));
    const others = Object.entries(present).filter(([name]) => !isOurs(name) && !(hasOurAddress && name === ADDRESS));
    return Object.fromEntries(others);
  });

const variablesOf = ({ provider, apiKey, baseUrl }: KeyToSync): Variables => ({
  [providerToEnvName(provider)]: apiKey,
  // Without one the public address holds: the key must not go to an earlier one.
  ...(provider.toLowerCase() === 'anthropic' && { [ADDRESS]: baseUrl || undefined }),
});

function updateVariables(claudeHome: string, log: Log, change: (present: Variables) => Variables): boolean {
  if (!existsSync(claudeHome)) return false;
  const path = join(claudeHome, 'settings.json');
  return updateAgentHomeFileText(path, (text) => {
    const settings = parseSettings(path, text, log);
    const present = record(settings.env);
    const env = change(present);
    const names = new Set([...Object.keys(present), ...Object.keys(env)]);
    const isSame = [...names].every((name) => env[name] === present[name]);
    return isSame ? undefined : `${JSON.stringify({ ...settings, env }, null, 2)}\n`;
  });
}

/** A damaged file is set aside first; when that fails, it stays as it is. */
function parseSettings(path: string, text: string, log: Log) {
  // Without the byte-order mark that some editors write.
  const content = text.trim();
  if (content === '') return {};
  try {
    return record(JSON.parse(content));
  } catch (error) {
    log.warn(LOG_SOURCE, '[apikey-sync] Claude settings.json 已损坏，将用空对象重写', { path });
    if (quarantineCorruptFile(path, messageOf(error))) return {};
    throw new Error(t('Claude Code 的设置文件已损坏且无法备份，未写入密钥：{path}', { path }), { cause: error });
  }
}
