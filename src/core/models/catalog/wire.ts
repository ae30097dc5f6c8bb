// How a provider is spoken to: the form of its messages, and the headers of every call.

import { defaultApiMode } from './providers.ts';
import { customChannelHeaders } from './registry.ts';

export interface BrainWire {
  readonly isAnthropic: boolean;
  readonly headers: Readonly<Record<string, string>>;
}

export function brainWire(target: { readonly provider: string; readonly apiKey: string }): BrainWire {
  const key = target.apiKey.trim();
  const isAnthropic = defaultApiMode(target.provider) === 'anthropic_messages';
  const credentials: Record<string, string> = isAnthropic ? { 'x-api-key': key } : { authorization: `Bearer ${key}` };
  return {
    isAnthropic,
    headers: {
      'content-type': 'application/json',
      ...customChannelHeaders(target.provider),
      ...(isAnthropic && { 'anthropic-version': '2023-06-01' }),
      ...(key && credentials),
    },
  };
}
