// Agent homes for tests, with settings as people really write them.

import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { agentConfigPath } from '../configFile.ts';

/**
 * Each call makes a new folder, so tests can't disturb each other. Without `config` there is no
 * file at all; an empty string makes an empty file.
 */
export function agentHome(config?: string): string {
  const home = mkdtempSync(join(tmpdir(), 'agent-home-'));
  if (config !== undefined) writeFileSync(agentConfigPath(home), config);
  return home;
}

/**
 * The raw text, with byte-order mark and line ends as they are on disk.
 */
export const configOf = (home: string): string => readFileSync(agentConfigPath(home), 'utf8');

/**
 * The other styles are made from this by replacing text, so `sk-old` and `providers: {}` have to
 * stay spelled like this. For four blanks the deeper indent is doubled first, 4 to 8, then 2 to 4.
 */
const twoBlanks = `# My agent, see the handbook
model:
  default: "old-model"  # cheap
  provider: custom
  base_url: https://api.example/v1/
  api_key: sk-old
  temperature: 0.2 # mine

# Tools that I don't want
agent:
  disabled_toolsets:
  - web # slow
  - voice
  max_turns: 500
  persona: 'calm'

# My connectors
mcp_servers:
  files:
    command: npx
    args: [-y, files]
providers: {}
cron:
  wrap_response: yes
`;

/** By the way they are written. */
export const writtenByPeople: Readonly<Record<string, string>> = {
  'two blanks': twoBlanks,
  'four blanks': twoBlanks.replaceAll('    ', '        ').replaceAll(/^ {2}(?! )/gm, '    '),
  'Windows line ends': twoBlanks.replaceAll('\n', '\r\n'),
  'a reference': twoBlanks
    .replace('sk-old', '&key sk-old')
    .replace('providers: {}', 'providers:\n  x:\n    api_key: *key'),
};
