// Makes tables of a folder of pictures and spreadsheets, one folder at a time: whoever starts another ends the one that runs.

import { type Loose, list, number, record, text } from '../../base/loose.ts';
import { notBuilt } from '../../base/notBuilt.ts';
import { i18nKey } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../bridge/payloadChecks.ts';
import { broadcast } from '../../bridge/pushes.ts';
import {
  MATERIAL_FILE_TYPES,
  type MaterialFileType,
  type MaterialTableOrder,
  type MaterialTableProgress,
} from '../../bridge/requests/runtimeSettings.ts';
import type { YelvoApiClient } from '../../core/runtime/client.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import type { CommandNeeds } from './register.ts';

export interface MaterialTableJob {
  readonly order: MaterialTableOrder & { readonly fileTypes: readonly MaterialFileType[] };
  readonly client: YelvoApiClient;
  /** Reads the pictures; nothing when no model is set up. */
  readonly provider: string | undefined;
  readonly signal: AbortSignal;
  readonly onProgress: (progress: MaterialTableProgress) => void;
}

export interface MaterialCommandNeeds extends CommandNeeds {
  /** Absent until there is one. */
  readonly buildMaterialTable?: (job: MaterialTableJob) => Promise<Loose>;
  readonly usualProvider: () => Promise<string | undefined>;
  readonly usualModel: () => string | undefined;
  readonly tokenTracker: Pick<TokenTracker, 'record'> | undefined;
}

const SPREADSHEETS: readonly MaterialFileType[] = ['excel', 'csv'];

export function registerMaterialTable({ handle }: Registrar, needs: MaterialCommandNeeds): void {
  const { buildMaterialTable, door, log, usualProvider } = needs;
  let running: AbortController | undefined;

  handle('YELVO_API_MATERIAL_TABLE', async (payload) => {
    validatePayload(payload, 'YELVO_API_MATERIAL_TABLE', { folderPath: 'string' });
    door.ensureAuth();
    const client = door.ensureReady('material-table');
    const wanted = list(payload.fileTypes).map((type) => oneOf(MATERIAL_FILE_TYPES, type));
    const fileTypes = wanted.length > 0 ? wanted : MATERIAL_FILE_TYPES;
    const needVision = fileTypes.some((type) => !SPREADSHEETS.includes(type));
    const provider = (await usualProvider())?.trim() || undefined;
    if (needVision && !provider) {
      log.warn('yelvo-api', '[material-table] 未配置默认模型，无法读图片（去 设置→模型 配一个多模态模型）');
    }
    const chosen = { provider: provider ?? '(none,纯表格无LLM兜底)', needVision };
    log.info('yelvo-api', '[material-table] 选用 provider', chosen);
    if (!buildMaterialTable) return notBuilt(i18nKey('素材整理成表格'));

    running?.abort();
    const own = new AbortController();
    running = own;
    try {
      const result = await buildMaterialTable({
        order: { ...payload, fileTypes },
        client,
        provider,
        signal: own.signal,
        onProgress: (progress) => broadcast('YELVO_API_MATERIAL_TABLE_PROGRESS', progress),
      });
      countTokens(needs, record(result.usage));
      return result;
    } finally {
      if (running === own) running = undefined;
    }
  });
}

function countTokens({ log, tokenTracker, usualModel }: MaterialCommandNeeds, usage: Loose): void {
  const [tokensIn, tokensOut] = [number(usage.tokensIn), number(usage.tokensOut)];
  if (!tokenTracker || (tokensIn === 0 && tokensOut === 0)) return;
  const timestamp = Date.now();
  const model = text(usage.model) || usualModel() || 'unknown';
  const place = { sessionId: `material-table-${timestamp}`, conversationId: 'material-table' };
  tokenTracker.record({ timestamp, roleId: 'material_table', ...place, model, tokensIn, tokensOut, durationMs: 0 });
  log.info('yelvo-api', '[material-table] token 用量已计入', { tokensIn, tokensOut, model });
}
