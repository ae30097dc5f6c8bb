// What there is to work with: models and who offers them, skills, groups of tools, the sandbox.

import { basename } from 'node:path';
import { type Loose, list, record, text } from '../../src/base/loose.ts';
import { endpointIsOnPrem } from '../../src/base/onPremises.ts';
import { TOOLS } from '../contract.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { readSkills } from '../skills/library.ts';
import { sandboxReport } from '../tools/sandbox.ts';
import { providers } from './completions.ts';

/** A model on this computer needs no key. */
export function chatProviders(home: string): Loose {
  const configured = Object.entries(record(providers(home).configured)).map(([name, state]) => {
    const { api_key_set, base_url } = record(state);
    const isReady = api_key_set === true || endpointIsOnPrem({ provider: name, baseUrl: text(base_url) });
    return { name, base_url, api_key_set, configured: isReady };
  });
  return { providers: configured };
}

/** Those that the settings name: the agent's own model, and what its providers declare. */
export function modelCatalog(folder: string): Loose {
  const { config } = readAgentHome(folder);
  const main = record(config.model);
  const named = [
    [text(main.provider), text(main.default)],
    ...Object.entries(record(config.providers)).flatMap(([provider, entry]) =>
      Object.keys(record(record(entry).models)).map((model) => [provider, model]),
    ),
  ] as const;
  const names = [...new Set(named.map(([, model]) => model))].filter((model) => model !== '');
  const serversOf = (wanted: string) => named.flatMap(([provider, model]) => (model === wanted ? [provider] : []));
  const models = names.map((name) => {
    const [preferred_provider, ...also_served_by] = new Set(serversOf(name));
    return { canonical_id: name, name, preferred_provider, also_served_by };
  });
  return { models };
}

/** Those that people have switched off have no more than their name. */
export async function skillIndex(folder: string): Promise<Loose> {
  const home = readAgentHome(folder);
  const known = (await readSkills(home)).map((skill) => ({
    name: skill.name,
    normalized_name: [skill.category, basename(skill.folder)].filter(Boolean).join('/'),
    path: skill.folder,
    disabled: false,
    prompt_visible: !skill.isOnRequest,
    user_invocable: true,
  }));
  const disabled = list(record(home.config.skills).disabled).map((name) => ({ name: text(name), disabled: true }));
  return { entries: [...known, ...disabled] };
}

export function toolsetStatus(folder: string): Loose {
  const { agent } = readAgentHome(folder).config;
  return {
    configurable: [...new Set(Object.values(TOOLS).map(({ toolset }) => toolset))],
    globally_disabled: list(record(agent).disabled_toolsets),
  };
}

export const toolDirectory = (): Loose => ({
  entries: Object.entries(TOOLS).map(([name, { toolset }]) => ({ name, toolset })),
});

/** By which means commands can be confined here, if there is one. */
export function sandboxPolicy(): Loose {
  const { backend } = sandboxReport();
  const isThere = backend !== 'none';
  return { availability: { [isThere ? backend : 'sandbox']: isThere }, routes: { terminal: backend } };
}
