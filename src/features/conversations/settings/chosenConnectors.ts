// The connectors that somebody picks for a chat: its employee then uses these and no others. Without a choice all are there.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import { DESKTOP_MCP_TOOLSETS, FULL_DESKTOP_TOOLSETS } from '../desktopToolsets.ts';

const MAX_CONNECTORS = 10;
const CONNECTOR_ID = /^[\w.-]{1,64}$/;

/** Fails unless all of them can be used. */
export function validateConnectorIds(requested: unknown, usable: readonly string[]): readonly string[] {
  const isWellFormed =
    Array.isArray(requested) &&
    requested.length <= MAX_CONNECTORS &&
    new Set(requested).size === requested.length &&
    requested.every((id): id is string => typeof id === 'string' && CONNECTOR_ID.test(id));
  if (!isWellFormed) throw new CodedError('INVALID_CONNECTORS', t('最多选择 10 个已授权连接器，且不能重复'));
  if (requested.every((id) => usable.includes(id))) return [...requested];
  throw new CodedError('CONNECTOR_NOT_USABLE', t('所选连接器尚未授权或已停用，请前往连接器管理'));
}

/**
 * The toolsets of a session: `chosen` are the chat's connectors, `wanted` the toolsets of the step that it works on and
 * `picked` that step's own connectors. Nothing where the agent's usual ones do.
 */
export function connectorToolsets(
  chosen: readonly string[] | undefined,
  wanted?: readonly string[],
  picked: readonly string[] = [],
): readonly string[] | undefined {
  const ofStep = picked.map(toolsetOf);
  if (!chosen || wanted?.length === 0 || wanted?.every((name) => ofStep.includes(name))) return wanted;
  const hasOwn = wanted && !wanted.some((name) => name === 'all' || name === '*');
  const base = hasOwn ? wanted.filter((name) => !name.startsWith('mcp-')) : FULL_DESKTOP_TOOLSETS;
  return [...new Set([...base, ...DESKTOP_MCP_TOOLSETS, ...chosen.map(toolsetOf), ...ofStep])];
}

const toolsetOf = (id: string): string => `mcp-${id}`;
