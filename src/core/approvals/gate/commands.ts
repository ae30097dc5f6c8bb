// What windows ask and tell about approvals: pending requests and their answers, the rule engine's queue, the chosen mode
// and the actions allowed to unattended jobs.

import { list, text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../../bridge/payloadChecks.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import { ALL_CONVERSATION_MODES, AUTOMATION_LEVELS } from '../../../bridge/vocabulary/approvals.ts';
import type { ChosenMode } from '../chosenMode.ts';
import type { ApprovalEngine } from '../ruleEngine.ts';
import type { UnattendedPolicy } from '../unattended.ts';
import type { ApprovalGate } from './gate.ts';

export interface ApprovalCommandNeeds {
  readonly gate: ApprovalGate;
  readonly engine: ApprovalEngine;
  readonly chosenMode: ChosenMode;
  readonly unattended: UnattendedPolicy;
}

/**
 * All three go out under one push name, so the payload carries the event's name for windows to
 * tell them apart.
 */
const QUEUE_EVENTS = ['approval:pending', 'approval:approved', 'approval:rejected'] as const;

/**
 * Binds each command to the object that owns its state; nothing is kept here. What comes from a
 * page is checked or turned into text before it reaches the engine or a setting.
 */
export function registerApprovalCommands({ handle }: Registrar, needs: ApprovalCommandNeeds): void {
  const { gate, engine, chosenMode, unattended } = needs;

  handle('APPROVAL_LIST_PENDING', () => gate.listPendingApprovals());
  // The answer is passed on whole, because the gate takes either a decision or the older approved
  // flag, with a reason and a prefix beside it.
  handle('APPROVAL_RESPOND', (answer) => gate.respondApproval(answer));
  handle('APPROVAL_AUTO_RELEASE_HOLD', ({ id }) => ({ ok: gate.holdApprovalAutoRelease(text(id)) }));

  handle('APPROVAL_PENDING', () => engine.getPending());
  // When the engine gives nothing back for the id, the page gets ok: false instead of an error.
  handle('APPROVAL_APPROVE', ({ id }) => ({ ok: engine.approve(text(id), 'user') !== undefined }));
  handle('APPROVAL_REJECT', ({ id }) => ({ ok: engine.reject(text(id), 'user') !== undefined }));
  for (const event of QUEUE_EVENTS) engine.on(event, (request) => broadcast('APPROVAL_EVENT', { event, request }));

  handle('APPROVAL_GET_MODE', () => chosenMode.mode());
  handle('APPROVAL_SET_MODE', (payload) => {
    // An unknown word is refused here with UNKNOWN_CHOICE, before setMode runs, so the mode in
    // force stays as it was.
    const mode = oneOf(ALL_CONVERSATION_MODES, payload.mode);
    chosenMode.setMode(mode);
    return mode;
  });
  handle('APPROVAL_GET_AUTOMATION_LEVEL', () => chosenMode.level());
  handle('APPROVAL_SET_AUTOMATION_LEVEL', (payload) => {
    const level = oneOf(AUTOMATION_LEVELS, payload.level);
    chosenMode.setLevel(level);
    return level;
  });

  handle('APPROVAL_UNATTENDED_GET', () => unattended.preauthorized());
  handle('APPROVAL_UNATTENDED_SET', (payload) => {
    // A missing list is refused before anything is saved; otherwise an empty payload could pass
    // for an empty list.
    validatePayload(payload, 'APPROVAL_UNATTENDED_SET', { preauthorized: 'object' });
    unattended.save(list(payload.preauthorized));
    // The page gets the list as the policy now reports it, not an echo of what it sent.
    return unattended.preauthorized();
  });
}
