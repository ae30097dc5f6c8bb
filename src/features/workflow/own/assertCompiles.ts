// Refuses a workflow that couldn't run, with all that stands in its way. What people want this time is only known at the start.

import { CodedError } from '../../../base/codedError.ts';
import { compileCheckWorkflow } from '../document/compileCheck.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { formatCompileErrors } from '../document/findings.ts';
import { MAIN_INPUT } from './attempts.ts';

export function assertCompiles(workflow: WorkflowDefinition, seatCap: number): void {
  const { errors } = compileCheckWorkflow(workflow, { seatCap, runtimeVariables: [MAIN_INPUT] });
  if (errors.length > 0) throw new CodedError('WORKFLOW_NOT_SOUND', formatCompileErrors(errors));
}
