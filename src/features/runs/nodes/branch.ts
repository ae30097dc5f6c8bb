// An employee who knows what was said judges which way a run goes on.

import { nameOf } from '../../workflow/document/definition.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { judgeBranch } from '../../workflow/turns/branchJudge.ts';
import type { Attempt } from './attempt.ts';
import { employeeFor } from './employee.ts';
import { saidBefore } from './saidBefore.ts';
import { turnTag } from './spokenTurn.ts';

/**
 * Bound to the attempt once, then called for each question. judgeBranch decides; this supplies the
 * names of steps and a way to ask the employee.
 */
export const branchJudges =
  (attempt: Attempt): WorkflowExecutors['branchJudge'] =>
  (question) => {
    const { nodeId, roleId: wanted, signal } = question;
    const node = attempt.node(nodeId);
    // A node that the workflow doesn't contain goes by its id.
    const employee = employeeFor(attempt, { nodeId, nodeName: node ? nameOf(node) : nodeId, roleId: wanted });
    const { model, roleId } = employee;
    return judgeBranch(question, {
      nameOf: (id) => attempt.node(id)?.name,
      async ask(words) {
        // What was said before comes ahead of the question, so that the employee judges with the
        // run's context.
        const inputText = `${saidBefore(attempt, nodeId, employee)}\n\n${words}`;
        const tag = turnTag(attempt, { nodeId, signal });
        // With an empty list of toolsets the turn is there to answer, not to work, and just its
        // text goes back to the judge.
        return (await attempt.needs.runRoleTurn({ roleId, model, inputText, toolsets: [], tag })).text;
      },
    });
  };
