// What windows ask and tell about approvals: pending requests and their answers, the rule engine's queue, the chosen mode
// and the actions allowed to unattended jobs.

import { broadcastToRenderers } from '../../../base/broadcast.ts';
import { CodedError } from '../../../base/codedError.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { IPC_CHANNELS } from '../../../bridge/channels/index.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { ChosenMode } from '../chosenMode.ts';
import { isAutomationLevel, isConversationMode } from '../modes.ts';
import type { ApprovalEngine, EngineApproval } from '../ruleEngine.ts';
import type { UnattendedPolicy } from '../unattended.ts';
import type { ApprovalGate } from './gate.ts';

export interface ApprovalCommandNeeds {
  readonly gate: ApprovalGate;
  readonly engine: ApprovalEngine;
  readonly chosenMode: ChosenMode;
  readonly unattended: UnattendedPolicy;
}

const QUEUE_EVENTS = ['approval:pending', 'approval:approved', 'approval:rejected'] as const;

export function registerApprovalCommands(registrar: Registrar, needs: ApprovalCommandNeeds): void {
  const { gate, engine, chosenMode, unattended } = needs;
  const answer = (name: keyof typeof IPC_CHANNELS, run: (payload: unknown) => unknown) =>
    registrar.handle(IPC_CHANNELS[name], (_from, payload) => run(payload));

  answer('APPROVAL_LIST_PENDING', () => gate.listPendingApprovals());
  answer('APPROVAL_RESPOND', (payload) => gate.respondApproval(payload));
  answer('APPROVAL_AUTO_RELEASE_HOLD', (payload) => ({ ok: gate.holdApprovalAutoRelease(idOf(payload)) }));

  answer('APPROVAL_PENDING', () => engine.getPending());
  answer('APPROVAL_APPROVE', (payload) => ({ ok: engine.approve(idOf(payload), 'user') !== undefined }));
  answer('APPROVAL_REJECT', (payload) => ({ ok: engine.reject(idOf(payload), 'user') !== undefined }));
  for (const event of QUEUE_EVENTS) {
    engine.on(event, (request: EngineApproval) =>
      broadcastToRenderers(IPC_CHANNELS.APPROVAL_EVENT, { event, request }),
    );
  }

  answer('APPROVAL_GET_MODE', () => chosenMode.mode());
  answer('APPROVAL_SET_MODE', (payload) => {
    const { mode } = record(payload);
    if (!isConversationMode(mode)) throw new CodedError('UNKNOWN_MODE', t('没有这种权限模式'));
    chosenMode.setMode(mode);
    return mode;
  });
  answer('APPROVAL_GET_AUTOMATION_LEVEL', () => chosenMode.level());
  answer('APPROVAL_SET_AUTOMATION_LEVEL', (payload) => {
    const { level } = record(payload);
    if (!isAutomationLevel(level)) throw new CodedError('UNKNOWN_AUTOMATION_LEVEL', t('没有这种自动化级别'));
    chosenMode.setLevel(level);
    return level;
  });

  answer('APPROVAL_UNATTENDED_GET', () => unattended.preauthorized());
  answer('APPROVAL_UNATTENDED_SET', (payload) => {
    validatePayload(payload, 'APPROVAL_UNATTENDED_SET', { preauthorized: 'object' });
    unattended.save(list(payload.preauthorized));
    return unattended.preauthorized();
  });
}

const idOf = (payload: unknown): string => text(record(payload).id);
