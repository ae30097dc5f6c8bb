// Where steps get their data: which databases, ERP books and internal interfaces a workflow reads, and whether this device
// knows them.

import { list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from './definition.ts';
import type { WorkflowCompileError } from './findings.ts';

export type DataSourceRef =
  | { readonly type: 'db' | 'erp' | 'intranet_api'; readonly name: string }
  | { readonly type: 'knowledge_base' | 'upload' };

/** What this device has. Nothing is said against a kind that isn't listed. */
export interface DataSourceInventory {
  readonly db?: readonly string[];
  /** Databases that were once shared with this account and no longer are. */
  readonly revokedShared?: readonly string[];
  readonly erpConfigured?: boolean;
  readonly intranetApis?: readonly string[];
}

export interface CollectedDataSource {
  readonly nodeId: string;
  readonly nodeName: string;
  /** "invalid" is a connector that isn't written as "db:name", "erp:book" or "intranet_api:name". */
  readonly ref: DataSourceRef | 'invalid';
  readonly raw: unknown;
}

/** Kinds whose data comes from outside the workflow. */
export const EXTERNAL_DATA_SOURCES: ReadonlySet<unknown> = new Set([
  'connector',
  'knowledge',
  'upload',
  'tool',
  'inline',
]);

/** Gives numbers that come from data. */
export function isNumericNode({ type, config }: WorkflowNode): boolean {
  if (config?.involvesData !== true || !(type === 'llm_call' || type === 'multi_agent' || type === 'parallel'))
    return false;
  const { type: form, fields } = record(config.outputSchema);
  const hasNumbers = form === 'number' || list(fields).some((field) => record(field).type === 'number');
  return hasNumbers || list(config.acceptance).length > 0;
}

/** Needs data, but nobody said from where. */
export const lacksDataSource = ({ config }: WorkflowNode): boolean =>
  config?.involvesData === true && typeof record(config.dataSource).kind !== 'string';

const connector = /^(db|erp|intranet_api):(.*)$/;

/** Nothing for data that comes from no source of the company. */
export function parseDataSourceRef(source: unknown): DataSourceRef | 'invalid' | undefined {
  const { kind, ref } = record(source);
  if (kind === 'knowledge') return { type: 'knowledge_base' };
  if (kind === 'upload') return { type: 'upload' };
  if (kind !== 'connector') return undefined;
  const [, type, rest = ''] = connector.exec(String(ref ?? '').trim()) ?? [];
  const name = rest.trim();
  if (type !== 'db' && type !== 'erp' && type !== 'intranet_api') return 'invalid';
  return name === '' && type !== 'erp' ? 'invalid' : { type, name };
}

/** The source that a tool asks, as a step would name it; nothing for one that doesn't read the company's data. */
export function sourceOfTool(toolName: string | undefined, input: unknown): string | undefined {
  if (toolName === 'data.db_query') return `db:${record(input).source ?? ''}`;
  if (toolName === 'data.erp_query') return `erp:${record(input).provider ?? ''}`;
  return undefined;
}

export const collectDataSourceRefs = ({ nodes }: Pick<WorkflowDefinition, 'nodes'>): CollectedDataSource[] =>
  nodes.flatMap((node) => {
    const { toolName, input, dataSource } = node.config ?? {};
    const asked = node.type === 'tool_call' ? sourceOfTool(toolName, input) : undefined;
    const raw = asked === undefined ? dataSource : { kind: 'connector', ref: asked };
    const ref = parseDataSourceRef(raw);
    return ref ? [{ nodeId: node.id, nodeName: nameOf(node), ref, raw }] : [];
  });

/** At most one finding for each source that a step names. */
export const checkDataSources = (
  workflow: Pick<WorkflowDefinition, 'nodes'>,
  inventory: DataSourceInventory,
): WorkflowCompileError[] =>
  collectDataSourceRefs(workflow).flatMap((found) => {
    const fault = faultOf(found, inventory);
    return fault ? [{ nodeId: found.nodeId, level: 'error', category: 'authenticity', ...fault }] : [];
  });

type Fault = Pick<WorkflowCompileError, 'code' | 'message' | 'fix'>;

function faultOf({ ref, raw, nodeName: p0 }: CollectedDataSource, has: DataSourceInventory): Fault | undefined {
  if (ref === 'invalid') {
    return {
      code: 'data_source_ref_invalid',
      message: t('「{p0}」的数据来源写法不对：{p1}', { p0, p1: String(record(raw).ref ?? '') }),
      fix: t('连接器写成 db:数据源名、erp:账套 或 intranet_api:接口名'),
    };
  }
  if (ref.type === 'db' && has.db && !has.db.includes(ref.name)) {
    const values = { p0, p1: ref.name };
    return has.revokedShared?.includes(ref.name)
      ? {
          code: 'data_source_share_revoked',
          message: t('「{p0}」要读的数据库「{p1}」：主账号已撤销对该数据源的共享', values),
          fix: t('请联系主账号重新共享这个数据源，或改用其它数据源'),
        }
      : {
          code: 'data_source_not_found',
          message: t('「{p0}」要读的数据库「{p1}」没有登记', values),
          fix: t('到「企业数据」里添加这个数据源，或改用已登记的数据源'),
        };
  }
  if (ref.type === 'erp' && has.erpConfigured === false) {
    return {
      code: 'data_source_not_found',
      message: t('「{p0}」要读 ERP，但 ERP 还没配置', { p0 }),
      fix: t('到「企业数据」里配置 ERP 连接'),
    };
  }
  if (ref.type === 'intranet_api' && has.intranetApis && !has.intranetApis.includes(ref.name)) {
    return {
      code: 'data_source_not_found',
      message: t('「{p0}」要调的内网接口「{p1}」没有登记', { p0, p1: ref.name }),
      fix: t('先登记这个内网接口，或改用已登记的接口'),
    };
  }
  return undefined;
}
