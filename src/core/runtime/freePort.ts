// A port of this computer that nobody listens on.

import { once } from 'node:events';
import { createServer } from 'node:net';
import { t } from '../../base/texts/translate.ts';

export async function findFreePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const address = probe.address();
  probe.close();
  if (typeof address !== 'object' || !address) throw new Error(t('无法从 net server 读取端口'));
  await once(probe, 'close');
  return address.port;
}
