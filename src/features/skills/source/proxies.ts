// Many people have a proxy in their git settings that isn't running any more. Then a step of git is done once more without
// any, just this time: their settings stay as they are.

import { execGit } from '../../../base/git/run.ts';
import type { Logger } from '../../../base/log/logger.ts';
import type { GitStep } from './git.ts';

/** An address, or a setting of git that holds for some addresses only. */
export type Proxy = string | { readonly key: string; readonly value: string };

const deadProxyMarks = [
  'could not resolve proxy',
  'proxy connect aborted',
  'received http code 502 from proxy',
  'received http code 503 from proxy',
  "can't complete socks",
  'unable to receive initial socks',
  'failed to receive socks',
];
const variables = ['https_proxy', 'HTTPS_PROXY', 'http_proxy', 'HTTP_PROXY', 'all_proxy', 'ALL_PROXY'];
const plainKeys = ['http.proxy', 'https.proxy'];
const ERROR_LENGTH = 200;

export async function gitProxies(cwd: string, env: NodeJS.ProcessEnv = process.env): Promise<readonly Proxy[]> {
  const { code, stdout } = await execGit(['config', '--get-regexp', String.raw`^https?\.(.+\.)?proxy$`], { cwd, env });
  const configured = (code === 0 ? stdout : '').split('\n').flatMap((line): Proxy[] => {
    const [, key = '', value = ''] = /^(\S+)\s+(.*)$/.exec(line) ?? [];
    if (key === '') return [];
    return [plainKeys.includes(key) ? value : { key, value }];
  });
  return [...configured, ...variables.map((name) => env[name]?.trim() ?? '').filter(Boolean)];
}

export function isDeadProxyError(stderr: string, proxies: readonly string[]): boolean {
  const said = stderr.toLowerCase();
  if (deadProxyMarks.some((mark) => said.includes(mark))) return true;
  const known = new Set(proxies.map(proxyHostPort));
  const failed = said.matchAll(/failed to connect to (\S+) port (\d+)/g);
  return [...failed].some(([, host = '', port]) => known.has(`${host.replace(/^\[|\]$/g, '')} ${port}`));
}

function proxyHostPort(address: string): string | undefined {
  const url = URL.parse(/^[a-z\d+.-]+:\/\//i.test(address) ? address : `http://${address}`);
  if (!url?.hostname) return undefined;
  const usualPort = { 'http:': '80', 'https:': '443' }[url.protocol] ?? '1080';
  return `${url.hostname.toLowerCase().replace(/^\[|\]$/g, '')} ${url.port || usualPort}`;
}

export async function withDirectRetry(
  run: (args: readonly string[]) => Promise<GitStep>,
  args: readonly string[],
  log: Pick<Logger, 'info'>,
  proxies: () => Promise<readonly Proxy[]>,
): Promise<GitStep> {
  const first = await run(args);
  if (first.ok) return first;
  const inForce = await proxies();
  const addresses = inForce.map((proxy) => (typeof proxy === 'string' ? proxy : proxy.value));
  if (!isDeadProxyError(first.stderr, addresses)) return first;
  const keys = [...plainKeys, ...inForce.flatMap((proxy) => (typeof proxy === 'string' ? [] : [proxy.key]))];
  const second = await run([...keys.flatMap((key) => ['-c', `${key}=`]), ...args]);
  log.info('skills', 'git 配置的代理连不上，已去掉代理直连重试', {
    step: args[0],
    ok: second.ok,
    error: (second.ok ? first : second).stderr.slice(0, ERROR_LENGTH),
  });
  return second;
}
