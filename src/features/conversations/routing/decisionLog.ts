// The newest decisions of the router with what people made of them, in a file of the account: where the words for matching
// are weak shows there. Secrets and personal data are masked before anything is kept.

import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { isRecord, jsonIn, type Loose, text } from '../../../base/loose.ts';
import { maskPersonal } from '../../../base/texts/personalData.ts';
import type { DestinationClass, SmartRoute } from '../../../bridge/requests/intentRoutes.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';

const FILE = 'intent-decisions.jsonl';
const MAX_ROWS = 500;
const MAX_INPUT = 300;
/** Longer texts aren't searched for secrets to the end: what is cut away is never kept. */
const MAX_READ = 4 * MAX_INPUT;

export interface RouteDecision {
  readonly tier: SmartRoute['decidedBy'];
  readonly classId: DestinationClass | 'ambiguous';
  readonly targetId?: string;
  readonly confidence: number | null;
  readonly evidence: string;
  readonly ms: number;
  readonly allowed: readonly DestinationClass[];
  readonly gatedFrom?: DestinationClass;
  readonly rollbacks?: number;
  readonly input: string;
}

export class DecisionLog {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  #known: { readonly path: string; readonly rows: readonly Loose[] } | undefined;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#scope = scope;
  }

  /** Gives its id. */
  record(decision: RouteDecision): string {
    const id = randomUUID();
    const masked = (said: string) => maskPersonal(redactSecrets(said.slice(0, MAX_READ))).slice(0, MAX_INPUT);
    const { input, evidence } = decision;
    const row = { id, at: new Date().toISOString(), ...decision, evidence: masked(evidence), input: masked(input) };
    this.#write([...this.#rows(), row]);
    return id;
  }

  /** What somebody wanted instead. False when the decision isn't known any more. */
  markOverride(id: string, changedTo: string): boolean {
    const rows = this.#rows();
    if (!rows.some((row) => row.id === id)) return false;
    const change = { changedTo: changedTo.slice(0, MAX_INPUT), changedAt: new Date().toISOString() };
    this.#write(rows.map((row) => (row.id === id ? { ...row, ...change } : row)));
    return true;
  }

  #rows(): readonly Loose[] {
    const path = this.#scope.accountPath(FILE);
    if (this.#known?.path !== path) {
      const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n') : [];
      const rows = lines
        .map(jsonIn)
        .filter(isRecord)
        .filter(({ id }) => text(id) !== '');
      this.#known = { path, rows: rows.slice(-MAX_ROWS) };
    }
    return this.#known.rows;
  }

  #write(rows: readonly Loose[]): void {
    const known = { path: this.#scope.accountPath(FILE), rows: rows.slice(-MAX_ROWS) };
    this.#known = known;
    void writeFileCoalesced(known.path, () => known.rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  }
}
