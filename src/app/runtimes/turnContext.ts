// What holds for the turns of conversations, what each of them carries beside the user's message, and the road to the agents
// that answer them.

import { homedir } from 'node:os';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { resolveSessionProvider } from '../../core/engines/provider.ts';
import type { ResolvedBrain } from '../../core/models/settings/brain.ts';
import { ComingTurns } from '../../features/conversations/context/comingTurns.ts';
import { ConversationHooks } from '../../features/conversations/context/hooks.ts';
import { Instructions } from '../../features/conversations/context/instructions.ts';
import {
  conversationTurnContext,
  type TurnContextNeeds as TurnContextOptions,
} from '../../features/conversations/context/turnContext.ts';
import { Lineage } from '../../features/conversations/lineage.ts';
import { OutputCaps } from '../../features/conversations/settings/outputCap.ts';
import { RuntimeState, type RuntimeStateNeeds } from '../../features/conversations/settings/runtimeState.ts';
import { turnOptionsResolver } from '../../features/conversations/settings/turnOptions.ts';
import { memoriesOfFolder } from '../../features/migration/projectMemories.ts';
import type { openEngines } from './engines.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Includes all that `openEngines` resolves to, so a new field there becomes required here as well.
 */
export type TurnContextNeeds = Pick<RuntimeNeeds, 'account' | 'desktop' | 'scope' | 'settings'> &
  Awaited<ReturnType<typeof openEngines>> &
  Pick<TurnContextOptions, 'onInstructionsHeldBack'> &
  Pick<RuntimeStateNeeds, 'beganAt' | 'projectSettings'> & { readonly agentHome: () => string };

/**
 * Makes the parts that a turn is built from and ties them together in `conversationTurnContext`.
 * The same instances are returned, so what others note in `comingTurns`, `hooks` or `outputCaps`
 * is noted in the very objects that the turn context holds.
 */
export function openTurnContext(needs: TurnContextNeeds) {
  const { account, agentHome, beganAt, desktop, onInstructionsHeldBack, projectSettings, scope } = needs;
  // Read once at opening, so the provider below keeps getting the answer of the start.
  const brandChannelProblem = account.brandChannel?.problem;
  // From here on `settings` means the settings store alone. The whole group is still in
  // `needs.settings`, and that is what the spread in `resolveSessionProvider` passes on.
  const { company, settingsStore: settings } = needs.settings;
  const { log } = desktop;
  const comingTurns = new ComingTurns();
  const hooks = new ConversationHooks(log);
  const lineage = new Lineage({ scope, log });
  const outputCaps = new OutputCaps();
  // Shared by the options of each turn and by the caller, so it has to be a single instance; a
  // second one would miss choices made in the first.
  const runtimeState = new RuntimeState({ scope, company, beganAt, projectSettings, log });
  // Choices that are still only in memory would be lost without this save at quit.
  onAppWillQuit('conversation-choices', () => runtimeState.save());
  // The agent's home is asked for at each call, so memories come from the home that holds then.
  // The user's home folder on the next line is taken once.
  const memoriesOf = (folder: string) => memoriesOfFolder(agentHome(), folder);
  const instructions = new Instructions({ scope, homeDir: homedir(), memoriesOf, settings, log });
  // The options of a turn are resolved by a function made from the same `runtimeState` that is
  // returned below, which is how a choice made in a conversation can reach its next turn.
  const turnContext = conversationTurnContext({
    resolveTurnRuntimeOptions: turnOptionsResolver({ runtimeState, settings, company, log }),
    comingTurns,
    instructions,
    hooks,
    lineage,
    outputCaps,
    onInstructionsHeldBack,
    company,
    log,
  });
  return {
    comingTurns,
    hooks,
    instructions,
    lineage,
    outputCaps,
    runtimeState,
    buildTurnFields: turnContext.buildTurnFields,
    // Callers name only role and brain; the rest is filled in here. The call inside goes to the
    // imported function, as the property of the same name makes no variable. `needs` is spread
    // first, so the three values named after it win over any of the same name.
    resolveSessionProvider: (roleId?: string, brain?: Partial<ResolvedBrain>) =>
      resolveSessionProvider({ ...needs, brandChannelProblem, turnContext, log }, roleId, brain),
  };
}
