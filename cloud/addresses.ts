// What the application is told about its cloud. The relay has an address without the cloud's secret: it asks for a key
// anyway, and its address stands on the command lines of agents, which every user of the machine can read.

export const relayAddress = (cloudUrl: string | URL): string => new URL('/relay/v1', cloudUrl).href;

/** `relay`: another one than the cloud's own. */
export const cloudVariables = (cloudUrl: string, relay?: string): Readonly<Record<string, string>> => ({
  QUORVANE_CLOUD_URL: cloudUrl,
  QUORVANE_RELAY_BASE_URL: relay || relayAddress(cloudUrl),
});
