// Where a first message leads in the preview: to the employee whose id it names, to several, or to the settings.

import type { SmartRoute, SmartRouteQuestion } from '../../src/bridge/requests/intentRoutes.ts';
import { SETTINGS_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { employees } from './script.ts';

/**
 * The order of the checks decides: the settings and the schedule are tried before the names, so a
 * message with an employee's id and "every morning" still goes to the schedule.
 */
const route = async ({ userInput }: Pick<SmartRouteQuestion, 'userInput'>): Promise<SmartRoute> => {
  // Keeps the order of the employees, not that of the message, and upper and lower case must
  // match.
  const named = employees.map(({ id }) => id).filter((id) => userInput.includes(id));
  const common = { reason: '', decidedBy: 'rule', decisionId: 'decision-1' } as const;
  // The whole text must match, not a part of it.
  if (userInput === 'open settings') {
    return { ...common, kind: 'page', members: [], target: { path: SETTINGS_PLACE, name: 'Settings', bare: true } };
  }
  if (userInput.includes('every morning')) {
    return { ...common, kind: 'single', members: ['general_assistant'], target: { path: '/scheduled', name: '' } };
  }
  // Two ids give a task with both, one id a single chat, and none a single chat with
  // general_assistant.
  return {
    ...common,
    kind: named.length > 1 ? 'task' : 'single',
    members: named.length > 0 ? named : ['general_assistant'],
  };
};

export const scriptedIntentRoutes = {
  intentRoute: route,
  intentRouteSmart: route,
  intentRouteOverride: async () => ({ ok: true }),
};
