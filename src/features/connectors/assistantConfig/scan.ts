// Looks at what people have set up in other assistants on this computer, and says what of it can be taken over. It only
// reads.

import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { list, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AssistantScan, ImportItem, ScannedFile } from '../../../bridge/requests/assistantImport.ts';
import type { ExecPolicyRule } from '../../../bridge/requests/commandRules.ts';
import type { ConnectorDef } from '../definition/connectorDef.ts';
import { defaultReadText, parseConfig } from './configFile.ts';
import { convertServer, serversFrom } from './servers.ts';

const MAX_INSTRUCTIONS = 64 * 1024;
const MAX_WORDS = 8;

export interface ScanNeeds {
  /** The user's home folder. */
  readonly home: string;
  /** Where programs keep their settings on Windows. */
  readonly appData?: string | undefined;
  readonly platform?: NodeJS.Platform;
  /** What is here already. */
  readonly existing: {
    readonly connectors: readonly ConnectorDef[];
    readonly globalInstructions: string;
    readonly commandRules: readonly ExecPolicyRule[];
  };
}

interface Existing extends Readonly<ScanNeeds['existing']> {
  /** Ids of connectors, also of those that were found before. */
  readonly takenIds: string[];
}
type Found = Omit<ImportItem, 'sourceLabel'>;

interface ImportSource {
  readonly id: string;
  readonly label: string;
  /** What each file holds, by its path. */
  readonly files: readonly (readonly [
    path: string,
    take: (content: string, path: string, known: Existing) => readonly Found[],
  ])[];
}

const connectorsUnder = (key: string) => (content: string, path: string, known: Existing) =>
  connectorItems(parseConfig(path, content)[key], known);

const importSources = (needs: ScanNeeds): readonly ImportSource[] => {
  const inHome = (...parts: readonly string[]) => join(needs.home, ...parts);
  return [
    {
      id: 'claude-code',
      label: 'Claude Code',
      files: [
        [inHome('.claude.json'), connectorsUnder('mcpServers')],
        [inHome('.claude', 'settings.json'), ruleItems],
        [inHome('.claude', 'CLAUDE.md'), instructionItems],
      ],
    },
    { id: 'cursor', label: 'Cursor', files: [[inHome('.cursor', 'mcp.json'), connectorsUnder('mcpServers')]] },
    {
      id: 'codex',
      label: 'Codex CLI',
      files: [
        [inHome('.codex', 'config.toml'), connectorsUnder('mcp_servers')],
        [inHome('.codex', 'AGENTS.md'), instructionItems],
      ],
    },
    {
      id: 'gemini',
      label: 'Gemini CLI',
      files: [
        [inHome('.gemini', 'settings.json'), connectorsUnder('mcpServers')],
        [inHome('.gemini', 'GEMINI.md'), instructionItems],
      ],
    },
    {
      id: 'windsurf',
      label: 'Windsurf',
      files: [[inHome('.codeium', 'windsurf', 'mcp_config.json'), connectorsUnder('mcpServers')]],
    },
    { id: 'vscode', label: 'VS Code', files: [[join(vscodeUserDir(needs), 'mcp.json'), connectorsUnder('servers')]] },
  ];
};

function vscodeUserDir({ home, appData, platform = process.platform }: ScanNeeds): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Code', 'User');
  if (platform === 'win32') return join(appData || join(home, 'AppData', 'Roaming'), 'Code', 'User');
  return join(home, '.config', 'Code', 'User');
}

export function scanAssistantConfigs(needs: ScanNeeds): AssistantScan {
  const files: ScannedFile[] = [];
  const items = new Map<string, ImportItem>();
  const existing = { ...needs.existing, takenIds: needs.existing.connectors.map(({ id }) => id) };
  for (const { id: source, label: sourceLabel, files: places } of importSources(needs)) {
    for (const [path, take] of places.filter(([place]) => existsSync(place))) {
      const file = { path, sourceLabel };
      const content = defaultReadText(path);
      if (content === undefined) {
        files.push({ ...file, problem: t('文件太大或者无法读取') });
        continue;
      }
      try {
        for (const item of take(content, path, existing)) {
          const id = `${source}:${item.kind}:${item.id}`;
          if (!items.has(id)) items.set(id, { ...item, id, sourceLabel });
        }
        files.push(file);
      } catch {
        files.push({ ...file, problem: t('文件内容有误，无法识别') });
      }
    }
  }
  return { files, items: [...items.values()] };
}

const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

/** Whether there is a connector that people would take for this one. */
export const isKnownConnector = (name: string, connectors: readonly ConnectorDef[]): boolean =>
  connectors.some((known) => isSameName(known.name, name));

function connectorItems(servers: unknown, { connectors, takenIds }: Existing): readonly Found[] {
  return serversFrom(servers).map((server): Found => {
    const item = { id: server.name, title: server.name, kind: 'connector' } as const;
    const conversion = convertServer(server, takenIds);
    if ('reason' in conversion) return { ...item, importable: false, reason: conversion.reason };
    const { def, secrets, note } = conversion;
    takenIds.push(def.id);
    const found = { ...item, connector: def, secretsToFill: secrets, ...(note && { note }) };
    return isKnownConnector(def.name, connectors)
      ? { ...found, importable: false, reason: t('已有同名的连接器') }
      : { ...found, importable: true };
  });
}

function instructionItems(content: string, path: string, { globalInstructions }: Existing): readonly Found[] {
  const instructions = headOf(content, MAX_INSTRUCTIONS).trim();
  if (instructions === '') return [];
  const item = { id: '', title: basename(path), kind: 'instructions', instructions } as const;
  return globalInstructions.includes(instructions)
    ? [{ ...item, importable: false, reason: t('个人全局说明里已有相同内容') }]
    : [{ ...item, importable: true }];
}

function ruleItems(content: string, path: string, { commandRules }: Existing): readonly Found[] {
  const permissions = record(parseConfig(path, content).permissions);
  return (['deny', 'allow'] as const).flatMap((decision) =>
    list(permissions[decision])
      .map((entry) => text(entry).trim())
      .filter((entry) => entry.startsWith('Bash('))
      .map((entry): Found => {
        const item = { id: `${decision}:${entry}`, title: entry, kind: 'command-rule' } as const;
        const prefix = commandPrefixFromPermission(entry);
        if (!prefix) return { ...item, importable: false, reason: t('这里的规则只认命令的开头，这一条换不过来') };
        const found = { ...item, title: prefix.join(' '), rule: { prefix, decision } };
        const wanted = decision === 'allow' ? 'allow' : 'forbidden';
        const isKnown = commandRules.some(
          (rule) => rule.decision === wanted && JSON.stringify(rule.pattern) === JSON.stringify(prefix),
        );
        return isKnown
          ? { ...found, importable: false, reason: t('本机已有相同的命令规则') }
          : { ...found, importable: true };
      }),
  );
}

/** The words with which the commands of a permission begin. Nothing when it says more than that. */
export function commandPrefixFromPermission(entry: string): readonly string[] | undefined {
  const [, body = ''] = /^\s*Bash\((.*)\)\s*$/s.exec(entry) ?? [];
  const words = body
    .trim()
    .replace(/\s*:?\*$/, '')
    .split(/\s+/);
  const isPlain = words.every((word) => /^[\w./:=@+-]+$/.test(word));
  return isPlain && words.length <= MAX_WORDS ? words : undefined;
}
