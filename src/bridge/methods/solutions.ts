// Installed solutions and the studio that makes them.

import { ask, copied, hear, type MethodGroup } from './row.ts';

export const solutionRt = {
  list: ask('SOLUTION_RT_LIST'),
  invoke: ask('SOLUTION_RT_INVOKE', copied),
  onEvent: hear('SOLUTION_RT_EVENT'),
} satisfies MethodGroup;

export const solutionStudio = {
  onEvent: hear('SOLUTION_STUDIO_EVENT'),
} satisfies MethodGroup;
