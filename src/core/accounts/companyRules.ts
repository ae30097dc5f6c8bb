// What the company of whoever is signed in decides. Everything that heeds a company asks here, by one name for each matter;
// settings have the same name as their row.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { list, text } from '../../base/loose.ts';
import type { SettingName } from '../../bridge/vocabulary/settings.ts';
import type { AppConfig } from './appConfig.ts';

/** Empty where the company leaves it to people. */
export interface CompanyDecision {
  /** Holds whatever people choose. */
  readonly value?: unknown;
  /** What people may still choose. */
  readonly allowed?: readonly unknown[];
  /** Holds until somebody chooses. */
  readonly usual?: unknown;
  /** What holds now stays, whatever it is. */
  readonly locked?: boolean;
  /** The policy that says so, as people know it. */
  readonly policy?: string;
}

/** What a company decides beside people's settings. */
export type CompanyMatter =
  /** How much AI employees may do unasked in a conversation. */
  | 'permissionMode'
  /** Texts that all AI employees are told. */
  | 'instructions'
  /** A list of tools that no agent gets. */
  | 'closedTools'
  /** Whether the tool calls of agents are recorded; true unless it says otherwise. */
  | 'audit.agentExecution'
  /** A list of the tools whose calls are recorded; all of them when it is empty. */
  | 'audit.agentExecutionTools'
  /** Whether people may choose keys, all of them or those of one action; the value is what stands for that action. */
  | 'keymap'
  | `keymap.${string}`
  /** How people sign in to this provider's gateway: a record with the fields that the company decides. */
  | `modelGateways.${string}`;

/** A value of the configuration in whose place the company's stands now. */
export interface PutBack {
  readonly path: readonly string[];
  /** Absent where there was none. */
  readonly before?: unknown;
  readonly after?: unknown;
  /** For people, when somebody had chosen otherwise. */
  readonly message?: string;
}

export interface CompanyRules {
  /** Never fails. */
  decisionOn(name: SettingName | CompanyMatter): CompanyDecision;
  /** Puts in place what the company decides within the configuration itself. */
  enforce(appConfig: AppConfig): readonly PutBack[];
  /** The names of the settings that a change of the configuration may not touch, or not in this way. */
  refusedChanges(before: AppConfig, after: AppConfig): readonly string[];
  /** Told when any decision may have changed. Gives the function that ends it. */
  onChange(listener: () => void): () => void;
}

/** The names that a decision lists. */
export const namesIn = ({ value }: CompanyDecision): readonly string[] =>
  list(value).flatMap((name) => text(name).trim() || []);

/** These rules, from which an answer always comes: while they can't be read, the last one holds. */
export function steady(rules: CompanyRules, log: Pick<Log, 'warn'>): CompanyRules {
  const last = new Map<string, CompanyDecision>();
  let isFailing = false;
  return {
    ...rules,
    decisionOn(name) {
      try {
        last.set(name, rules.decisionOn(name));
        isFailing = false;
      } catch (error) {
        if (!isFailing) log.warn('company', `Company rules not readable, the last ones hold: ${messageOf(error)}`);
        isFailing = true;
      }
      return last.get(name) ?? {};
    },
  };
}

/** Where no company decides anything. */
export const noCompany: CompanyRules = {
  decisionOn: () => ({}),
  enforce: () => [],
  refusedChanges: () => [],
  onChange: () => () => {},
};
