// Tells the application which tools the agent has, without running it: a file in the folder where it looks for the agent.

import { mkdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../src/base/files/atomicWrite.ts';
import { TOOLS } from './contract.ts';

const FILE = '_tool_schema_manifest.json';

/** Only when the agent's program is newer: loading all tools takes a while. */
export async function writeToolManifest(folder: string, program: string): Promise<void> {
  const path = join(folder, FILE);
  const changedAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (changedAt(path) > changedAt(program)) return;
  const { allTools } = await import('./tools/toolbox.ts');
  const tools = allTools.map(({ name, description, parameters }) => [
    name,
    { toolset: TOOLS[name].toolset, requires_env: [], schema: { name, description, parameters } },
  ]);
  mkdirSync(folder, { recursive: true });
  writeJsonAtomic(path, { version: 1, tools: Object.fromEntries(tools) }, 0o644);
}
