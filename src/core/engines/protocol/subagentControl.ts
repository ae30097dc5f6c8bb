// What the user tells a helper of the agent while it works.

import type { DesktopFrame } from '../../../../agent/contract.ts';
import type { SubagentAction } from '../session.ts';

const SUBAGENT_ACTIONS: readonly unknown[] = ['stop', 'steer', 'wait', 'list'] satisfies readonly SubagentAction[];

export const isSubagentControlAction = (value: unknown): value is SubagentAction => SUBAGENT_ACTIONS.includes(value);

/** "list" asks about all of them; the text goes with "steer" only. */
export const buildSubagentControlFrame = (
  subagentId: string,
  action: SubagentAction,
  text?: string,
): Extract<DesktopFrame, { readonly type: 'subagent_control' }> => ({
  type: 'subagent_control',
  action,
  ...(subagentId && { subagent_id: subagentId }),
  ...(action === 'steer' && text && { text }),
});
