// Who decides whether an AI employee's action may run: the rules, and the gate at which people are asked.

import { t } from '../../base/texts/translate.ts';
import { ChosenMode } from '../../core/approvals/chosenMode.ts';
import { registerApprovalCommands } from '../../core/approvals/gate/commands.ts';
import { ApprovalGate } from '../../core/approvals/gate/gate.ts';
import { ApprovalEngine } from '../../core/approvals/ruleEngine.ts';
import { ExecPolicy } from '../../core/approvals/rules/inForce.ts';
import { UnattendedPolicy } from '../../core/approvals/unattended.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export type ApprovalNeeds = RuntimeNeeds & Pick<Connectors, 'connectors'>;

export function openApprovals({ connectors, desktop, handlers, scope, settings }: ApprovalNeeds) {
  const engine = new ApprovalEngine(undefined, scope.deviceRoot());
  const chosenMode = new ChosenMode(scope, engine, settings.company);
  const unattended = new UnattendedPolicy(scope);
  const execPolicy = new ExecPolicy({
    scope,
    governance: settings.governance,
    onDamaged: (errors) => {
      desktop.log.warn('approval', 'The command rules have mistakes', { errors });
      void desktop.host.notify({ title: t('命令规则有问题'), body: errors.join('\n') });
    },
  });
  engine.setExecPolicyProvider(() => execPolicy.rulesEverywhere());
  const readOnlyPaths = () => settings.governance.getReadOnlySubpaths();
  engine.setReadOnlyPathsProvider(readOnlyPaths);
  const gate = new ApprovalGate();
  gate.configureApprovalGate({
    conversationMode: () => chosenMode.mode(),
    ownFolder: scope.deviceRoot(),
    readOnlyPaths,
    getRules: (cwd) => execPolicy.getExecPolicyRules(cwd),
    isEnterpriseRule: (rule) => execPolicy.isEnterpriseExecRule(rule),
    mayAddRules: () => execPolicy.mayAddRules(),
    appendPrefixRule: (request) => execPolicy.appendAllowPrefixRule(request),
    toolPolicy: (toolName) => connectors.callPolicy(toolName),
    allowConnectorToolAlways: ({ id, tool }, actor) => connectors.setToolApproval(id, tool, 'auto', actor),
  });
  const approvals = { gate, engine, chosenMode, unattended, execPolicy };
  registerApprovalCommands(handlers, approvals);
  return approvals;
}
