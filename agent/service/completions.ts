// Single answers of a model, without tools and without a session.

import { type Loose, list, number, record, text } from '../../src/base/loose.ts';
import type { Usage } from '../contract.ts';
import { type AgentHome, readAgentHome } from '../home/agentHome.ts';
import { endpointFor } from '../model/endpoint.ts';
import type { Message } from '../model/message.ts';
import { patientReply } from '../turn/patience.ts';
import { Refusal } from './refusal.ts';

/** The provider that a completion uses when it names none, and all that are set up. */
export function providers(folder: string): Loose {
  const home = readAgentHome(folder);
  const main = record(home.config.model);
  // The Set keeps a provider from being listed twice when it is both the main one and among the
  // declared ones. An empty name, as with no main provider, is dropped.
  const names = new Set([text(main.provider), ...Object.keys(record(home.config.providers))].filter(Boolean));
  const configured = Object.fromEntries([...names].map((name) => [name, stateOf(name, home)]));
  return {
    active: { provider: text(main.provider), base_url: endpointFor({}, home)?.baseUrl ?? '' },
    configured,
    catalog: [...names].map((id) => ({ id })),
  };
}

function stateOf(provider: string, home: AgentHome): Loose {
  // The model's name merely fills its place here: the address and the presence of a key are read
  // from the result, and the key itself is not passed on.
  const endpoint = endpointFor({ provider, model: 'any' }, home);
  return { base_url: endpoint?.baseUrl ?? '', api_key_set: Boolean(endpoint?.apiKey) };
}

export async function complete(folder: string, body: Loose, signal: AbortSignal): Promise<Loose> {
  const home = readAgentHome(folder);
  const provider = text(body.provider);
  // "default" and a missing provider both become an empty name, so the choice is left to
  // endpointFor.
  const endpoint = endpointFor({ provider: provider === 'default' ? '' : provider, model: text(body.model) }, home);
  if (!endpoint) throw new Refusal(404, 'model_not_configured', `No model is set up for "${provider || 'default'}"`);
  const given = list(body.messages).map(record);
  if (given.some(({ content }) => Array.isArray(content))) {
    throw new Refusal(400, 'content_unsupported', 'Only texts can be answered, no images');
  }
  // System texts are collected from wherever they stand, so their position among the other
  // messages is lost.
  const system = given.filter(({ role }) => role === 'system').map(({ content }) => text(content));
  const messages = given
    .filter(({ role }) => role !== 'system')
    .map(
      ({ role, content }): Message => ({ role: role === 'assistant' ? 'assistant' : 'user', content: text(content) }),
    );
  // A temperature of 0 is kept, since its type is tested and not its value. A max_tokens of 0
  // counts as no limit given.
  const request = {
    system: system.join('\n\n'),
    messages,
    temperature: typeof body.temperature === 'number' ? body.temperature : undefined,
    maxTokens: number(body.max_tokens) || undefined,
    json: record(body.response_format).type === 'json_object',
  };
  const spent: Usage[] = [];
  const listener = { onText() {}, onSpent: (usage: Usage) => void spent.push(usage) };
  const { content, ending, usage } = await patientReply(endpoint, request, { emit() {}, signal }, '', listener);
  // The last usage comes with the reply and not through the listener, so without this line it
  // would be missing from the sums.
  spent.push(usage);
  const sum = (field: keyof Usage) => spent.reduce((total, one) => total + (one[field] ?? 0), 0);
  // Tokens written to the cache count as prompt, those read from it are told apart. With input
  // 100, cache write 20, cache read 300 and output 50, the caller gets 120, 50, a total of 170,
  // and 300 cached.
  const [input, output] = [sum('input_tokens') + sum('cache_write_tokens'), sum('output_tokens')];
  if (ending === 'filtered') throw new Refusal(422, 'policy_blocked', 'The model service withheld the answer');
  return {
    model: endpoint.model,
    choices: [
      { index: 0, message: { role: 'assistant', content }, finish_reason: ending === 'length' ? 'length' : 'stop' },
    ],
    usage: {
      prompt_tokens: input,
      completion_tokens: output,
      total_tokens: input + output,
      prompt_tokens_details: { cached_tokens: sum('cache_read_tokens') },
    },
  };
}
