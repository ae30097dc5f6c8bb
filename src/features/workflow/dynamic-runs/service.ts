// The way to the service on which helpers work, and how it answers about a run of theirs.

import { type DynamicAgent, type DynamicReport, SERVICE_PATHS } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { YelvoApiClient } from '../../../core/runtime/client.ts';
import type { DynamicRunNeeds } from './needs.ts';

/** For boards and questions about a run; the run itself takes longer. */
const BOARD_TIMEOUT_MS = 10_000;

export function serviceClient({ service }: Pick<DynamicRunNeeds, 'service'>): YelvoApiClient {
  const running = service();
  if (running?.getStatus() !== 'ready') {
    throw new CodedError('SERVICE_NOT_READY', t('后台服务还没就绪，扩编暂时用不了'));
  }
  return new YelvoApiClient({
    baseUrl: running.getBaseUrl(),
    getBearerToken: running.getBearerToken,
    defaultTimeoutMs: BOARD_TIMEOUT_MS,
  });
}

const below = (path: string, runId: string) => `${path}/${encodeURIComponent(runId)}`;

export const statusOf = async (client: YelvoApiClient, runId: string): Promise<Partial<DynamicReport>> =>
  record(await client.getRaw(below(SERVICE_PATHS.workflowStatus, runId)));

/** What its helpers have finished, one after the other. */
export const journalOf = async (client: YelvoApiClient, runId: string): Promise<readonly unknown[]> =>
  list(record(await client.getRaw(below(SERVICE_PATHS.workflowJournal, runId))).journal);

export const cancelOn = async (client: YelvoApiClient, runId: string): Promise<void> =>
  void (await client.postRaw(`${below(SERVICE_PATHS.workflowCancel, runId)}?wait_seconds=0`, {}));

export const agentsOf = (report: { readonly agents?: unknown }): readonly DynamicAgent[] =>
  list(report.agents) as readonly DynamicAgent[];
