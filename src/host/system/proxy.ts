// `fetch` over the proxy that the user's system is set to: that of the environment, else that of the desktop settings.
// Loopback addresses never pass a proxy.

import { execFile } from 'node:child_process';
import { BlockList, isIPv4 } from 'node:net';
import { promisify } from 'node:util';

/** So soon does a change of the settings, such as another network, take effect. */
const SETTINGS_AGE_MS = 60_000;
const loopback = ['localhost', '127.0.0.1', '::1'];
const isLoopback = (input: string | URL | Request) =>
  /^https?:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i.test(
    input instanceof Request ? input.url : String(input),
  );

export interface ProxySettings {
  readonly httpProxy?: string;
  readonly httpsProxy?: string;
  /** Hosts reached without it, separated by commas: see `reachedDirectly`. */
  readonly noProxy: string;
}

type Reader = readonly [command: readonly [string, ...string[]], parse: (output: string) => ProxySettings];

export function systemFetch(
  read: () => Promise<ProxySettings> = readProxySettings,
  now = () => performance.now(),
): typeof fetch {
  let readAt = Number.NEGATIVE_INFINITY;
  let known = '';
  let dispatcher: Promise<unknown> | undefined;
  const renewed = async (last: Promise<unknown> | undefined) => {
    const settings = await read();
    if (JSON.stringify(settings) === known) return last;
    known = JSON.stringify(settings);
    if (!settings.httpProxy && !settings.httpsProxy) return undefined;
    const { Agent, Dispatcher, EnvHttpProxyAgent } = await import('undici');
    const [direct, overProxy] = [new Agent(), new EnvHttpProxyAgent({ ...settings, noProxy: '' })];
    const isDirect = reachedDirectly(settings.noProxy);
    return new (class extends Dispatcher {
      // A redirect comes here, too.
      override dispatch(...request: Parameters<InstanceType<typeof Dispatcher>['dispatch']>): boolean {
        return (isDirect(String(request[0].origin)) ? direct : overProxy).dispatch(...request);
      }
    })();
  };
  return async (input, init) => {
    if (isLoopback(input)) return fetch(input, init);
    if (now() - readAt > SETTINGS_AGE_MS) {
      readAt = now();
      dispatcher = renewed(dispatcher);
    }
    return fetch(input, { ...init, dispatcher: await dispatcher } as RequestInit);
  };
}

/**
 * Takes an address and tells whether its host is one of these, which systems write in several ways: "example.com:8080",
 * "*.example.com", ".example.com", "10.*", "169.254/16", and "<local>" for every name without a dot.
 */
export function reachedDirectly(hosts: string): (address: string) => boolean {
  const ranges = new BlockList();
  const names = hosts.split(',').filter((host) => {
    const [, network, bits] = /^(\d+(?:\.\d+){0,3})\/(\d|[12]\d|3[0-2])$/.exec(host) ?? [];
    const start = `${network}.0.0.0`.split('.').slice(0, 4).join('.');
    if (isIPv4(start)) ranges.addSubnet(start, Number(bits));
    return network === undefined;
  });
  const patternOf = (name: string) =>
    name === '<local>' ? '[^.:]+' : name.replace(/^\./, '*.').replace(/\W/g, '\\$&').replaceAll('\\*', '.*');
  const pattern = new RegExp(`^(?:${names.map(patternOf).join('|')})$`, 'i');
  return (address) => {
    const { hostname, port, protocol } = new URL(address);
    const host = hostname.replace(/^\[|\]$/g, '');
    const usedPort = port || (protocol === 'https:' ? '443' : '80');
    return pattern.test(host) || pattern.test(`${host}:${usedPort}`) || (isIPv4(host) && ranges.check(host));
  };
}

async function readProxySettings(): Promise<ProxySettings> {
  const variable = (name: string) => process.env[name] || process.env[name.toUpperCase()] || undefined;
  const everywhere = variable('all_proxy');
  const ofEnvironment = proxySettings(
    variable('http_proxy') ?? everywhere,
    variable('https_proxy') ?? everywhere,
    (variable('no_proxy') ?? '').split(','),
  );
  if (ofEnvironment.httpProxy || ofEnvironment.httpsProxy) return ofEnvironment;
  const [[program, ...args], parse] = desktopSettings[process.platform] ?? gnomeSettings;
  try {
    const { stdout } = await promisify(execFile)(program, args, { timeout: 2000, windowsHide: true });
    return parse(stdout);
  } catch {
    return proxySettings(); // no such program: this desktop has no settings that we can read
  }
}

/** Hosts may be written as Windows and others do. */
function proxySettings(http?: string, https?: string, without: readonly string[] = []): ProxySettings {
  const [httpProxy, httpsProxy] = [http, https].map(usableAddress);
  const hosts = without.map((host) => host.trim().replace(/^['"]|['"]$/g, '')).filter(Boolean);
  return {
    ...(httpProxy && { httpProxy }),
    ...(httpsProxy && { httpsProxy }),
    noProxy: [...new Set([...loopback, ...hosts])].join(),
  };
}

/** Without a scheme it is "http". An address that `fetch` can't use counts as none, or no request at all would leave. */
function usableAddress(proxy = ''): string | undefined {
  const address = (proxy.includes('://') ? proxy : `http://${proxy}`).replace(/^socks(?:5h)?:/i, 'socks5:');
  return /^(?:https?|socks5):/i.test(address) && URL.canParse(address) ? address : undefined;
}

export function parseWindowsSettings(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(output)?.[1] ?? '';
  if (Number(value('ProxyEnable')) !== 1) return proxySettings();
  const server = value('ProxyServer');
  // Either one proxy for all or "http=one:80;https=other:80".
  const proxyFor = (scheme: string) =>
    server.includes('=') ? new RegExp(`(?:^|;)${scheme}=([^;]+)`).exec(server)?.[1] : server;
  return proxySettings(proxyFor('http'), proxyFor('https'), value('ProxyOverride').split(';'));
}

export function parseMacSettings(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.*)$`, 'm').exec(output)?.[1];
  const proxyFor = (scheme: string) =>
    value(`${scheme}Enable`) === '1' ? `${value(`${scheme}Proxy`)}:${value(`${scheme}Port`)}` : undefined;
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1] ?? '';
  const hosts = [...exceptions.matchAll(/\d+ : (.*)/g)].map((match) => match[1] ?? '');
  return proxySettings(proxyFor('HTTP'), proxyFor('HTTPS'), hosts);
}

export function parseGnomeSettings(output: string): ProxySettings {
  const value = (name: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${name} (.*)$`, 'm').exec(output)?.[1]?.replace(/^'|'$/g, '');
  if (value(' mode') !== 'manual') return proxySettings();
  const proxyFor = (scheme: string) => {
    const host = value(`\\.${scheme} host`);
    return host ? `${host}:${value(`\\.${scheme} port`)}` : undefined;
  };
  const hosts = (value(' ignore-hosts') ?? '').replace(/[[\]]/g, '').split(',');
  return proxySettings(proxyFor('http'), proxyFor('https'), hosts);
}

const internetSettings = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
const gnomeSettings: Reader = [['gsettings', 'list-recursively', 'org.gnome.system.proxy'], parseGnomeSettings];
const desktopSettings: Partial<Record<NodeJS.Platform, Reader>> = {
  win32: [['reg', 'query', internetSettings], parseWindowsSettings],
  darwin: [['scutil', '--proxy'], parseMacSettings],
};
