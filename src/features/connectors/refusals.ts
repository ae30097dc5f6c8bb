// Why a change of a connector is refused, in sentences for people.

import { CodedError } from '../../base/codedError.ts';
import { sanitizeMcpComponent } from '../../base/connectorToolNames.ts';
import { t } from '../../base/texts/translate.ts';
import type { ToolAccess } from '../../bridge/requests/connectors.ts';
import { type ConnectorApproval, type ConnectorDef, WRONG_APPROVAL } from './definition/connectorDef.ts';
import { isConnectorApproval, isToolAccess, isToolName } from './definition/toolAccess.ts';
import { type Stored, userDefinition } from './persist.ts';

/** A rule that a connector breaks, and the sentence for people. */
export interface SafetyFinding {
  readonly rule: string;
  readonly reason: string;
}

/**
 * For wrong input of any kind, under one code; the message alone tells the cases apart.
 */
const invalid = (message: string) => new CodedError('INVALID_CONNECTOR', message);
export const unknownConnector = (id: string) =>
  new CodedError('UNKNOWN_CONNECTOR', t('连接器不存在：{p0}', { p0: id }));

/**
 * Gives the sentence and throws nothing, so the caller decides what becomes of it. An empty name
 * gives way to the id.
 */
export const refusedLaunch = ({ id, name }: ConnectorDef, { reason }: SafetyFinding): string =>
  t('连接器「{p0}」未通过安全检查，已拒绝：{p1}', { p0: name || id, p1: reason });

export function existing(id: string, stored: Stored): ConnectorDef {
  // Reserved ids and entries that are no connector have no definition either, so they are refused
  // as unknown just like missing ones.
  const def = userDefinition(id, stored);
  if (!def) throw unknownConnector(id);
  return def;
}

/** Otherwise nobody could tell whose tool a call means. */
export function assertOwnPrefix(id: string, others: readonly string[]): void {
  const prefix = sanitizeMcpComponent(id);
  // `others` may contain the id itself, which is passed over; otherwise saving an existing
  // connector again would clash with itself.
  const alike = others.find((other) => other !== id && sanitizeMcpComponent(other) === prefix);
  if (alike === undefined) return;
  const values = { p0: id, p1: alike };
  const message = t('连接器 ID「{p0}」与已有的「{p1}」在工具名里会变成同一个前缀，请换一个 ID', values);
  throw new CodedError('CONNECTOR_ID_TAKEN', message);
}

export function checkedLevel(approval: unknown): ConnectorApproval {
  // A missing level is refused as well; no default takes its place.
  if (!isConnectorApproval(approval)) throw invalid(WRONG_APPROVAL());
  return approval;
}

export function checkedTool(tool: string): string {
  // Trimmed before the check, so the limit on length applies to the name that is returned. Callers
  // must go on with that one, not with their own.
  const name = tool.trim();
  if (!isToolName(name)) throw invalid(t('工具名无效'));
  return name;
}

/** Nothing takes the mark away. */
export function checkedAccess(access: unknown): ToolAccess | undefined {
  // `null` stands for no mark and comes out as undefined. An undefined input is refused, so
  // leaving the value out can't remove a mark by accident.
  if (access !== null && !isToolAccess(access)) throw invalid(t('读写标记只能是 read / write'));
  return access ?? undefined;
}
