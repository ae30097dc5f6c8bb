// What the company decides, by the names under which the rest of the application asks.

import { present } from '../../base/loose.ts';
import type { CompanyDecision, CompanyMatter, CompanyRules } from '../accounts/companyRules.ts';
import { CONFIG_FIELDS } from '../models/gatewaySignIn/config.ts';
import { toolsOfClosedGates } from './adminGates.ts';
import type { Governance } from './governance.ts';
import { policyName } from './problems.ts';

/**
 * Holds no state of its own: every question goes to the governance when it is asked, so an answer
 * follows a policy that has changed since.
 */
export function companyRulesOf(governance: Governance): CompanyRules {
  const matters: Readonly<Partial<Record<CompanyMatter, () => CompanyDecision>>> = {
    permissionMode: () => {
      const { allowed, defaultMode, policySource } = governance.getAllowedConversationModes();
      // Without a source no policy limits the modes, and an empty decision says so.
      return policySource === undefined ? {} : present({ allowed, usual: defaultMode, policy: policySource });
    },
    instructions: () => present({ value: governance.requirements?.instructions }),
    closedTools: () => ({ value: toolsOfClosedGates(governance) }),
  };
  const settingDecision = (name: string): CompanyDecision => {
    const { locked, value } = governance.getGovernanceOverride(name);
    // A lock without a value is still a decision; only a setting with neither counts as undecided.
    if (!locked && value === undefined) return {};
    return present({ value, locked, policy: policyName(governance.requirements?.source ?? '') });
  };
  /** A company may decide some of the fields only. */
  const gatewayDecision = (gateway: string): CompanyDecision => {
    // Looks up each field under its own path and takes the value only, so locks on single fields
    // aren't passed on.
    const decided = CONFIG_FIELDS.map((field) => [
      field,
      governance.getGovernanceOverride(`${gateway}.${field}`).value,
    ]);
    return { value: present(Object.fromEntries(decided)) };
  };
  return {
    decisionOn: (name) => {
      // The fixed matters come first; other names are taken as paths of settings, with gateways
      // put together field by field.
      const matter = matters[name as CompanyMatter];
      if (matter) return matter();
      return name.startsWith('modelGateways.') ? gatewayDecision(name) : settingDecision(name);
    },
    enforce: (appConfig) => governance.enforceRequirements(appConfig),
    // Passes on the paths alone, without telling whether a value was locked or not allowed.
    refusedChanges: (before, after) => governance.findConfigWriteViolations(before, after).map(({ path }) => path),
    onChange: (listener) => governance.onChange(listener),
  };
}
