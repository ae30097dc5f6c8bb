// Connectors stand before any agent starts, since agents get their secrets. Pages are answered once models are there.

import { homedir } from 'node:os';
import { messageOf } from '../../base/errors/messageOf.ts';
import { ConnectorSecretStore } from '../../core/accounts/secretStore.ts';
import type { ModelChanges } from '../../core/engines/modelChange.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import { registerAssistantImportHandlers } from '../../features/connectors/assistantConfig/register.ts';
import { ConnectorsService } from '../../features/connectors/connectorsService.ts';
import { ConnectorRecords } from '../../features/connectors/records.ts';
import { registerConnectors } from '../../features/connectors/register.ts';
import { withdrawnBy } from '../../features/connectors/registry/blocked.ts';
import { readMcpBlocklist } from '../../features/connectors/safety/blocklist.ts';
import { checkMcpLaunch } from '../../features/connectors/safety/launch.ts';
import { McpPackageGuard } from '../../features/connectors/safety/packageGuard/packageGuard.ts';
import { toolPoisonRule } from '../../features/connectors/safety/toolTexts.ts';
import { ConnectorSignIn } from '../../features/connectors/signIn.ts';
import { type DescriptionModel, ToolDescriptions } from '../../features/connectors/toolDescriptions.ts';
import { installUvxShim } from '../../features/connectors/uvxShim.ts';
import type { Instructions } from '../../features/conversations/context/instructions.ts';
import { digestsIn, readSkillBlocklist } from '../../features/skills/scanner/blocklist.ts';
import { skillCacheFolder } from '../../features/skills/sync/sync.ts';
import type { openApprovals } from './approvals.ts';
import { openConnectorRegistry } from './connectorMarket.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

type ApplyChange = ModelChanges['applyModelRuntimeChange'];

export type Connectors = ReturnType<typeof openConnectors>;

/**
 * Opens in an order that later steps depend on: secrets, package guard, registry, then the service
 * that uses all three. What isn't there yet, the way to tell agents of a change, is handed in
 * later through applyConnectorsBy.
 */
export function openConnectors(needs: RuntimeNeeds & { readonly agentHome: () => string }) {
  const { agentHome, desktop, scope, sealedFields, settings } = needs;
  const { governance } = settings;
  // Before models are there, no agent runs that would have to learn of a change.
  let applyChange: ApplyChange | undefined;
  // A failure here costs only the shim. It is logged, and the other connectors open as usual.
  try {
    installUvxShim(scope.devicePath('runtimes', 'uvx'));
  } catch (error) {
    desktop.log.warn('connectors', 'uvx cannot be put into the path', { error: messageOf(error) });
  }
  const connectorSecrets = new ConnectorSecretStore(scope, 'connectors/secrets.json', sealedFields);
  // There the keepers of the skill repository also bar connectors.
  const repository = () => skillCacheFolder(scope);
  // A function, because skillCacheFolder asks the scope each time.
  const packageGuard = new McpPackageGuard({
    log: desktop.log,
    // The skill blocklist is read again whenever the guard asks for the barred digests, so a newly
    // synced list counts without a restart.
    barredDigests: async () => digestsIn(await readSkillBlocklist(repository())),
  });
  // Started but not awaited, so that opening goes on. The catch makes the promise resolve even
  // after a failure, which connectorGuard relies on: its await ends either way and never rejects.
  const guardStarted = packageGuard.start().catch((error) => {
    const message = 'failed to start; MCP packages are not scanned this time';
    desktop.log.warn('mcp-package-guard', message, { error: messageOf(error) });
  });
  // `connectors` is declared only below. That works because the arrow is called later, when the
  // registry reports servers; a call during this statement would throw.
  const connectorRegistry = openConnectorRegistry(needs, () => connectors);
  const isWithdrawn = withdrawnBy(connectorRegistry);
  const connectors: ConnectorsService = new ConnectorsService({
    agentHome,
    records: new ConnectorRecords(scope),
    secrets: connectorSecrets,
    governance,
    // The blocklist is read at each check and not kept, and isWithdrawn asks the registry made
    // above. A launch is so judged by both as they stand at that moment.
    checkLaunch: (def) => checkMcpLaunch(def, { blocklist: readMcpBlocklist(repository()), isWithdrawn }),
    toolPoisonRule,
    packageGuard,
    // With it comes the protocol's library, which nobody needs before.
    testConnector: async (def, options) =>
      (await import('../../features/connectors/tester.ts')).testConnector(def, options),
    // Before applyConnectorsBy was called, applyChange is undefined and this does nothing.
    applyToAgents: async () =>
      applyChange?.('connectors', { force: true, syncInboundConfig: false, restartImGateway: false }),
    log: desktop.log,
  });
  const enforce = () => {
    // enforce runs at the start and inside governance's change event. Caught here, an error
    // neither stops the opening nor reaches whoever changed the policy.
    try {
      connectors.enforceGovernance();
    } catch (error) {
      desktop.log.warn('connectors', 'connector governance sync failed', { error: messageOf(error) });
    }
  };
  // onChange tells only of later changes, so what already holds has to be enforced once by hand.
  enforce();
  governance.onChange(enforce);
  // Takes a moment, which the start has while the window opens.
  setImmediate(() => connectors.disableUnsafe());
  return {
    connectors,
    connectorRegistry,
    connectorSecrets,
    /** What installers of connectors are told. Agents wait for it. */
    connectorGuard: async () => {
      // Waits until the guard has started or failed to. Agents launched earlier would get an
      // environment from a guard that isn't ready.
      await guardStarted;
      // A function and not the environment itself: childEnv is asked again for each use.
      return () => packageGuard.childEnv();
    },
    // To be called once models are there. From then on applyToAgents reaches running agents;
    // calling it again replaces the former function.
    applyConnectorsBy: (apply: ApplyChange) => {
      applyChange = apply;
    },
  };
}

export interface ConnectorCommandNeeds extends RuntimeNeeds, Pick<Connectors, 'connectors'> {
  readonly approvals: Pick<ReturnType<typeof openApprovals>, 'execPolicy'>;
  readonly conversations: { readonly instructions: Pick<Instructions, 'globalInstructionsPath'> };
  readonly modelCalls: LlmNeeds;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'isReady'>;
}

/**
 * Five and a half minutes, much longer than the one minute for descriptions below, since a person
 * may have to act during a sign-in.
 */
const SIGN_IN_TIMEOUT_MS = 330_000;
const DESCRIPTION_TIMEOUT_MS = 60_000;

/**
 * Needs openConnectors to have run, as it works on its service. It opens the sign-in and the
 * translated tool descriptions and registers the handlers for both, then those that import from
 * other assistants.
 */
export function answerConnectors(needs: ConnectorCommandNeeds): void {
  const { connectors, desktop, handlers, modelCalls, scope, yelvoApiBridge } = needs;
  const signIn = new ConnectorSignIn({
    connectors,
    askAgent: (prompt) => llmOnce(modelCalls, { purpose: 'connector-oauth', prompt, timeoutMs: SIGN_IN_TIMEOUT_MS }),
    openPage: (url) => desktop.host.system.openAddress(url),
  });
  // The question is spread first, so the fixed fields after it win if both name the same one. A
  // question can't choose its own tier or time limit.
  const translate: DescriptionModel = (question) =>
    llmOnce(modelCalls, {
      ...question,
      purpose: 'connector-tool-desc-translate',
      via: 'agent-api',
      tier: 'economy',
      plainCompletion: true,
      jsonObject: true,
      temperature: 0.1,
      timeoutMs: DESCRIPTION_TIMEOUT_MS,
    });
  // The account's path is settled when this runs, so each ToolDescriptions belongs to one
  // account's file for good.
  const open = () =>
    new ToolDescriptions({
      file: scope.accountPath('connectors/descriptions.json'),
      // Asked anew each time: while the bridge isn't ready there is no model, and ToolDescriptions
      // has to do without one.
      model: () => (yelvoApiBridge.isReady() ? translate : undefined),
      log: desktop.log,
    });
  let descriptions = open();
  // After a change of account the old object would go on with the former account's file, so it is
  // replaced.
  scope.onAccountKeyChange(() => {
    descriptions = open();
  });
  // The arrow reads `descriptions` at each call. Passing the method of the present object would
  // tie the pages to the account of the start.
  registerConnectors(handlers, connectors, signIn, { translate: (texts) => descriptions.translate(texts) });
  registerAssistantImportHandlers(handlers, {
    home: homedir(),
    appData: process.env.APPDATA,
    connectors,
    execPolicy: needs.approvals.execPolicy,
    globalInstructionsPath: () => needs.conversations.instructions.globalInstructionsPath(),
    log: desktop.log,
  });
}
