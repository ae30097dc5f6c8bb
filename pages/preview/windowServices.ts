// What stands behind the window besides chats, for looking at the pages: running work, keys, search, first steps.

import { t } from '../../src/base/texts/translate.ts';
import type { ActivityStatus } from '../../src/bridge/requests/activity.ts';
import type { KeyBinding } from '../../src/bridge/requests/keymap.ts';
import { KEY_ACTION_NAMES, KEYMAP_ACTIONS, type KeyAction } from '../../src/bridge/vocabulary/keys.ts';
import { type Place, places } from '../../src/bridge/vocabulary/places.ts';
import type { ApprovalRequest, Conversation } from '../bridge.ts';
import { scriptedRepair } from './engineRepair.ts';
import { scriptedLocalModel } from './localModel.ts';
import { scriptedMachine } from './machine.ts';
import { scriptedOperations } from './operations.ts';
import { scriptedPrompts } from './prompts.ts';
import { scriptedRuntimeBoot } from './runtimeBoot.ts';
import { scriptedSpeechModels } from './speechModels.ts';
import { scriptedTasks } from './tasks.ts';
import { scriptedTeam } from './team.ts';
import { scriptedUpdates } from './updates.ts';
import { quota, usage } from './usage.ts';

/**
 * hear(name) takes a callback and returns the function that ends the listening. The chats, turns
 * and approvals are functions, so that each use reads their present state.
 */
export interface Surroundings {
  readonly hear: (name: string) => (callback: (payload: never) => void) => () => void;
  readonly push: (name: string, payload: unknown) => void;
  readonly conversations: () => readonly Conversation[];
  /** Ids of the chats in which a turn runs. */
  readonly running: () => Iterable<string>;
  readonly approvals: () => readonly ApprovalRequest[];
}

export function windowServices({ hear, push, conversations, running, approvals }: Surroundings) {
  // Nothing is stored: each call works the sessions out from the turns that run and the approvals
  // that are open. A chat that waits for an approval still counts as active.
  const activity = (): ActivityStatus => {
    const sessions = [...running()].map((conversationId) => {
      const waits = approvals().some((request) => request.conversationId === conversationId);
      const phase = waits ? ('waiting' as const) : ('working' as const);
      return { key: `conv:${conversationId}`, phase, source: 'conv' as const, updatedAt: 0, ref: { conversationId } };
    });
    return { phase: 'working', activeCount: sessions.length, waitingCount: 0, updatedAt: 0, sessions };
  };
  // The timer has no delay but lets the code that sent the event finish first. activity() is
  // called inside it for that reason; called at once, it could still read the state before the
  // change.
  for (const change of ['typing', 'approval-requested', 'approval-settled']) {
    // By then it shows.
    hear(change)(() => setTimeout(() => push('activity', activity())));
  }

  // An action starts with its usual keys as both the present and the default ones: 'Mod+K' would
  // become 'Ctrl+K' in both. Only the first 'Mod' is replaced.
  let bindings: readonly KeyBinding[] = KEY_ACTION_NAMES.map((action) => {
    const { keys, inMessageBox }: KeyAction = KEYMAP_ACTIONS[action];
    const usual = keys.replace('Mod', 'Ctrl');
    return { action, keys: usual, defaultKeys: usual, scope: inMessageBox ? 'input' : 'global' };
  });
  // Made once and then spread over several services below, so that the parts come from the same
  // call. The same holds for the operations.
  const machine = scriptedMachine();
  const operations = scriptedOperations({ conversations, hear, push });
  let saved: readonly { readonly id: string; readonly name: string; readonly prompt: string }[] = [];
  let hasSeenSteps = false;
  // Reading and completing a step use this same function, so completing changes nothing. Only
  // skip() ends the first time.
  const onboarding = async () => ({
    isFirstTime: !hasSeenSteps,
    steps: [{ id: 'models', title: 'AI models', address: '/settings?section=ai-models', isCompleted: false }],
  });

  // Where groups are spread into one object, a later one wins over an earlier one with the same
  // key, so their order matters.
  return {
    agentService: { activity: async () => activity(), onActivity: hear('activity'), ...operations.agentService },
    ops: {
      ...operations.processes,
      ...machine.ops,
      getUsageQuota: async () => quota,
      getKeymap: async () => ({ bindings }),
      setKeymap: async ([changed]: [Pick<KeyBinding, 'action' | 'keys'>]) => {
        // Keys that another action holds are refused, whatever the scope of the two. An action may
        // be given its own keys again, and any number of actions may have empty ones. The throw
        // comes before the assignment, so a refused change leaves the bindings as they were, and
        // the caller gets a rejected promise.
        if (bindings.some(({ action, keys }) => action !== changed.action && keys === changed.keys && keys !== '')) {
          throw new Error(`${changed.keys} is taken`);
        }
        // defaultKeys isn't touched, so the usual keys are still known after a change.
        bindings = bindings.map((one) => (one.action === changed.action ? { ...one, keys: changed.keys } : one));
        return { bindings };
      },
    },
    commandPalette: {
      // Looks in the name and the spoken words of a place, joined into one text, without regard to
      // case. An empty search matches every place.
      search: async (words: string) =>
        places
          .filter(({ name, spoken }: Place) =>
            [name, ...(spoken ?? [])].join().toLowerCase().includes(words.toLowerCase()),
          )
          .map(({ address, name }) => ({ id: address, label: t(name), action: address })),
      // The id of a hit is its address, so handing it back is all that is needed to say where to
      // go.
      execute: async (id: string) => ({ action: id }),
    },
    // Only titles are searched, and an empty query finds every chat. The match is always [0, 0],
    // so it marks no part of the title.
    searchChats: async ({ query }: { query: string }) => ({
      hits: conversations()
        .filter(({ title }) => title.toLowerCase().includes(query.toLowerCase()))
        .map(({ id, title }) => ({ conversationId: id, title, field: 'title', snippet: title, match: [0, 0] })),
      truncated: false,
    }),
    onboarding: {
      get: onboarding,
      completeStep: onboarding,
      // The flag is set first because onboarding() reads it for the answer.
      skip: () => {
        hasSeenSteps = true;
        return onboarding();
      },
    },
    workbenches: {
      clientGrowthFavoriteList: async () => ({ favorites: saved }),
      // The newest favorite comes first. Its name serves as its id, so removing by id takes away
      // every favorite saved under that name.
      clientGrowthFavoriteAdd: async ({ name, prompt }: { name: string; prompt: string }) => {
        saved = [{ id: name, name, prompt }, ...saved];
        return { favorites: saved };
      },
      clientGrowthFavoriteRemove: async (id: string) => {
        saved = saved.filter((one) => one.id !== id);
        return { favorites: saved };
      },
      // Using a favorite neither counts nor moves it.
      clientGrowthFavoriteUse: async () => ({ favorites: saved }),
    },
    promptStudio: scriptedPrompts({ hear, push }),
    notifications: { onNavigate: hear('navigate'), pending: async () => [], onPendingChanged: hear('pending') },
    telemetry: scriptedTasks({ conversations }),
    appPermissions: machine.appPermissions,
    appUpdate: scriptedUpdates({ hear, push }),
    cerebellum: scriptedLocalModel({ hear, push }),
    ...scriptedSpeechModels({ hear, push }),
    runtimeBoot: scriptedRuntimeBoot({ hear, push }),
    ...scriptedRepair({ hear, push }),
    ...scriptedTeam(),
    sessionDigest: operations.sessionDigest,
    ...usage(hear),
    showAppMenu: async () => {},
    onAnnouncement: hear('announcement'),
    onMemoryDegraded: hear('memory-degraded'),
    requestAnnouncement: () => {},
    dismissAnnouncement: () => {},
  };
}
