// The account's own workflows, in the order in which they came. People may edit the file by hand: each look sees what they
// changed, and what can't be understood stays there for them. A change is on disk before the call returns.

import { isRecord, list, text } from '../../../base/loose.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { inThisLanguage, welcomeWorkflow } from './welcome.ts';

export class OwnWorkflowStore {
  readonly #file: AccountFile<readonly unknown[]>;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    const parse = (stored: unknown = [welcomeWorkflow(now())]): readonly unknown[] => {
      if (Array.isArray(stored)) return stored;
      throw new Error('It holds no list of workflows');
    };
    this.#file = new AccountFile(scope, 'workflows.json', parse, { isForPeople: true });
  }

  all(): readonly WorkflowDefinition[] {
    return this.#file.readAgain().filter(isWorkflow).map(asShown).map(inThisLanguage);
  }

  get(id: string): WorkflowDefinition | undefined {
    return this.all().find((workflow) => workflow.id === id);
  }

  /** Takes the place of the one with its id, or comes last. */
  put(workflow: WorkflowDefinition): void {
    const known = this.#file.readAgain();
    const place = known.findIndex(isNamed(workflow.id));
    this.#file.write(place < 0 ? [...known, workflow] : known.with(place, workflow));
  }

  remove(id: string): void {
    const isIt = isNamed(id);
    this.#file.write(this.#file.readAgain().filter((one) => !isIt(one)));
  }
}

const isNamed = (id: string) => (value: unknown) => isWorkflow(value) && value.id === id;

/** Somebody may have left out what each one has: its page shows it all the same, and says what a run would lack. */
const asShown = ({ description, inputs, name, nodes, ...others }: WorkflowDefinition): WorkflowDefinition => ({
  ...others,
  name: text(name, others.id),
  nodes: nodes
    .filter(isRecord)
    .map((node) => ({ ...node, next: list(node.next).filter((id) => typeof id === 'string') })),
  ...(typeof description === 'string' && { description }),
  ...(Array.isArray(inputs) && { inputs }),
});

/** Whatever else stands in it is the business of the check before a run. */
const isWorkflow = (value: unknown): value is WorkflowDefinition =>
  isRecord(value) && typeof value.id === 'string' && value.id !== '' && Array.isArray(value.nodes);
