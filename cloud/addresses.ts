// What the application is told about its cloud. Billing and the relay have an address without the cloud's secret: they ask
// for a key anyway, and models are called below it, so it stands on the command lines of agents, which every user of the
// machine can read.

export const relayAddress = (cloudUrl: string | URL): string => new URL('/relay/v1', cloudUrl).href;

/** `own`: variables of somebody who has other services than the cloud's. */
export const cloudVariables = (cloudUrl: string, own: NodeJS.ProcessEnv = {}): Readonly<Record<string, string>> => ({
  QUORVANE_CLOUD_URL: cloudUrl,
  QUORVANE_TOKEN_WEB_BASE_URL: own.QUORVANE_TOKEN_WEB_BASE_URL || new URL('/relay', cloudUrl).href,
  QUORVANE_RELAY_BASE_URL: own.QUORVANE_RELAY_BASE_URL || relayAddress(cloudUrl),
});
