// The account's own workflows, in the order in which they came. People may edit the file by hand: each look sees what they
// changed. A change is on disk before the call returns.

import { isRecord, list } from '../../../base/loose.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { inThisLanguage, welcomeWorkflow } from './welcome.ts';

export class OwnWorkflowStore {
  readonly #file: AccountFile<readonly WorkflowDefinition[]>;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    this.#file = new AccountFile(scope, 'workflows.json', (stored) =>
      stored === undefined ? [welcomeWorkflow(now())] : list(stored).filter(isWorkflow),
    );
  }

  all(): readonly WorkflowDefinition[] {
    return this.#file.readAgain().map(inThisLanguage);
  }

  get(id: string): WorkflowDefinition | undefined {
    return this.all().find((workflow) => workflow.id === id);
  }

  /** Takes the place of the one with its id, or comes last. */
  put(workflow: WorkflowDefinition): void {
    const known = this.#file.readAgain();
    const isKnown = known.some(({ id }) => id === workflow.id);
    this.#file.write(isKnown ? known.map((one) => (one.id === workflow.id ? workflow : one)) : [...known, workflow]);
  }

  remove(id: string): void {
    this.#file.write(this.#file.readAgain().filter((workflow) => workflow.id !== id));
  }
}

/** Whatever else stands in it is the business of the check before a run. */
const isWorkflow = (value: unknown): value is WorkflowDefinition =>
  isRecord(value) && typeof value.id === 'string' && value.id !== '' && Array.isArray(value.nodes);
