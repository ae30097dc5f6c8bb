// Skills and tools: the runtime tells them, and while it doesn't, its files do.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, jsonIn, type Loose, list, record, text } from '../../base/loose.ts';
import type { InstalledSkill } from '../../bridge/requests/skills.ts';
import { idOf } from './entryId.ts';
import type { Found, ResourceProviders } from './gateway.ts';
import type { RuntimeQuestions } from './runtimeQuestions.ts';

export interface ToolKindNeeds {
  /** The agent's folder in the installation. */
  readonly agentFolder: () => string;
  readonly installedSkills: () => Promise<readonly Pick<InstalledSkill, 'absPath' | 'category' | 'name'>[]>;
}

export const toolKinds = (
  runtime: RuntimeQuestions,
  { agentFolder, installedSkills }: ToolKindNeeds,
): Pick<ResourceProviders, 'skill' | 'tool'> => ({
  skill: {
    async list() {
      const index = runtime.isReady() ? list((await runtime.get('/v1/skills/index')).entries).map(record) : [];
      // An empty index counts as no answer: `get` resolves to an empty record when the question
      // fails, so a failure, too, leads to the installed skills.
      if (index.length > 0) return index.map(indexed);
      return (await installedSkills()).map(({ absPath, category, name }) => ({
        ...{ id: `${category}/${name}`, name, available: true, enabled: true, location: absPath },
        detail: { category, source: 'bundled' },
      }));
    },
  },
  tool: {
    async list() {
      // Here the file comes first, unlike with skills: the service is asked only when there is no
      // usable manifest. The file is read anew for each listing, so a changed manifest counts from
      // the next one on.
      const manifest = readToolManifest(agentFolder());
      if (manifest) return Object.entries(manifest).map(([name, tool]) => described(name, record(tool)));
      if (!runtime.isReady()) return [];
      const { entries } = await runtime.get('/v1/cap/tool_search/directory');
      return list(entries).map((entry) => {
        const id = idOf(entry, 'name', 'id');
        // `source` comes last, so it replaces a field of that name in the entry.
        const detail = { ...record(entry), source: 'live' };
        return { id, name: id, available: true, enabled: true, detail };
      });
    },
  },
});

function indexed(skill: Loose): Found {
  const { bundled, disabled, name, normalizedName, path, promptVisible, runtimeVisible, source, userInvocable } = skill;
  // Only a literal `true` disables, so a skill whose entry lacks the field is enabled. A disabled
  // one still counts as available and merely carries the reason.
  const enabled = disabled !== true;
  return {
    ...{ id: text(normalizedName) || text(name), name: text(name), available: true, enabled },
    ...(text(path) && { location: text(path) }),
    ...(!enabled && { reason: 'disabled' }),
    detail: { source, bundled, runtimeVisible, promptVisible, userInvocable, view: 'index' },
  };
}

const described = (name: string, { requires_env, schema, toolset }: Loose): Found => ({
  ...{ id: name, name, available: true, enabled: true },
  detail: { toolset, requires_env, description: record(schema).description, source: 'manifest' },
});

const MANIFEST = '_tool_schema_manifest.json';

/** Written by the agent's build. Nothing when there is none, or it can't be read. */
function readToolManifest(agentFolder: string): Loose | undefined {
  // Reading and parsing share one `try`: when either throws there is no manifest, and the tool
  // list turns to the service instead of failing.
  try {
    const { tools } = record(jsonIn(readFileSync(join(agentFolder, MANIFEST), 'utf8')));
    return isRecord(tools) ? tools : undefined;
  } catch {
    return undefined;
  }
}
