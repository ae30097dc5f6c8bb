// Who decides: when people said that they decide themselves, no step may ask the customer instead.

import { isRecord } from '../../../base/loose.ts';
import type { WorkflowDefinition } from '../document/definition.ts';

const SELF_DECIDES_RE = new RegExp(
  [
    '[由让]我们?来?(?:定|选|决定|拍板|确认)',
    '给我们?(?:看|选|定|过目)',
    '我们?来(?:定|选|决定|拍板)',
    '我们?(?:定|选|决定)了(?:以后|之后)',
    '我们?来?拍板',
  ].join('|'),
);
const CUSTOMER_DECIDES = /客户方?(?=来?(?:选|定|决定|拍板|确认|审阅|审核|过目))/g;
const REQUESTER = '需求方';

/** The text, with a decision that its requirement keeps for the requester no longer left to the customer. */
export const keepRequesterDecides = (text: string, requirement: string): string =>
  SELF_DECIDES_RE.test(requirement) ? text.replace(CUSTOMER_DECIDES, REQUESTER) : text;

/** Changes the steps that ask a person, and gives how many it changed. */
export function keepRequesterDecisionNodes({ nodes }: WorkflowDefinition, requirement: string): number {
  if (!SELF_DECIDES_RE.test(requirement)) return 0;
  const rewritten = (value: unknown): unknown => {
    if (typeof value === 'string') return keepRequesterDecides(value, requirement);
    return Array.isArray(value) ? value.map(rewritten) : value;
  };
  let changed = 0;
  for (const node of nodes.filter(({ type }) => type === 'human_confirm')) {
    const before = JSON.stringify([node.name, node.config]);
    if (node.name !== undefined) node.name = keepRequesterDecides(node.name, requirement);
    if (isRecord(node.config)) {
      node.config = Object.fromEntries(Object.entries(node.config).map(([field, value]) => [field, rewritten(value)]));
    }
    if (JSON.stringify([node.name, node.config]) !== before) changed += 1;
  }
  return changed;
}
