// Fetches a file that a market publishes. One deadline holds for all redirects together; where one code host can't be
// reached, its mirror serves.

import { CodedError } from '../../../base/codedError.ts';
import { withMirrorFallback } from '../../../base/codeHosts.ts';
import { hostOf, isLoopbackHost } from '../../../base/onPremises.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

const MARKET_TIMEOUT_MS = 30_000;
const MAX_REDIRECTS = 5;

const tooSlow = () => new CodedError('MARKET_TIMEOUT', t('下载超时，请检查网络后再试'));

/** `deadline` in milliseconds since 1970. */
export async function httpGetBufferOnce(
  url: string,
  redirects = MAX_REDIRECTS,
  deadline = Date.now() + MARKET_TIMEOUT_MS,
): Promise<Buffer> {
  const left = deadline - Date.now();
  if (left <= 0) throw tooSlow();
  const signal = AbortSignal.timeout(left);
  try {
    for (let [address, count] = [url, redirects]; ; count--) {
      if (!isSafe(address)) throw new Error(`not an encrypted address: ${address}`);
      const answer = await systemFetch(address, { redirect: 'manual', signal });
      const next = answer.status >= 300 && answer.status < 400 ? answer.headers.get('location') : null;
      if (next === null) {
        if (answer.status !== 200) throw new Error(`HTTP ${answer.status} ${address}`);
        return Buffer.from(await answer.arrayBuffer());
      }
      await answer.body?.cancel();
      if (count <= 0) throw new CodedError('TOO_MANY_REDIRECTS', t('重定向过多：{url}', { url: address }));
      address = new URL(next, address).href;
    }
  } catch (error) {
    throw signal.aborted ? tooSlow() : error;
  }
}

/** Without encryption only this computer itself is asked. */
const isSafe = (address: string) =>
  address.startsWith('https://') || (address.startsWith('http://') && isLoopbackHost(hostOf(address)));

/** A file of the vendor's, from whichever host has it. */
export const httpGetBuffer = (url: string, budgetMs = MARKET_TIMEOUT_MS): Promise<Buffer> =>
  withMirrorFallback(url, (candidate) => httpGetBufferOnce(candidate, MAX_REDIRECTS, Date.now() + budgetMs));
