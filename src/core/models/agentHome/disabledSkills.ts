// Skills that people have switched off, by the names of their folders: `skills.disabled`. The agent neither finds nor reads
// them.

import { list, record } from '../../../base/loose.ts';
import { readQuorvaneConfigDocument, sectionOf, updateAgentConfig } from './configFile.ts';

export const readDisabledSkills = (home: string): readonly string[] =>
  disabledIn(readQuorvaneConfigDocument(home) ?? {});

/** True when it wrote. */
export const switchSkill = (home: string, name: string, isOn: boolean): boolean =>
  updateAgentConfig(home, (settings) => {
    const disabled = disabledIn(settings);
    if (disabled.includes(name) !== isOn) return;
    const skills = sectionOf(settings, 'skills');
    if (!isOn) skills.disabled = [...disabled, name];
    else if (disabled.length > 1) skills.disabled = disabled.filter((other) => other !== name);
    else delete skills.disabled;
    if (Object.keys(skills).length === 0) delete settings.skills;
  });

const disabledIn = (settings: Readonly<Record<string, unknown>>) =>
  list(record(settings.skills).disabled).filter((name) => typeof name === 'string');
