// Who decides whether an AI employee's action may run: the rules, and the gate at which people are asked.

import { ChosenMode } from '../../core/approvals/chosenMode.ts';
import { registerApprovalCommands } from '../../core/approvals/gate/commands.ts';
import { ApprovalGate } from '../../core/approvals/gate/gate.ts';
import { ApprovalEngine } from '../../core/approvals/ruleEngine.ts';
import { UnattendedPolicy } from '../../core/approvals/unattended.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export function openApprovals({ handlers, scope }: RuntimeNeeds) {
  const engine = new ApprovalEngine(undefined, scope.deviceRoot());
  const chosenMode = new ChosenMode(scope, engine);
  const unattended = new UnattendedPolicy(scope);
  const gate = new ApprovalGate();
  gate.configureApprovalGate({ conversationMode: () => chosenMode.mode(), ownFolder: scope.deviceRoot() });
  const approvals = { gate, engine, chosenMode, unattended };
  registerApprovalCommands(handlers, approvals);
  return approvals;
}
