// Reads what people copy from the handbook of a connector: the settings of some assistant, or the name of a package, with or
// without the command that starts it.

import { isRecord, jsonIn, type Loose, record, text } from '../../src/base/loose.ts';
import { t } from '../../src/base/texts/translate.ts';
import type { ConnectorPackage, ConnectorPayload } from '../../src/bridge/requests/runtimeSettings.ts';

export interface Written {
  readonly connectors: readonly ConnectorPayload[];
  readonly package?: ConnectorPackage;
}

const LISTS = ['mcpServers', 'mcp_servers', 'servers'];
const PACKAGE = /^(?:(?:npx(?:\s+(?:-y|--yes))?|(uvx))\s+)?([@\w][\w./@^~-]*)$/;

/** Fails with a sentence for people. */
export function connectorsWritten(written: string): Written {
  const content = written.trim();
  const [, uvx, spec] = PACKAGE.exec(content) ?? [];
  if (spec) return { connectors: [], package: { spec, ...(uvx && { runtime: 'python' }) } };
  // Some handbooks leave out the braces around a single entry.
  const settings = [content, `{${content.replace(/,$/, '')}}`].map(jsonIn).find(isRecord);
  const connectors = Object.entries(serversIn(record(settings))).flatMap(([name, server]) => {
    const { command, url } = record(server);
    return text(command) || text(url) ? [{ name, server: record(server) as ConnectorPayload['server'] & object }] : [];
  });
  if (connectors.length > 0) return { connectors };
  throw new Error(t('看不懂这段内容。请把说明书里 “mcpServers” 那一整段复制过来'));
}

function serversIn(settings: Loose): Loose {
  const list = LISTS.find((name) => isRecord(settings[name]));
  return list ? record(settings[list]) : settings;
}
