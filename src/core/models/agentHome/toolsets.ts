// Which groups of tools the agent has, and which of them are switched off.

import { list, record, text } from '../../../base/loose.ts';
import { parseSettings } from '../../../base/settingsText/yamlText.ts';
import { sectionOf, updateAgentConfig } from './configFile.ts';

/** Makes exactly these the ones that are switched off. True when it wrote. */
export const reconcileQuorvaneDisabledToolsets = (home: string, toolsets: readonly string[]): boolean =>
  updateAgentConfig(home, (settings) => {
    const wanted = namesIn(toolsets).sort();
    if (wanted.join('\n') === disabledIn(settings).sort().join('\n')) return;
    const agent = sectionOf(settings, 'agent');
    if (wanted.length > 0) agent.disabled_toolsets = wanted;
    else delete agent.disabled_toolsets;
    if (Object.keys(agent).length === 0) delete settings.agent;
  });

/** Empty when the text is damaged. */
export function readDisabledToolsets(configText: string): string[] {
  try {
    return disabledIn(parseSettings(configText));
  } catch {
    return [];
  }
}

/** Adds the toolsets that the agent lacks, at the end of its list. True when it wrote. */
export const ensureQuorvaneBaselineToolsets = (home: string, toolsets: readonly string[]): boolean =>
  updateAgentConfig(home, (settings) => {
    const present = [settings.toolsets ?? []].flat();
    const missing = namesIn(toolsets).filter((name) => !present.includes(name));
    if (missing.length > 0) settings.toolsets = [...present, ...missing];
  });

const disabledIn = (settings: Readonly<Record<string, unknown>>) =>
  namesIn(list(record(settings.agent).disabled_toolsets));

/** Each once. */
const namesIn = (values: readonly unknown[]) => [...new Set(values.map((value) => text(value).trim()).filter(Boolean))];
