// How the model finds tools of connectors. All of them together would fill much of what it can read.

import { text } from '../../src/base/loose.ts';
import { fields, type Tool, type ToolContext } from '../tools/tool.ts';

/**
 * The context may come without connectors; both tools then fail here, before they read their
 * arguments.
 */
function connectorsOf({ connectors }: ToolContext) {
  if (!connectors) throw new Error('There are no connectors here.');
  return connectors;
}

export const toolSearch: Tool<'tool_search'> = {
  name: 'tool_search',
  description:
    'Finds tools of connectors, which reach other services. Give words for what you want to do; name a connector when you know which one, then you see all its tools.',
  parameters: fields({
    'query?': ['string', 'What the tool should do, in a few words; English finds most'],
    'connector?': ['string', "The connector's name"],
  }),
  // Not async, unlike the run of select_tools: without connectors this throws at once rather than
  // giving a rejected promise.
  run: ({ query, connector }, context) => connectorsOf(context).search(text(query), text(connector), context.signal),
};

export const selectTools: Tool<'select_tools'> = {
  name: 'select_tools',
  description: 'Makes tools that tool_search found ready for you: from then on you can call them.',
  parameters: fields({ names: ['string', 'Their exact names, with commas between them'] }),
  // Commas, spaces and line breaks all part names, so "a, b" gives a and b; a comma at the end
  // adds an empty name, which select gets too.
  run: async ({ names }, context) => connectorsOf(context).select(text(names).split(/[\s,]+/)),
};
