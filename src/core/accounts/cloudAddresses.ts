// Where the vendor lives: the one place that knows. Every address follows from that of the main site, and no other file
// names a host of ours.

/** The cloud that we ship. Its port is fixed, since people's settings remember addresses. */
export const LOCAL_CLOUD_URL = 'http://127.0.0.1:17380';

/** Platform models: the one that needs no credits of the user's own, and the paid one that takes over from it. */
export const FREE_RELAY_MODEL = 'quorvane-free';
export const DEFAULT_RELAY_MODEL = 'quorvane-pro';

type Environment = Readonly<Record<string, string | undefined>>;

export interface Surroundings {
  readonly isPackaged: boolean;
  readonly env: Environment;
}

const loopbackHosts: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '[::1]']);

let surroundings: Surroundings = { isPackaged: false, env: process.env };

/** Start-up says this once, before anything asks for an address. Until then this counts as a development run. */
export function settleCloudAddresses(here: Surroundings): void {
  surroundings = here;
}

/** The account service. A development run can be sent to a cloud of its own, whatever the configuration says. */
export function mainSiteUrl(configured = ''): string {
  const forDevelopment = surroundings.isPackaged ? '' : variable('QUORVANE_CLOUD_URL');
  return normalizeBaseUrl(forDevelopment || configured) || LOCAL_CLOUD_URL;
}

/** The billing service, for clients of this main site. */
export function billingUrl(mainSite = mainSiteUrl()): string {
  return normalizeBaseUrl(variable('QUORVANE_TOKEN_WEB_BASE_URL')) || `${mainSite}/relay`;
}

/** The OpenAI-compatible address under which platform models are called. */
export function resolveRelayBaseUrl(): string {
  return variable('QUORVANE_RELAY_BASE_URL') || `${billingUrl()}/v1`;
}

export const normalizeBaseUrl = (address: string): string => address.trim().replace(/\/+$/, '');

/** Credentials travel encrypted; only on this computer may they do without, to our cloud or in a development run. */
export function mayCarryCredentials(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol === 'https:') return true;
  if (url?.protocol !== 'http:' || !loopbackHosts.has(url.hostname)) return false;
  return !surroundings.isPackaged || url.origin === LOCAL_CLOUD_URL;
}

const variable = (name: string) => surroundings.env[name]?.trim() ?? '';
