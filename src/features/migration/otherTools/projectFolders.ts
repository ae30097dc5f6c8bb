// The folders in which people worked with another assistant, as far as they are still there.

import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import type { ToolId } from '../../../bridge/requests/migration.ts';
import { listClaudeCodeProjects } from './claudeCode.ts';
import { hermesDbFolders } from './hermesDatabase.ts';
import { ruzuRidaFolders } from './ruzurida.ts';

export interface ProjectFolder {
  readonly path: string;
  readonly name: string;
}

const foldersOf: Readonly<Record<ToolId, (root: string) => readonly string[]>> = {
  'claude-code': (root) => listClaudeCodeProjects(root).map(({ folder }) => folder),
  ruzurida: ruzuRidaFolders,
  hermes: hermesDbFolders,
};

export function listProjectFolders(
  tool: ToolId,
  root: string,
  homeDir: string,
  platform: NodeJS.Platform = process.platform,
): readonly ProjectFolder[] {
  const found = new Map<string, ProjectFolder>();
  const home = comparablePath(homeDir, platform);
  for (const noted of foldersOf[tool](root)) {
    const path = withoutEnd(noted);
    const key = comparablePath(path, platform);
    if (path === '' || /^[a-z]:$/i.test(path) || key === home || found.has(key)) continue;
    // Assistants also work in their own folders, which are no project.
    if (tool !== 'claude-code' && isPathInside(root, path)) continue;
    if (!isFolder(path)) continue;
    found.set(key, { path, name: basename(path) || path });
  }
  return [...found.values()].sort((one, other) => one.name.localeCompare(other.name));
}

const withoutEnd = (path: string): string => path.replace(/[\\/]+$/, '');

/** Whoever writes it in other letters means the same folder, where the system does. */
export const comparablePath = (path: string, platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' || platform === 'darwin' ? withoutEnd(path).toLowerCase() : withoutEnd(path);

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false; // it is gone, or nobody may look
  }
}
