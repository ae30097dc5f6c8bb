// What Claude Code remembered of a project: employees who work in that project's folder are told it.

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { StateFile } from '../../base/files/stateFile.ts';
import { list, record, text } from '../../base/loose.ts';
import type { ClaudeCodeProject } from './otherTools/claudeCode.ts';
import { comparablePath } from './otherTools/projectFolders.ts';

/** Begins with what leads to the others. */
const FIRST = 'MEMORY.md';

const memoriesIn = (agentHome: string) => join(agentHome, 'memories', 'imported', 'claude-code');
export const memoriesOfProject = (agentHome: string, name: string): string => join(memoriesIn(agentHome), name);

const projectFile = (agentHome: string) =>
  new StateFile(join(memoriesIn(agentHome), 'projects.json'), (stored): readonly ClaudeCodeProject[] =>
    list(stored)
      .map(record)
      .map(({ folder, name }) => ({ folder: text(folder), name: text(name) })),
  );

/** Call it once its memories are there. */
export function noteProject(agentHome: string, project: ClaudeCodeProject): void {
  if (project.folder === '' || memoryFiles(agentHome, project.name).length === 0) return;
  const file = projectFile(agentHome);
  file.write([...file.read().filter(({ name }) => name !== project.name), project]);
}

/** The files that tell of a folder. */
export function memoriesOfFolder(agentHome: string, folder: string): readonly string[] {
  const wanted = comparablePath(folder);
  const projects = projectFile(agentHome).read();
  return projects
    .filter((project) => comparablePath(project.folder) === wanted)
    .flatMap(({ name }) => memoryFiles(agentHome, name));
}

function memoryFiles(agentHome: string, name: string): readonly string[] {
  const folder = memoriesOfProject(agentHome, name);
  try {
    const names = readdirSync(folder).filter((each) => each.endsWith('.md'));
    return names
      .sort((one, other) => Number(other === FIRST) - Number(one === FIRST))
      .map((each) => join(folder, each));
  } catch {
    return []; // it has none
  }
}
