// Every outside address and account that models come from. All of it serves strangers as well, so nothing from there is
// taken without its digest.

import type { Environment } from '../../../base/processes/environment.ts';

/** Model hubs. Their addresses are compared with each other, so they are always written like this. */
export const HUBS = {
  /** Has copies of some models; it has an interface of its own. */
  cn: 'https://www.modelscope.cn',
  /** The same as the global one, nearer to mainland China. */
  mirror: 'https://hf-mirror.com',
  global: 'https://huggingface.co',
} as const;

/** Tells in which country this computer is. */
export const LOCATION_SERVICE = 'https://ipwho.is/';

/** Publishes the whisper models on the global hub. */
export const WHISPER_ACCOUNT = 'Systran';

/** Whoever publishes the copies of the whisper models on the domestic hub. */
export const domesticAccount = (env: Environment = process.env): string =>
  env.QUORVANE_MODELSCOPE_ACCOUNT?.trim() || 'pengzhendong';

const SHERPA_RELEASES = 'https://github.com/k2-fsa/sherpa-onnx/releases/download';

/** Each fetches the whole address that is written behind it. */
export const GITHUB_PROXIES: readonly string[] = [
  'https://ghfast.top/',
  'https://gh-proxy.com/',
  'https://ghproxy.net/',
  'https://ghproxy.cc/',
];
/** So many are worth trying where the code host itself can be reached. */
const PROXIES_ABROAD = 2;

/** `QUORVANE_GITHUB_PROXIES` names others, with commas between them: they come and go. */
function githubProxies(env: Environment): readonly string[] {
  const own = (env.QUORVANE_GITHUB_PROXIES ?? '').split(',').map((each) => each.trim());
  const usable = own.filter((each) => URL.canParse(each)).map((each) => each.replace(/\/*$/, '/'));
  return usable.length > 0 ? usable : GITHUB_PROXIES;
}

/** What to put before an address of the public code host, in the order to try; the empty one is the host itself. */
export function githubUrlPrefixes(domestic: boolean, env: Environment = process.env): string[] {
  const proxies = githubProxies(env);
  return domestic ? [...proxies, ''] : ['', ...proxies.slice(0, PROXIES_ABROAD)];
}

export interface ReleaseUrls {
  readonly official: readonly string[];
  readonly proxied: readonly string[];
  /** All that are worth trying from here, the best first. */
  readonly all: readonly string[];
}

/** Where the archive of a release of the speech toolkit can be had. */
export function sherpaReleaseUrls(
  tag: string,
  name: string,
  domestic: boolean,
  env: Environment = process.env,
): ReleaseUrls {
  const file = `${name}.tar.bz2`;
  const official = `${SHERPA_RELEASES}/${tag}/${file}`;
  const mirror = env.QUORVANE_MODEL_MIRROR?.trim().replace(/\/+$/, '');
  const own = mirror ? [`${mirror}/sherpa-onnx/${tag}/${file}`] : [];
  const proxied = githubProxies(env).map((proxy) => proxy + official);
  return {
    official: [official],
    proxied: [...own, ...proxied],
    all: domestic ? [...own, ...proxied, official] : [official, ...own, ...proxied.slice(0, PROXIES_ABROAD)],
  };
}
