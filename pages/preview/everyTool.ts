// A call of each tool in the agent's table, of a connector's, and one for each way in which a call can end.

import { TOOLS, type ToolRow } from '../../agent/contract.ts';
import type { ToolCall } from '../bridge.ts';

/**
 * Builds a list of example tool calls from the agent's own table, so a tool added there appears
 * here by itself. Each input is filled by the kind of value it takes, and each output by what the
 * tool does. A few calls written by hand add a connector's tool and the other endings.
 */
const examples: Readonly<Record<string, string>> = {
  path: '/home/ann/Quorvane/report/summary.md',
  address: 'https://example.com/prices',
  command: 'git status --short',
  other: 'Revenue: 12.84 million',
};
/**
 * Keyed by the table's does field. Writing tools get an empty output, which shows a call that
 * succeeded and said nothing.
 */
const outputs = { reads: 'Revenue: 12.84 million\nRenewals: 91%', writes: '', runs: ' M summary.md', sends: 'Sent.' };

const ownTools = Object.entries<ToolRow>(TOOLS).map(([toolName, { does, inputs }]) => ({
  toolName,
  toolInput: Object.fromEntries(Object.entries(inputs).map(([name, what]) => [name, examples[what]])),
  output: outputs[does],
}));
const command = { toolName: 'terminal', toolInput: { command: 'npm test' } };

/**
 * The defaults come before the spread in the map at the end, so a call's own status wins: 'error'
 * and 'running' stay, and the others, the denied and interrupted ones included, get 'success'. The
 * index makes each id unique.
 */
export const everyToolCall: readonly ToolCall[] = [
  ...ownTools,
  { toolName: 'mcp__crm__find_customer', toolInput: { name: 'ACME' }, output: { city: 'Shanghai' } },
  { ...command, status: 'error' as const, output: '2 failed' },
  { ...command, denied: true as const },
  { ...command, interrupted: true as const, output: '31 passed' },
  { ...command, status: 'running' as const },
].map((call, number) => ({ toolUseId: `every-${number}`, status: 'success', ...call }));
