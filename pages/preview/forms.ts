// Forms of the scripted main process: whoever speaks of tickets is asked for a key, whoever speaks of a survey for everything
// that a form can ask. The key "wrong" is refused.

import type { FormAnswer, OpenForm } from '../../src/bridge/requests/conversations.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Opens a form in a chat when a question mentions certain words, and closes it when it is
 * answered. Open forms are kept by conversation, one at most for each, so a page that loads later
 * can still ask for them. Opening and closing are both announced as runtime events. A refused
 * answer leaves the form open and announces nothing.
 */
const tickets: OpenForm = {
  requestId: 'mcp-setup:calendar:1',
  server: 'Calendar',
  message: '“Calendar” still needs its key.\nIt stays on this computer and never appears in the chat.',
  schema: {
    type: 'object',
    properties: {
      'connector:calendar|url': {
        type: 'string',
        title: 'Address',
        description: 'for example https://calendar.example',
      },
      'connector:calendar|key': { type: 'string', title: 'Key', format: 'password' },
    },
    required: ['connector:calendar|key'],
    'x-qv-links': [{ label: 'Get a key', url: 'https://calendar.example/keys' }],
    'x-qv-submit-label': 'Save and go on',
    'x-qv-busy-text': 'Checking…',
    'x-qv-decline-label': 'Not now',
  },
};

/**
 * Has one field for each type of input. The enumNames match enum by position, so 'it' is shown as
 * 'IT'; reorder them together. Just the team must be given.
 */
const survey: OpenForm = {
  requestId: 'survey',
  server: 'Survey',
  message: 'How was it?',
  schema: {
    type: 'object',
    properties: {
      mark: { type: 'integer', title: 'Mark', default: 3 },
      team: { type: 'string', title: 'Team', enum: ['sales', 'it'], enumNames: ['Sales', 'IT'] },
      day: { type: 'string', title: 'Day', format: 'date' },
      again: { type: 'boolean', title: 'Again next year', default: true },
    },
    required: ['team'],
  },
};

export function scriptedForms({ push }: Pick<Surroundings, 'push'>) {
  const open = new Map<string, OpenForm>();
  return {
    formsIn: (conversationId: string) => [...open].filter(([id]) => id === conversationId).map(([, form]) => form),
    /** True when a card stands in the reply. */
    askFor(conversationId: string, question: string): boolean {
      // Matches inside words and in any case, so "Tickets" counts. Tickets are tested first and
      // win when a question mentions both.
      const form = /ticket/i.test(question) ? tickets : /survey/i.test(question) ? survey : undefined;
      if (!form) return false;
      // Stored before the event goes out, so a listener that asks formsIn at once finds the form.
      // A new form replaces one still open in the same chat.
      open.set(conversationId, form);
      push('runtime-event', { kind: 'elicitation-request', conversationId, ...form });
      // The survey opens as well but gives false; just the tickets form counts as a card in the
      // reply.
      return form === tickets;
    },
    respondElicitation: async ({
      action,
      content = {},
      conversationId,
      requestId,
    }: {
      readonly action: string;
      readonly content?: Readonly<Record<string, unknown>>;
      readonly conversationId: string;
      readonly requestId: string;
    }): Promise<FormAnswer> => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      // Any field that is exactly "wrong" gets the answer refused, but just on 'accept': declining
      // closes the form whatever it holds. Returning here keeps the form open, so the retry has
      // something to answer.
      if (action === 'accept' && Object.values(content).includes('wrong')) {
        return { ok: false, retryable: true, message: 'The key was refused.' };
      }
      open.delete(conversationId);
      push('runtime-event', { kind: 'request-closed', conversationId, requestId });
      return { ok: true };
    },
  };
}
