// The tool servers in the settings of another assistant.

import { join } from 'node:path';
import { parse } from 'yaml';
import { type Loose, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { MigrationProblem, ToolId } from '../../bridge/requests/migration.ts';
import { defaultReadText, parseConfig } from '../connectors/assistantConfig/configFile.ts';
import { type ServerRecord, serversFrom } from '../connectors/assistantConfig/servers.ts';

/** Claude Code keeps much else in the same file. */
const MAX_BYTES = 16 * 1024 * 1024;

type ConfigFile = readonly [path: string, serversOf: (config: Loose) => unknown];

const filesOf: Readonly<Record<ToolId, (root: string, homeDir: string) => readonly ConfigFile[]>> = {
  'claude-code': (root, homeDir) => [
    [join(homeDir, '.claude.json'), ({ mcpServers }) => mcpServers],
    [join(root, 'settings.json'), ({ mcpServers }) => mcpServers],
  ],
  ruzurida: (root) => [[join(root, 'ruzurida.json'), ({ mcp }) => record(mcp).servers]],
  hermes: (root) => [[join(root, 'config.yaml'), ({ mcp_servers }) => mcp_servers]],
};

/** Of two servers with one name the first counts. */
export function readSourceMcpServers(
  tool: ToolId,
  root: string,
  homeDir: string,
): { readonly servers: readonly ServerRecord[]; readonly errors: readonly MigrationProblem[] } {
  const servers = new Map<string, ServerRecord>();
  const errors: MigrationProblem[] = [];
  for (const [path, serversOf] of filesOf[tool](root, homeDir)) {
    const content = defaultReadText(path, MAX_BYTES);
    if (!content?.trim()) continue;
    try {
      for (const server of serversFrom(serversOf(configIn(path, content)))) {
        if (!servers.has(server.name)) servers.set(server.name, server);
      }
    } catch {
      errors.push({ path, reason: t('这个配置文件的格式读不了，里面的连接器没有带过来') });
    }
  }
  return { servers: [...servers.values()], errors };
}

/** A prettier error would quote the lines around it, with the keys that stand there. */
const configIn = (path: string, content: string): Loose =>
  path.endsWith('.yaml')
    ? record(parse(content, { prettyErrors: false, logLevel: 'error' }))
    : parseConfig(path, content);
