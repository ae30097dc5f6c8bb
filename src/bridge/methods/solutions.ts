// Installed solutions and the studio that makes them.

import { copied, type MethodGroup, planned } from './row.ts';

export const solutionRt = {
  list: planned.ask('SOLUTION_RT_LIST'),
  invoke: planned.ask('SOLUTION_RT_INVOKE', copied),
  onEvent: planned.hear('SOLUTION_RT_EVENT'),
} satisfies MethodGroup;

export const solutionStudio = {
  onEvent: planned.hear('SOLUTION_STUDIO_EVENT'),
} satisfies MethodGroup;
