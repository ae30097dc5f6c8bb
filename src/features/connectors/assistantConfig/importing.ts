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
import type { ExecPolicy } from '../../../core/approvals/rules/inForce.ts';
import type { ExecPolicyRule } from '../../../core/approvals/rules/rule.ts';

/** What the scanner found in another assistant's files. */
export interface ImportItem<Connector> {
  /** The same at every scan, as long as the files are. */
  readonly id: string;
  readonly title: string;
  /** The assistant, such as "Claude Code". */
  readonly sourceLabel: string;
  readonly kind: 'connector' | 'instructions' | 'command-rule';
  readonly importable: boolean;
  /** Why not. */
  readonly reason?: string;
  /** Switched off while secrets are missing. */
  readonly connector?: Connector;
  readonly secretsToFill?: readonly string[];
  readonly instructions?: string;
  readonly rule?: { readonly prefix: readonly string[]; readonly decision: string };
}

export interface Scan<Connector> {
  /** Those that were looked at. */
  readonly files: readonly unknown[];
  readonly items: readonly ImportItem<Connector>[];
}

export interface AssistantImportNeeds<Connector> {
  readonly scanAssistantConfigs: (existing: {
    readonly connectors: readonly Connector[];
    readonly globalInstructions: string;
    readonly commandRules: readonly ExecPolicyRule[];
  }) => Scan<Connector>;
  /** Nothing as long as there are no connectors. */
  readonly connectors: () =>
    | { list(): readonly { readonly def: Connector }[]; save(connector: Connector): unknown }
    | undefined;
  readonly execPolicy: Pick<ExecPolicy, 'getExecPolicyState' | 'setExecPolicyState' | 'appendAllowPrefixRule'>;
  readonly globalInstructionsPath: () => string | undefined;
  readonly log: Log;
}

export interface ImportResult {
  readonly status: 'imported' | 'skipped' | 'failed';
  /** For people. */
  readonly message?: string;
}

export type ItemResult = ImportResult & { readonly id: string; readonly title: string };

const MAX_ITEMS = 500;
const MAX_MESSAGE = 300;
/** Labels text that came from elsewhere. */
const MARKER_PREFIX = '<!-- imported-from: ';

export function scanNow<Connector>(needs: AssistantImportNeeds<Connector>): Scan<Connector> {
  const { localRules, rules } = needs.execPolicy.getExecPolicyState();
  return needs.scanAssistantConfigs({
    connectors: connectorsOf(needs),
    globalInstructions: instructionsOf(needs),
    commandRules: localRules ?? rules,
  });
}

function connectorsOf<Connector>({ connectors, log }: AssistantImportNeeds<Connector>): readonly Connector[] {
  try {
    return (connectors()?.list() ?? []).map(({ def }) => def);
  } catch (error) {
    log.warn('assistant-import', '未能读取已有的连接器', { error: messageOf(error) });
    return [];
  }
}

function instructionsOf<Connector>({ globalInstructionsPath, log }: AssistantImportNeeds<Connector>): string {
  const path = globalInstructionsPath();
  try {
    return (path && readIfThere(path)) || '';
  } catch (error) {
    log.warn('assistant-import', '未能读取个人全局说明', { error: messageOf(error) });
    return '';
  }
}

/** One result for each id, in this order. */
export async function importItems<Connector>(
  needs: AssistantImportNeeds<Connector>,
  wanted: unknown,
): Promise<readonly ItemResult[]> {
  const ids = list(wanted)
    .filter((id) => typeof id === 'string')
    .slice(0, MAX_ITEMS);
  const found = new Map(scanNow(needs).items.map((item) => [item.id, item]));
  const results: ItemResult[] = [];
  for (const id of ids) {
    const item = found.get(id);
    const result = item ? await importSafely(needs, item) : failed(t('来源配置已变化，请重新扫描'));
    results.push({ id, title: item?.title ?? '', ...result });
  }
  const imported = results.filter(({ status }) => status === 'imported').length;
  const subject = `${imported}/${ids.length}`;
  audit({ actor: 'user', action: 'assistant-import.run', result: 'ok', subject });
  needs.log.info('assistant-import', 'import finished', { imported, requested: ids.length });
  return results;
}

async function importSafely<Connector>(
  needs: AssistantImportNeeds<Connector>,
  item: ImportItem<Connector>,
): Promise<ImportResult> {
  try {
    return await importOne(needs, item);
  } catch (error) {
    return failed(userFacingError(error, t('导入失败')).slice(0, MAX_MESSAGE));
  }
}

const failed = (message: string): ImportResult => ({ status: 'failed', message });
const skipped = (message: string): ImportResult => ({ status: 'skipped', message });

export async function importOne<Connector>(
  needs: AssistantImportNeeds<Connector>,
  { kind, importable, reason, connector, secretsToFill = [], instructions, rule, sourceLabel }: ImportItem<Connector>,
): Promise<ImportResult> {
  const refusal = t('该项不可导入');
  if (!importable) return skipped(reason || refusal);
  if (kind === 'connector' && connector) {
    const service = needs.connectors();
    if (!service) return failed(t('连接器服务尚未就绪，请稍后再试'));
    await service.save(connector);
    if (secretsToFill.length === 0) return { status: 'imported' };
    const values = { p0: secretsToFill.join(', ') };
    return { status: 'imported', message: t('已导入但暂未启用：请在「连接器」里补填 {p0} 后启用', values) };
  }
  if (kind === 'instructions' && instructions) return appendInstructions(needs, instructions, sourceLabel);
  if (kind === 'command-rule' && rule) {
    return rule.decision === 'allow' ? allowPrefix(needs, rule.prefix) : forbidPrefix(needs, rule.prefix, sourceLabel);
  }
  return skipped(refusal);
}

/** What can't be read now isn't written over: then this fails. */
function appendInstructions<Connector>(
  { globalInstructionsPath }: AssistantImportNeeds<Connector>,
  instructions: string,
  sourceLabel: string,
): ImportResult {
  const path = globalInstructionsPath();
  if (!path) return failed(t('找不到个人全局说明的位置'));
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

function allowPrefix<Connector>(
  { execPolicy }: AssistantImportNeeds<Connector>,
  prefix: readonly string[],
): ImportResult {
  const command = prefix.join(' ');
  const answer = execPolicy.appendAllowPrefixRule({ prefix, command, toolName: '', actor: 'user' });
  if (!answer.ok) return failed(answer.message ?? t('导入失败'));
  return answer.duplicate ? skipped(t('本机已有相同的命令规则')) : { status: 'imported' };
}

function forbidPrefix<Connector>(
  { execPolicy }: AssistantImportNeeds<Connector>,
  prefix: readonly string[],
  sourceLabel: string,
): ImportResult {
  const { localRules, rules, rulesLocked, autoReview } = execPolicy.getExecPolicyState();
  if (rulesLocked) return failed(t('命令规则由企业策略管理，不能在本机修改'));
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
