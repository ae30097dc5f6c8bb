// Cards under replies for what an employee still lacks. Conversations come before connectors and skills can be had: until
// `setUpBy` brings the cards, an employee gets nothing for its requests.

import { t } from '../../base/texts/translate.ts';
import { resolveAgentPython } from '../../core/engines/launch/python.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { listConnectorCatalog } from '../../features/connectors/catalog/catalog.ts';
import { readConnectorCatalog } from '../../features/connectors/catalog/runtimes.ts';
import type { McpFunnel } from '../../features/connectors/routing/funnel.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import type { ConnectorSetup, SkillSetup } from '../../features/conversations/turns/questions/setUp.ts';
import { createDependencyServices, type StepServices } from '../../features/runs/dependencies/services.ts';
import { ConnectorCards } from '../../features/set-up/connectorCards.ts';
import { installPythonPackage } from '../../features/set-up/requirements/python.ts';
import { type SkillCardNeeds, SkillCards } from '../../features/set-up/skillCards.ts';
import type { CompanyData } from './companyData.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface SetUpCards {
  readonly connectorCards: ConnectorCards;
  readonly skillCards: SkillCards;
}

/**
 * Both setups close over `cards` and look at it on each call, not when they are made. So they can
 * be handed out early, and one call of `setUpBy` switches all of them over at once.
 */
export function openSetUp() {
  let cards: SetUpCards | undefined;
  const nothing = { kind: 'none' } as const;
  const connectorSetup: ConnectorSetup = {
    processChatConnectorRequests: async (request) =>
      cards?.connectorCards.processChatConnectorRequests(request) ?? nothing,
    // Without cards the reply keeps its text as it is, in the same shape as an answer with cards.
    resolveReplyConnectorCards: (text) => cards?.connectorCards.resolveReplyConnectorCards(text) ?? { text },
    handlePendingMcpElicitation: async (...answer) =>
      cards?.connectorCards.handlePendingMcpElicitation(...answer) ?? null,
    // Clears the skill side as well, though the name speaks of MCP only: `skillSetup` below has no
    // clearing of its own, so a conversation's skill cards are forgotten here.
    clearConversationMcpState(conversationId) {
      cards?.connectorCards.clearConversationMcpState(conversationId);
      cards?.skillCards.forget(conversationId);
    },
  };
  const skillSetup: SkillSetup = {
    processChatSkillSetup: async (request) => cards?.skillCards.processChatSkillSetup(request) ?? nothing,
    handlePendingSkillElicitation: async (...answer) =>
      cards?.skillCards.handlePendingSkillElicitation(...answer) ?? null,
  };
  return {
    connectorSetup,
    skillSetup,
    // An empty set, not undefined, while there are no cards: callers can ask `has` without a
    // check.
    declinedConnectors: (conversationId: string): ReadonlySet<string> =>
      cards?.connectorCards.getDeclinedConnectors(conversationId) ?? new Set(),
    // A later call replaces the cards given before; state held by the earlier ones is not carried
    // over.
    setUpBy: (given: SetUpCards) => {
      cards = given;
    },
  };
}

export interface SetUpCardNeeds
  extends RuntimeNeeds,
    Pick<Connectors, 'connectors' | 'connectorRegistry'>,
    Omit<SkillCardNeeds, 'services'> {
  readonly agentHome: () => string;
  readonly companyData: CompanyData;
  readonly conversations: { readonly conversations: ConversationStore };
  readonly mcpFunnel: Pick<McpFunnel, 'clearMcpFunnelCache'>;
  readonly yelvoApiProc: YelvoApiProc | null;
}

/** `dependencyServices` are for whoever else looks for what work lacks. */
export function openSetUpCards(needs: SetUpCardNeeds): SetUpCards & { readonly dependencyServices: StepServices } {
  const { companyData, connectorRegistry, connectors, conversations, desktop, mcpFunnel, scope, yelvoApiProc } = needs;
  const { installation, log } = desktop;
  // Order matters in this object: members of `companyData` win over those of the same name in
  // `needs`, and the ones written out below win over both.
  const dependencyServices = createDependencyServices({
    ...needs,
    ...companyData,
    catalog: () => listConnectorCatalog(t),
    registry: connectorRegistry,
    programs: () => readConnectorCatalog().runtime,
    // Null is passed on when there is no service, so whoever calls this has to reckon with it.
    dataService: () => yelvoApiProc,
    // Python is looked up at each installation, not at the start. If none can be resolved, the
    // promise rejects before anything is installed.
    installPython: async (spec) => installPythonPackage(await resolveAgentPython(installation), spec, log),
  });
  const { offers, programs } = dependencyServices;
  // Gets the same `offers` and `programs` that the skill cards reach through `services`, so both
  // kinds of cards judge by one set of services.
  const connectorCards = new ConnectorCards({
    ...{ connectors, offers, programs },
    conversations: conversations.conversations,
    clearMcpFunnelCache: () => mcpFunnel.clearMcpFunnelCache(),
  });
  // `services` comes after the spread, so the ones made above are used even if `needs` should
  // carry a member of that name.
  const skillCards = new SkillCards({ ...needs, services: dependencyServices });
  // Both cards outlive a change of account, so what they remember of the former one has to be
  // dropped here.
  scope.onAccountKeyChange(() => {
    connectorCards.forgetAccount();
    skillCards.forgetAccount();
  });
  return { connectorCards, skillCards, dependencyServices };
}
