// The tools by which a step reads the company's data.

import { t } from '../../../base/texts/translate.ts';
import type { DataFetchResult, DataFetchToolName } from '../../../core/company-data/fetchResult.ts';
import { type DataFetchNeeds, runDataFetchTool } from '../../../core/company-data/fetchTool.ts';
import type { WorkflowTool, WorkflowTools } from './register.ts';

/**
 * Counted in characters from the start of the checksum; a shorter one is shown whole.
 */
const SHOWN_CHECKSUM = 12;

export function registerDataFetchTools(tools: Pick<WorkflowTools, 'register'>, needs: DataFetchNeeds): void {
  for (const name of ['data.db_query', 'data.erp_query'] as const) tools.register(name, dataFetchTool(needs, name));
}

/**
 * `runToolStep` hands `access` to the gate, and because of `takesMasked` it passes the input on
 * still masked, so `runDataFetchTool` has to cope with masked values.
 */
const dataFetchTool = (needs: DataFetchNeeds, name: DataFetchToolName): WorkflowTool => ({
  access: 'read',
  takesMasked: true,
  run: (input, { nodeId, runId }) => runDataFetchTool(needs, name, input, { via: 'workflow', runId, nodeId }),
  describe: (result) => {
    // The cast holds because `runToolStep` passes in just what `run` resolved to.
    const { checksum, rowCount, source } = result as DataFetchResult;
    return t('已取数：{p0}，{p1} 行（校验和 {p2}）', {
      p0: source,
      p1: rowCount,
      p2: checksum.slice(0, SHOWN_CHECKSUM),
    });
  },
});
