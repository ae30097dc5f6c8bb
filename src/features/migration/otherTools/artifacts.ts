// Counts what another assistant holds in its own folder. What can't be read counts as absent.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { MigrationArtifacts, ToolId } from '../../../bridge/requests/migration.ts';
import { listProjectFolders } from './projectFolders.ts';
import { listSessionFiles } from './reader.ts';
import { namesIn } from './sessionFiles.ts';

/**
 * Counts what a tool's folder holds, for a summary of what could be taken over. countArtifacts
 * picks the tool's own scan for skills, prompts, identity and memory, then adds the numbers of
 * sessions and project folders from the shared listings. Connectors are left out of the type
 * because nothing here counts them.
 */
export type FolderArtifacts = Omit<MigrationArtifacts, 'connectors'>;
type OwnFiles = Omit<FolderArtifacts, 'sessions' | 'spaces'>;

/**
 * Scans spread this first and then set what they find, so whatever a tool doesn't have comes out
 * as zero.
 */
export const NOTHING: MigrationArtifacts = {
  ...{ skills: 0, agents: 0, commands: 0, identity: false, memoryDirs: 0 },
  ...{ sessions: 0, spaces: 0, connectors: 0 },
};

const scanClaudeCode = (root: string): OwnFiles => ({
  skills: skillsIn(join(root, 'skills')),
  agents: promptsIn(join(root, 'agents')),
  commands: promptsIn(join(root, 'commands')),
  identity: hasText(join(root, 'CLAUDE.md')),
  memoryDirs: namesIn(join(root, 'projects')).filter(
    (project) => namesIn(join(root, 'projects', project, 'memory')).length > 0,
  ).length,
});

const scanRuzuRida = (root: string): OwnFiles => ({
  ...NOTHING,
  skills: skillsIn(join(root, 'workspace', 'skills')),
  identity: ['SOUL.md', 'IDENTITY.md', 'USER.md'].some((name) => hasText(join(root, 'workspace', name))),
});

const scanHermes = (root: string): OwnFiles => ({
  ...NOTHING,
  skills: skillsIn(join(root, 'skills')),
  identity: ['SOUL.md', 'IDENTITY.md'].some((name) => hasText(join(root, name))),
});

const scans: Readonly<Record<ToolId, (root: string) => OwnFiles>> = {
  'claude-code': scanClaudeCode,
  ruzurida: scanRuzuRida,
  hermes: scanHermes,
};

/**
 * The scan has to be spread first: two of the scans bring zeros for sessions and spaces along from
 * NOTHING, and the real counts must replace them.
 */
export const countArtifacts = (tool: ToolId, root: string, homeDir: string): FolderArtifacts => ({
  ...scans[tool](root),
  sessions: listSessionFiles(tool, root).length,
  spaces: listProjectFolders(tool, root, homeDir).length,
});

/**
 * A folder without SKILL.md directly inside it doesn't count.
 */
const skillsIn = (folder: string): number =>
  namesIn(folder).filter((name) => namesIn(join(folder, name)).includes('SKILL.md')).length;
const promptsIn = (folder: string): number => namesIn(folder).filter((name) => name.endsWith('.md')).length;
/**
 * An empty file counts as absent, as does a missing one.
 */
const hasText = (path: string): boolean => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0;
