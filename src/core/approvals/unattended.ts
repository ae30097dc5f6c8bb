// The actions that unattended jobs may take: nobody can be asked, so everything else is skipped.

import { list, record } from '../../base/loose.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import { requirePattern } from './ruleEngine.ts';

interface StoredPolicy {
  readonly preauthorized: readonly string[];
}

export class UnattendedPolicy {
  readonly #file: AccountFile<StoredPolicy>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'unattended-policy.json', parsePolicy);
  }

  /** Patterns like those of approval rules: "Bash(npm test*)". */
  preauthorized(): readonly string[] {
    return this.#file.read().preauthorized;
  }

  /** Changes nothing when one of them can't be a pattern. */
  save(patterns: readonly unknown[]): void {
    this.#file.write({ preauthorized: patterns.map(checkedPattern) });
  }
}

function checkedPattern(pattern: unknown): string {
  requirePattern(pattern);
  return pattern.trim();
}

const parsePolicy = (stored: unknown): StoredPolicy => ({
  preauthorized: list(record(stored).preauthorized).filter((pattern) => typeof pattern === 'string'),
});
