// What an employee is told of connectors that fit a request. Names and descriptions come from others, so they can't pass for
// the system's words.

import { brandNames } from '../../../base/brand/current.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import type { McpPoolItem, McpStatus } from './pool.ts';
import type { McpRecallHit } from './recall.ts';

const DESCRIPTION_LENGTH = 100;
const NAME_LENGTH = 80;

/**
 * Typed by McpStatus, so a new status doesn't compile until it has a tag. The guidance quotes
 * `configured_not_enabled` word for word, so the two have to change together. The tag of `enabled`
 * isn't printed, since enabled connectors are listed without one.
 */
const statusTag: Readonly<Record<McpStatus, string>> = {
  enabled: 'enabled',
  ready: 'configured_not_enabled',
  needs_auth: 'needs_credentials_or_auth',
  catalog: 'available_in_catalog_needs_setup',
  registry: 'available_in_marketplace_needs_install',
};

/** What the user still has to do. */
function authTag({ oauth, requiredFieldLabels, status }: McpPoolItem): string {
  // Comes before the OAuth check: a ready connector has nothing left to sign in to or fill in,
  // even if it uses OAuth.
  if (status === 'ready') return 'auth=none';
  // Outranks the fields, so a connector with both shows only the sign-in.
  if (oauth) return 'auth=oauth';
  // Labels are made neutral like names and descriptions, as they end up in the same block. Two
  // labels "Key" and "Region" give `auth=fields (Key, Region)`.
  const labels = requiredFieldLabels.map((label) => neutralLine(label, NAME_LENGTH));
  return labels.length > 0 ? `auth=fields (${labels.join(', ')})` : 'auth=none';
}

/** Empty when nothing was picked. */
export function buildMcpFunnelHint({ picks }: { readonly picks: readonly McpRecallHit[] }): string {
  const items = picks.map(({ item }) => item);
  if (items.length === 0) return '';
  const product = brandNames().shortName;
  // Enabled connectors can be called at once, the others must be requested first, so the two get
  // separate lists with different instructions. Each keeps the order of the picks.
  const enabled = items.filter(({ status }) => status === 'enabled');
  const others = items.filter(({ status }) => status !== 'enabled');
  // The id is printed unchanged because the employee has to repeat it exactly in the request line;
  // only the name is neutralized and cut.
  const named = ({ id, name }: McpPoolItem) => `- ${id} (${neutralLine(name, NAME_LENGTH)})`;
  const about = ({ description }: McpPoolItem) => neutralLine(description, DESCRIPTION_LENGTH);
  // The guidance belongs to the second list and is left out when each pick is enabled, as there is
  // nothing to request then. The opening and closing lines mark the whole as one block within the
  // message.
  return [
    '<mcp_recommendations>',
    ...(enabled.length > 0
      ? [
          'Already enabled MCP connectors for this session (tools follow `mcp__<id>__<tool>`; use `tool_search` + `select_tools` if deferred):',
          ...enabled.map((item) => `${named(item)}: ${about(item)}`),
        ]
      : []),
    ...(others.length > 0
      ? [
          `Relevant MCP connectors available in ${product} (NOT yet enabled in this session):`,
          ...others.map(
            (item) =>
              `${named(item)} [${statusTag[item.status]}; ${authTag(item)}]${item.description ? ` — ${about(item)}` : ''}`,
          ),
          guidance(
            product,
            others.some(({ status }) => status === 'ready'),
          ),
        ]
      : []),
    '</mcp_recommendations>',
  ].join('\n');
}

/**
 * The pieces are joined without a separator, so each one but the last must end with its own space.
 * The sentence on automatic enabling appears only with a ready connector in the list; otherwise
 * its place is empty.
 */
const guidance = (product: string, hasReady: boolean) =>
  [
    'Guidance: Use built-in tools (browser/terminal/files) when they already solve the task directly. When this task genuinely needs one of the unavailable MCP connectors above (or the user asks to connect/configure it), explain briefly why it is needed and end your reply with a standalone line `[[connector-request: <id>]]` (exact id from above) before performing partial side effects; ',
    `${product} will automatically enable it or show a secure guided setup card and continue the task. `,
    hasReady
      ? "Connectors marked configured_not_enabled are attached automatically right after your reply, without asking the user: do not say it needs the user's confirmation or that you cannot use it; say in one short sentence that you are enabling it, then end with the request line. "
      : '',
    'The card is the only place the user enters credentials, so the request line replaces any tool call to the connector and any ask for API keys in chat. The status and auth listed above are already verified by the host, so answer from them directly: auth=oauth means the user signs in through the card, auth=fields means the card asks for the listed fields, auth=none needs nothing.',
  ].join('');
