// How long the check of a large workflow takes.

import { median } from '../../../base/median.ts';
import { compileCheckWorkflow } from './compileCheck.ts';
import { resultKey, type WorkflowNode } from './definition.ts';

const STEPS = 5000;
const ROUNDS = 9;

/** A long chain with short cuts, where every step reads the first result and the one before it. */
const taskAt = (at: number): WorkflowNode => ({
  id: `s${at}`,
  type: 'llm_call',
  next: at === STEPS - 1 ? ['end'] : [`s${at + 1}`, ...(at + 7 < STEPS ? [`s${at + 7}`] : [])],
  config: { goal: at === 0 ? 'Begin' : `\${${resultKey('s0')}} \${${resultKey(`s${at - 1}`)}}`, roleId: 'r' },
});

export function benchWorkflowCheck() {
  const nodes: WorkflowNode[] = [
    { id: 'start', type: 'start', next: ['s0'] },
    ...Array.from({ length: STEPS }, (_, at) => taskAt(at)),
    { id: 'end', type: 'end', next: [] },
  ];
  const times = Array.from({ length: ROUNDS }, () => {
    const began = performance.now();
    const { ok } = compileCheckWorkflow({ id: 'w', name: 'w', version: 1, nodes });
    if (!ok) throw new Error('The workflow should pass');
    return performance.now() - began;
  });
  return { name: `Check of a workflow of ${STEPS} steps`, value: median(times), unit: 'ms', atMost: 100 };
}
