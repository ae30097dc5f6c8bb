// Takes over what people have set up in other coding assistants: connectors, personal instructions and command rules. Only
// what a fresh look at their files shows is taken, and each item has a result of its own.

import { readFileSync } from 'node:fs';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import type { Log } from '../../../base/log/log.ts';
import { list } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AssistantScan, ImportItem, ImportResult, ItemResult } from '../../../bridge/requests/assistantImport.ts';
import type { ExecPolicy } from '../../../core/approvals/rules/inForce.ts';
import type { ExecPolicyRule } from '../../../core/approvals/rules/rule.ts';
import type { ConnectorDef } from '../definition/connectorDef.ts';
import { isKnownConnector, type ScanNeeds, scanAssistantConfigs } from './scan.ts';

export interface AssistantImportNeeds extends Pick<ScanNeeds, 'home' | 'appData'> {
  readonly connectors: {
    list(): readonly { readonly def: ConnectorDef }[];
    save(connector: ConnectorDef): unknown;
  };
  readonly execPolicy: Pick<
    ExecPolicy,
    'getExecPolicyState' | 'setExecPolicyState' | 'appendAllowPrefixRule' | 'readEnterprise'
  >;
  readonly globalInstructionsPath: () => string;
  readonly log: Log;
}

const MAX_ITEMS = 500;
const MAX_MESSAGE = 300;
/** Labels text that came from elsewhere. */
const MARKER_PREFIX = '<!-- imported-from: ';

export function scanNow(needs: AssistantImportNeeds): AssistantScan {
  const { localRules, rules } = needs.execPolicy.getExecPolicyState();
  const { home, appData } = needs;
  const existing = {
    connectors: connectorsOf(needs),
    globalInstructions: instructionsOf(needs),
    commandRules: localRules ?? rules,
  };
  return scanAssistantConfigs({ home, appData, existing });
}

function connectorsOf({ connectors, log }: AssistantImportNeeds): readonly ConnectorDef[] {
  try {
    return connectors.list().map(({ def }) => def);
  } catch (error) {
    log.warn('assistant-import', '未能读取已有的连接器', { error: messageOf(error) });
    return [];
  }
}

function instructionsOf({ globalInstructionsPath, log }: AssistantImportNeeds): string {
  try {
    return readIfThere(globalInstructionsPath()) ?? '';
  } catch (error) {
    log.warn('assistant-import', '未能读取个人全局说明', { error: messageOf(error) });
    return '';
  }
}

/** One result for each id, in this order. */
export function importItems(needs: AssistantImportNeeds, wanted: unknown): readonly ItemResult[] {
  const ids = list(wanted)
    .filter((id) => typeof id === 'string')
    .slice(0, MAX_ITEMS);
  const found = new Map(scanNow(needs).items.map((item) => [item.id, item]));
  const results: ItemResult[] = [];
  for (const id of ids) {
    const item = found.get(id);
    const result = item ? importSafely(needs, item) : failed(t('来源配置已变化，请重新扫描'));
    results.push({ id, title: item?.title ?? '', ...result });
  }
  const imported = results.filter(({ status }) => status === 'imported').length;
  const subject = `${imported}/${ids.length}`;
  audit({ actor: 'user', action: 'assistant-import.run', result: 'ok', subject });
  needs.log.info('assistant-import', 'import finished', { imported, requested: ids.length });
  return results;
}

function importSafely(needs: AssistantImportNeeds, item: ImportItem): ImportResult {
  try {
    return importOne(needs, item);
  } catch (error) {
    return failed(userFacingError(error, t('导入失败')).slice(0, MAX_MESSAGE));
  }
}

const failed = (message: string): ImportResult => ({ status: 'failed', message });
const skipped = (message: string): ImportResult => ({ status: 'skipped', message });

export function importOne(needs: AssistantImportNeeds, item: ImportItem): ImportResult {
  const { connector, importable, instructions, reason, rule, sourceLabel } = item;
  if (importable && connector) return addConnector(needs, connector, item);
  if (importable && instructions) return appendInstructions(needs, instructions, sourceLabel);
  if (importable && rule) {
    return rule.decision === 'allow' ? allowPrefix(needs, rule.prefix) : forbidPrefix(needs, rule.prefix, sourceLabel);
  }
  return skipped(reason || t('该项不可导入'));
}

/** Another assistant may have had one of the same name, which has just come. */
export function addConnector(
  { connectors }: Pick<AssistantImportNeeds, 'connectors'>,
  connector: ConnectorDef,
  { note, secretsToFill = [] }: Pick<ImportItem, 'note' | 'secretsToFill'>,
): ImportResult {
  const known = connectors.list().map(({ def }) => def);
  if (isKnownConnector(connector.name, known)) return skipped(t('已有同名的连接器'));
  connectors.save(connector);
  if (secretsToFill.length === 0) return { status: 'imported', ...(note && { message: note }) };
  const message = t('已导入但暂未启用：请在「连接器」里补填 {p0} 后启用', { p0: secretsToFill.join(', ') });
  return { status: 'imported', message: [message, note].filter(Boolean).join(' ') };
}

/** What can't be read now isn't written over: then this fails. */
function appendInstructions(
  { globalInstructionsPath }: AssistantImportNeeds,
  instructions: string,
  sourceLabel: string,
): ImportResult {
  const path = globalInstructionsPath();
  const own = readIfThere(path) ?? '';
  if (own.includes(instructions)) return skipped(t('个人全局说明里已有相同内容'));
  const gap = own === '' ? '' : own.endsWith('\n') ? '\n' : '\n\n';
  // Nothing in the label may end the remark.
  const source = sourceLabel.replaceAll('--', '-');
  writeFileAtomicSync(path, `${own}${gap}${MARKER_PREFIX}${source} -->\n${instructions.trimEnd()}\n`);
  return { status: 'imported' };
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

function allowPrefix({ execPolicy }: AssistantImportNeeds, prefix: readonly string[]): ImportResult {
  const command = prefix.join(' ');
  const answer = execPolicy.appendAllowPrefixRule({ prefix, command, toolName: '', actor: 'user' });
  if (!answer.ok) return failed(answer.message ?? t('导入失败'));
  if (answer.duplicate) return skipped(t('本机已有相同的命令规则'));
  // A person allows scripts as they are then, and nobody has looked at any here.
  return { status: 'imported', message: t('命令要运行脚本时，第一次仍会问你') };
}

function forbidPrefix(
  { execPolicy }: AssistantImportNeeds,
  prefix: readonly string[],
  sourceLabel: string,
): ImportResult {
  const { errors, localRules, rules, rulesLocked, autoReview } = execPolicy.getExecPolicyState();
  if (rulesLocked) return failed(t('命令规则由企业策略管理，不能在本机修改'));
  // What can't be read now may hold bans, and isn't written over.
  const companys = execPolicy.readEnterprise().errors;
  const damage = errors.find((error) => !companys.includes(error));
  if (damage !== undefined) return failed(damage);
  const own = localRules ?? rules;
  const id = `import-deny-${sha256Hex(prefix.join('\0')).slice(0, 12)}`;
  const isThere = (kept: readonly ExecPolicyRule[]) => kept.some((rule) => rule.id === id);
  if (isThere(own)) return skipped(t('本机已有相同的命令规则'));
  const rule: ExecPolicyRule = {
    id,
    pattern: prefix,
    decision: 'forbidden',
    justification: t('从 {p0} 导入', { p0: sourceLabel }),
    match: [prefix.join(' ')],
  };
  const saved = execPolicy.setExecPolicyState({ localRules: [...own, rule], autoReview }, 'user');
  // Other errors may have been there before.
  return isThere(saved.localRules ?? saved.rules) ? { status: 'imported' } : failed(saved.errors[0] ?? t('导入失败'));
}
