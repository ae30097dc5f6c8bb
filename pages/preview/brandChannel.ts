// The scripted main process under a brand with a model channel of its own.

import type { BrandChannelStatus } from '../../src/bridge/requests/models.ts';

const model = (name: string, input: string, output: string) => ({
  name,
  chat: true,
  inputCnyPer1M: input,
  outputCnyPer1M: output,
  cachedInputCnyPer1M: null,
  perRequestCny: null,
});

/**
 * The answers share the one `status` of this call: choosing a model replaces it, and later calls
 * of `status`, `connect` and `models` read the new one. Another call of this function begins again
 * with harbour-pro.
 */
export function scriptedBrandChannel() {
  let status: BrandChannelStatus = {
    branded: true,
    channelId: 'harbour',
    displayName: 'Harbour AI',
    configured: true,
    connected: true,
    ready: true,
    reason: 'ok',
    baseUrl: 'https://harbour.example/v1',
    model: 'harbour-pro',
    models: [model('harbour-pro', '4', '16'), model('harbour-lite', '0.5', '2')],
  };
  return {
    brand: { channel: { configured: true } },
    billingGetSummary: async () => ({ balance: '100', quota: '10000000' }),
    brandChannel: {
      status: async () => status,
      connect: async () => status,
      models: async () => ({ ok: true, models: status.models }),
      test: async () => ({ ok: true, latencyMs: 120 }),
      // A new object takes the place of the old one, so a status that was handed out earlier keeps
      // the model it had.
      setModel: async (chosen: string) => {
        status = { ...status, model: chosen };
        return { ok: true, status };
      },
    },
  };
}
