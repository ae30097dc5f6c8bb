// Whether a model helps to choose connectors. Until somebody decides that for connectors, the switch of skills holds.

import { record } from '../../../base/loose.ts';
import type { McpRoutingSettingsState } from '../../../bridge/requests/connectorMarket.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { SkillRoutingSettingsFile } from '../../skills/routing/settings.ts';

export class McpRoutingSettingsFile {
  readonly #file: AccountFile<{ readonly judge?: boolean }>;
  readonly #skills: Pick<SkillRoutingSettingsFile, 'readSkillRoutingSettings'>;

  constructor(
    scope: Pick<AccountScope, 'accountPath'>,
    skills: Pick<SkillRoutingSettingsFile, 'readSkillRoutingSettings'>,
  ) {
    this.#skills = skills;
    // Anything but a boolean is read as an empty object, which means undecided, so a damaged value
    // falls back to the switch of skills.
    this.#file = new AccountFile(scope, 'mcp-routing.json', (stored) => {
      const { judge } = record(stored);
      return typeof judge === 'boolean' ? { judge } : {};
    });
  }

  readMcpRoutingSettingsState(): McpRoutingSettingsState {
    const { judge } = this.#file.read();
    // Compared with undefined because a stored false is a decision too: it must not fall through
    // to the switch of skills. followsSkill tells the caller which of the two applied.
    return judge === undefined
      ? { judge: this.#skills.readSkillRoutingSettings().judge, followsSkill: true }
      : { judge, followsSkill: false };
  }

  /** Fails when it can't be saved. */
  writeMcpRoutingSettings({ judge }: { readonly judge?: unknown }): McpRoutingSettingsState {
    // Other values leave the file as it is, and the caller gets the state that still holds. There
    // is no value that returns to following skills.
    if (typeof judge === 'boolean') this.#file.write({ judge });
    return this.readMcpRoutingSettingsState();
  }
}
