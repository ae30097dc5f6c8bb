// The assistants from which people can bring things over, and where they keep what they have.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ToolId } from '../../bridge/requests/migration.ts';

interface Tool {
  readonly id: ToolId;
  /** Its own name. */
  readonly displayName: string;
}

export interface FoundTool extends Tool {
  readonly rootPath: string;
  readonly detected: boolean;
}

export interface ToolPlaces {
  /** The user's home folder. */
  readonly homeDir: string;
  /** Where programs keep their data on Windows. */
  readonly appData?: string | undefined;
  readonly platform?: NodeJS.Platform;
}

const TOOLS: readonly Tool[] = [
  { id: 'claude-code', displayName: 'Claude Code' },
  { id: 'ruzurida', displayName: 'RuzuRida' },
  { id: 'hermes', displayName: 'Hermes' },
];

export const findTools = (places: ToolPlaces): readonly FoundTool[] =>
  TOOLS.map((tool) => {
    const rootPath = resolveSourceRoot(tool.id, places);
    return { ...tool, rootPath, detected: existsSync(rootPath) };
  });

/** Where it would be when it isn't there. */
function resolveSourceRoot(id: ToolId, { homeDir, appData, platform = process.platform }: ToolPlaces): string {
  const usual = join(homeDir, id === 'claude-code' ? '.claude' : `.${id}`);
  const onWindows = platform === 'win32' && appData ? [join(appData, id === 'claude-code' ? 'Claude' : id)] : [];
  return [usual, ...onWindows].find((root) => existsSync(root)) ?? usual;
}
