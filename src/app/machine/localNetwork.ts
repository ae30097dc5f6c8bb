// Whether the application reaches other computers of the same network. macOS asks people about that at the first try, and
// afterwards answers for those who said no that there is no way.

import { connect } from 'node:net';
import { networkInterfaces } from 'node:os';
import { t } from '../../base/texts/translate.ts';
import type { LocalNetworkResult } from '../../bridge/requests/machine.ts';

const PATIENCE_MS = 4000;
const ports = [80, 443, 53];

/** The usual address of the router: the first one of each network that this computer is in. */
export function neighbours(interfaces = networkInterfaces()): readonly string[] {
  const own = Object.values(interfaces).flatMap((addresses) => addresses ?? []);
  const outer = own.filter(({ family, internal }) => family === 'IPv4' && !internal);
  return [...new Set(outer.map(({ address }) => address.replace(/\d+$/, '1')))];
}

export async function tryLocalNetwork(hosts = neighbours(), reach = answerOf): Promise<LocalNetworkResult> {
  const answers = await Promise.all(hosts.flatMap((host) => ports.map((port) => reach(host, port))));
  if (answers.includes('reached')) return { state: 'granted', detail: t('能连上同一网络里的其它电脑。') };
  if (answers.includes('refused-by-system')) {
    return { state: 'denied', detail: t('系统不让应用访问局域网，请到系统设置里打开。') };
  }
  return { state: 'not-determined', detail: t('这次没有连上其它电脑。可能是网络问题，不一定是没授权。') };
}

type Answer = 'reached' | 'refused-by-system' | 'silence';

function answerOf(host: string, port: number): Promise<Answer> {
  const { promise, resolve } = Promise.withResolvers<Answer>();
  const socket = connect({ host, port, timeout: PATIENCE_MS });
  socket.once('connect', () => resolve('reached'));
  socket.once('timeout', () => resolve('silence'));
  socket.once('error', ({ code }: NodeJS.ErrnoException) => {
    if (code === 'ECONNREFUSED')
      resolve('reached'); // the other computer said no, so it was reached
    else resolve(code === 'EHOSTUNREACH' || code === 'EPERM' ? 'refused-by-system' : 'silence');
  });
  return promise.finally(() => socket.destroy());
}
