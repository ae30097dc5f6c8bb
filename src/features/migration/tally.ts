// Counts what a migration does, while it does it.

import type { MigrationProblem, MigrationSummary, ScopeCount } from '../../bridge/requests/migration.ts';
import type { MigrationScope } from '../../bridge/vocabulary/migration.ts';

/**
 * Gathers the results of one run in counters that grow as the steps go on. Whoever copies files
 * raises the shared file counters; `countFiles` and `countSource` compare them before and after a
 * step to credit a scope or an assistant. Steps measured this way must not overlap, or each would
 * also count the other's files.
 */
export class Tally {
  copiedFiles = 0;
  skippedFiles = 0;
  identityAppended = false;
  readonly errors: MigrationProblem[] = [];
  readonly notes: string[] = [];
  readonly #perScope: Map<MigrationScope, ScopeCount>;
  readonly #perSource = new Map<string, { readonly copied: number; readonly skipped: number }>();

  constructor(scope: readonly MigrationScope[]) {
    this.#perScope = new Map(scope.map((one) => [one, { added: 0, skipped: 0 }]));
  }

  count(scope: MigrationScope, { added = 0, skipped = 0 }: Partial<ScopeCount>): void {
    const before = this.#perScope.get(scope) ?? { added: 0, skipped: 0 };
    this.#perScope.set(scope, { added: before.added + added, skipped: before.skipped + skipped });
  }

  /** Whatever the step does with files counts for this scope. */
  async countFiles(scope: MigrationScope, step: () => Promise<void>): Promise<void> {
    const { copiedFiles, identityAppended, skippedFiles } = this;
    try {
      await step();
    } finally {
      // The flag counts once, in the step that first set it. If the copied files went from 5 to 12
      // and the flag was newly set, 8 are added. Being in `finally`, this also counts what was
      // done before a failure.
      const appended = this.identityAppended && !identityAppended ? 1 : 0;
      this.count(scope, {
        added: this.copiedFiles - copiedFiles + appended,
        skipped: this.skippedFiles - skippedFiles,
      });
    }
  }

  /** Whatever the steps do with files counts for this assistant. */
  async countSource(id: string, steps: () => Promise<void>): Promise<void> {
    const { copiedFiles, skippedFiles } = this;
    await steps();
    // Reached only when the steps succeed; a second call with the same id replaces the first
    // numbers.
    this.#perSource.set(id, { copied: this.copiedFiles - copiedFiles, skipped: this.skippedFiles - skippedFiles });
  }

  summary(): MigrationSummary {
    const { copiedFiles, errors, identityAppended, notes, skippedFiles } = this;
    return {
      ...{ copiedFiles, skippedFiles, errors, notes, identityAppended },
      perSource: Object.fromEntries(this.#perSource),
      scope: [...this.#perScope.keys()],
      perScope: Object.fromEntries(this.#perScope),
    };
  }
}
