// What people choose about the search for fitting skills: whether employees are told of them, and whether a model decides.

import { record } from '../../../base/loose.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { isConfigError, sectionOf, updateAgentConfig } from '../../../core/models/agentHome/configFile.ts';

export interface SkillRoutingSettings {
  readonly enabled: boolean;
  /** A model chooses among what was found. */
  readonly judge: boolean;
}

export class SkillRoutingSettingsFile {
  readonly #file: AccountFile<SkillRoutingSettings>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'skill-routing.json', (stored) => {
      const { enabled, judge } = record(stored);
      return { enabled: enabled !== false, judge: judge === true };
    });
  }

  readSkillRoutingSettings(): SkillRoutingSettings {
    return this.#file.read();
  }

  /** Fails when it can't be saved. */
  writeSkillRoutingSettings(chosen: Partial<SkillRoutingSettings>): SkillRoutingSettings {
    this.#file.write({ ...this.#file.read(), ...chosen });
    return this.#file.read();
  }
}

/** Tells the agent, too, in `skills.routing.judge` of its settings. True when it wrote. */
export function syncRuntimeRoutingJudge(agentHome: string, isOn: boolean): boolean {
  if (agentHome === '') return false;
  try {
    return updateAgentConfig(agentHome, (settings) => {
      if ((record(record(settings.skills).routing).judge === true) === isOn) return;
      const skills = sectionOf(settings, 'skills');
      const routing = sectionOf(skills, 'routing');
      if (isOn) routing.judge = true;
      else delete routing.judge;
      if (Object.keys(routing).length === 0) delete skills.routing;
      if (Object.keys(skills).length === 0) delete settings.skills;
    });
  } catch (error) {
    if (isConfigError(error, 'corrupt')) return false;
    throw error;
  }
}
