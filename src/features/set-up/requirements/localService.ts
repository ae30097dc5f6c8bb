// Connectors that talk to a service on this very computer. People have to start it themselves, and are told so.

import { connect } from 'node:net';
import { t } from '../../../base/texts/translate.ts';
import type { DependencyAsk } from './ask.ts';

/**
 * `host` is the address to dial, while `url` stays as the person wrote it, for use in texts.
 */
export interface LocalTarget {
  readonly host: string;
  readonly port: number;
  readonly url: string;
}

const LOCAL_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '::1', '0.0.0.0'];
const PROBE_TIMEOUT_MS = 2500;

/** Nothing when the service is elsewhere. */
export function localServiceTarget(url: string): LocalTarget | undefined {
  const parsed = URL.parse(url);
  // An address without a scheme falls out here too: "localhost:8080" parses with "localhost:" as
  // its protocol.
  if (!parsed || !/^https?:$/.test(parsed.protocol)) return undefined;
  const host = parsed.hostname.replace(/^\[|\]$/g, '').toLowerCase();
  const port = Number(parsed.port || (parsed.protocol === 'https:' ? 443 : 80));
  if (!LOCAL_HOSTS.includes(host) || port < 1) return undefined;
  return { host: host === '0.0.0.0' ? '127.0.0.1' : host, port, url };
}

/** Whether anybody listens there. */
export function probeLocalService({ host, port }: LocalTarget, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const end = (isUp: boolean) => {
      socket.destroy();
      resolve(isUp);
    };
    // A socket's timeout merely reports idleness and closes nothing, hence the destroy in `end`.
    // Should a second event still arrive, it changes nothing, since a promise settles once.
    socket.setTimeout(timeoutMs, () => end(false));
    socket.once('connect', () => end(true));
    socket.once('error', () => end(false));
  });
}

export function localServiceAsk(
  about: Pick<DependencyAsk['dto'], 'key' | 'kind' | 'title'>,
  {
    homepage = '',
    name,
    target,
  }: { readonly homepage?: string | undefined; readonly name: string; readonly target: LocalTarget },
  connectIt: () => Promise<string | undefined>,
): DependencyAsk {
  const { port, url } = target;
  return {
    dto: {
      ...about,
      why: t(
        '「{name}」要连这台电脑上运行的 {name} 服务（{url}）。这个服务不是 Quorvane 自带的，需要你按它的说明先下载、启动并完成登录。',
        { name, url },
      ),
      where: t('服务已经在运行就直接点「连接并继续」；还没有的话先按说明启动并登录，再点同一个按钮。'),
      ...(homepage.startsWith('https://') && {
        links: [{ label: t('「{name}」的安装与登录说明', { name }), url: homepage }],
      }),
    },
    fields: [],
    actionLabel: t('连接并继续'),
    busyText: t('正在连接这台电脑上的「{name}」服务…', { name }),
    // Probes anew at each press, so a service started in the meantime is found. A returned text
    // says why it can't go on; undefined from `connectIt` means that it worked.
    async apply() {
      if (await probeLocalService(target)) return connectIt();
      return t(
        '还是连不上 {url}：这台电脑的 {port} 端口上没有服务在运行。请先按说明启动「{name}」服务并完成登录，再点「连接并继续」。',
        { url, port, name },
      );
    },
  };
}
