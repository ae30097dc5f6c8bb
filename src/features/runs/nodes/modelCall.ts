// A step that an employee does: one turn, or several when it has to ask a person something in between.

import { workflowWorkspacePath } from '../../tasks/runFiles/runFolder.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { CompletedTools } from '../../workflow/turns/completedTools.ts';
import { answerMessage, askPersonInStep } from '../../workflow/turns/personQuestion.ts';
import { type FindInterruptedSession, nodeResume } from '../../workflow/turns/resume.ts';
import { endCarried, reusableSuccessor, sessionFitKey } from '../../workflow/turns/sessionCarry.ts';
import type { Attempt } from './attempt.ts';
import { explicitChoiceRequest } from './choiceGate.ts';
import { employeeFor } from './employee.ts';
import type { RunParameters } from './runParameters.ts';
import { speakInGroup } from './spokenTurn.ts';
import { stepMessage } from './stepMessage.ts';

export function modelCalls(attempt: Attempt, parameters: RunParameters): WorkflowExecutors['llmCall'] {
  // This record and the finder below live as long as the set of executors, so the steps of the
  // attempt share them.
  const completedTools = new CompletedTools();
  const findInterrupted = interruptedSessions(attempt);

  return async (prompt, wantedRole, step, wantedModel) => {
    const { nodeId, nodeName, signal } = step;
    const employee = employeeFor(attempt, { nodeId, nodeName, roleId: wantedRole, model: wantedModel });
    const { mode, model, name: roleName, picked, roleId, toolsets } = employee;
    // Only a step that is one employee's alone has a session to hand on.
    const isAlone = attempt.node(nodeId)?.type === 'llm_call';
    // The successor is the step that may take over this one's session. Without it the session is
    // ended after the last turn.
    const successor = isAlone ? reusableSuccessor(attempt.options.workflow, nodeId) : undefined;
    const sessions = isAlone ? attempt.sessions.forNode(nodeId, successor, signal) : undefined;
    // A session is taken and kept under this key, made of role, model, tool sets, mode and run
    // folder. A step for which one of these differs is not meant to go on in it.
    const fit = sessionFitKey({ roleId, model, toolsets, mode, folder: attempt.runFolder });
    let carried = sessions?.take(fit);
    // An interrupted session is looked for only when none was handed over, and only the first turn
    // gets it. Later turns go on through `carried`.
    const resume = isAlone && !carried ? await findInterrupted(nodeId) : undefined;
    const message = { prompt, roleId, roleName, model, picked };
    const first = stepMessage(attempt, step, { ...message, goesOn: carried !== undefined });
    // `using` closes the record on every way out, a thrown error included.
    using tools = completedTools.open(step);

    for (let inputText = first, isFirst = true; ; isFirst = false) {
      const turn = await speakInGroup(attempt, step, employee, {
        ...{ inputText, carried, keepsSession: true, outputSchema: step.outputSchema },
        ...(isFirst && resume && { resume }),
        onProgress: ({ toolCalls }) => toolCalls && tools.note(toolCalls),
      });
      // The turn's own session replaces the one that went in. It may be undefined, and then the
      // next message has to bring the context along.
      carried = turn.carried;
      // Files are recorded before the question is looked at, so those of a turn that ends by
      // asking count too.
      step.recordHandoffFiles(turn.files);
      // Another turn follows only if the employee asks, the step has a way to reach a person, and
      // the text is no explicit choice request. Otherwise this text is the step's result.
      if (!turn.asks || !step.waitForHumanInput || explicitChoiceRequest(attempt, step, turn.text)) {
        if (turn.structuredOutput !== undefined) step.onStructuredOutput?.(turn.structuredOutput);
        // A session left at the end is either kept for the successor, and then committed, or
        // ended. A new way out of the loop must do one of the two as well.
        if (carried && successor && sessions?.keep) {
          sessions.keep(fit, carried);
          attempt.sessions.commit(successor);
        } else if (carried) endCarried(carried);
        return turn.text;
      }
      const answer = await askPersonInStep(step, step.waitForHumanInput, turn, carried);
      attempt.askedPerson.add(nodeId);
      parameters.learn(nodeId, answer);
      // A session that goes on knows the task, so the answer is enough. Without one the first
      // message and the employee's reply are sent again with it.
      inputText = answerMessage(answer, carried ? undefined : { task: first, reply: turn.text });
    }
  };
}

function interruptedSessions({ needs, options }: Attempt): FindInterruptedSession {
  const { rerunOfRunId, resumeChoice, workflow, workingDirectory } = options;
  // For a run that repeats no other there is no source folder, and `nodeResume` gets the missing
  // id along with it.
  const sourceFolder = rerunOfRunId && workflowWorkspacePath(workingDirectory, rerunOfRunId);
  return nodeResume(needs, { rerunOfRunId, resumeChoice, workflow, sourceFolder });
}
