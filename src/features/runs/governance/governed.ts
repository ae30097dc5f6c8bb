// Which steps have limits and are judged: what an employee does by itself, but for the project manager's summary.

import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';

export const isGovernedNode = (node: WorkflowNode): boolean => node.type === 'llm_call' && !isPmSummaryNode(node);
