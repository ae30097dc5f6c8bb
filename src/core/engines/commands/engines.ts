// What pages ask of the engines: which there are, how they are, and which one is used.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { Gets, Sent } from '../../../bridge/requests/index.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import type { CompanyRules } from '../../accounts/companyRules.ts';
import { isClaudeCodeActuallyInstalled } from '../outside/claudeCode.ts';
import type { EngineRegistry } from '../registry.ts';

export interface EngineCommandNeeds {
  readonly engineRegistry: EngineRegistry;
  readonly appConfig: AppConfig;
  readonly company: Pick<CompanyRules, 'refusedChanges'>;
  /** Fails when it can't be saved. */
  readonly writeUserConfigOverrides: () => void;
  readonly log: Log;
  /** The engine that was used before knows what was said; the new one doesn't. */
  readonly onEngineChange: () => void;
}

export function registerEngineHandlers({ handle }: Registrar, needs: EngineCommandNeeds): void {
  const { engineRegistry } = needs;
  handle('ENGINE_LIST', async () => {
    await Promise.allSettled(engineRegistry.getAll().map(({ engineId }) => engineRegistry.checkHealth(engineId)));
    return engineRegistry.list();
  });
  handle('ENGINE_GET_ACTIVE', () => {
    const engine = engineRegistry.get(engineRegistry.getActiveId() ?? '');
    if (!engine) return null;
    const { engineId, displayName, capabilities } = engine;
    return { engineId, displayName, capabilities };
  });
  handle('ENGINE_SET_ACTIVE', (payload) => setActiveEngine(needs, payload));
  handle('ENGINE_HEALTH', (payload) => {
    validatePayload(payload, 'ENGINE_HEALTH', { engineId: 'string' });
    return engineRegistry.checkHealth(payload.engineId);
  });
  handle('CLAUDE_CODE_STATUS', () => ({ installed: isClaudeCodeActuallyInstalled() }));
  handle('ENGINE_GET_UI_COMPONENTS', ({ engineId }) => {
    try {
      return engineRegistry.get(text(engineId) || (engineRegistry.getActiveId() ?? ''))?.getUIComponents?.() ?? [];
    } catch {
      // The window does without them.
      return [];
    }
  });
}

/** Holds from the next message on, and after a restart. */
export function setActiveEngine(
  { engineRegistry, appConfig, company, writeUserConfigOverrides, log, onEngineChange }: EngineCommandNeeds,
  payload: Sent<'ENGINE_SET_ACTIVE'>,
): Gets<'ENGINE_SET_ACTIVE'> {
  validatePayload(payload, 'ENGINE_SET_ACTIVE', { engineId: 'string' });
  const { engineId } = payload;
  const engine = engineRegistry.get(engineId);
  if (!engine) throw new CodedError('ENGINE_UNAVAILABLE', t('所选引擎暂不可用'));
  const { displayName, kind = 'agent' } = engine;
  if (kind !== 'agent') {
    log.warn('engine', `拒绝把 llm-provider 类引擎设为 active：${engineId}（应在通道/brain 维度配置）`);
    const message = t('{p0} 是 LLM 通道，不能作为 Agent 引擎。请改在 AI 模型 → 通道里配置或使用免费通道桥接。', {
      p0: displayName,
    });
    throw new CodedError('ENGINE_NOT_AGENT', message);
  }
  const engines = { ...appConfig.engines, default: engineId };
  if (company.refusedChanges(appConfig, { ...appConfig, engines }).length > 0) {
    throw new CodedError('GOVERNANCE_LOCKED', t('该设置由企业策略管理，不能在本机修改'));
  }
  const previous = engineRegistry.getActiveId();
  engineRegistry.setActive(engineId);
  appConfig.engines = engines;
  try {
    writeUserConfigOverrides();
  } catch (error) {
    log.warn('engine', '活跃引擎已切换但持久化失败（下次启动会回退）', { engineId, error: messageOf(error) });
  }
  log.audit('engine', '活跃引擎已切换', { from: previous, to: engineId, displayName });
  if (previous !== engineId) onEngineChange();
  return { ok: true, engineId, previous };
}
