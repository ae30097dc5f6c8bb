// Several employees work at one step, and the group hears each of them.

import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { workAsTeam } from '../../workflow/turns/team.ts';
import type { Attempt } from './attempt.ts';
import { employeeFor } from './employee.ts';
import { saidBefore } from './saidBefore.ts';
import { speakInGroup } from './spokenTurn.ts';

/**
 * Lets workAsTeam decide who speaks and when, and supplies the speaking. Each member's prompt is
 * preceded by what saidBefore returns for that employee, and only the text of the spoken turn goes
 * back to the team. A member's failure is logged as a warning with the step's id.
 */
export const teams =
  (attempt: Attempt): WorkflowExecutors['multiAgent'] =>
  (team) => {
    const { nodeId, nodeName } = team.step;
    return workAsTeam(team, {
      nameOf: attempt.options.resolveRoleName,
      async speak(roleId, prompt) {
        const employee = employeeFor(attempt, { nodeId, nodeName, roleId });
        const inputText = `${saidBefore(attempt, nodeId, employee)}\n\n${prompt}`;
        return (await speakInGroup(attempt, team.step, employee, { inputText })).text;
      },
      onFailure: (error) => attempt.needs.log.warn('groupRelay', 'A member of a team has failed', { nodeId, error }),
    });
  };
