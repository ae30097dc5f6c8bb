// What a model wrote, by an OpenAI-compatible usage block. Thoughts are paid like the reply, but some providers count them
// in the total alone.

import { type Loose, number, record } from '../loose.ts';

export function outputTokensOf(usage: Loose): number {
  const reply = number(usage.completion_tokens);
  const beside = Math.max(0, number(usage.total_tokens) - number(usage.prompt_tokens) - reply);
  const thoughts = number(record(usage.completion_tokens_details).reasoning_tokens);
  if (thoughts > 0) return beside >= thoughts ? reply + thoughts : reply;
  // Without a word about thoughts it may as well be input from a cache.
  return record(usage.prompt_tokens_details).cached_tokens ? reply : reply + beside;
}
