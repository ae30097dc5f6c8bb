// Whether a model answers within the company: on this computer, or on a host that the company has named as its own.

import { i18nKey } from './texts/translate.ts';

/** Said when another model than the company's own would read a conversation. */
export const HOLDS_COMPANY_DATA = i18nKey(
  '这个对话里有「不出网」数据源的数据，只有公司自己的模型能继续。请换回公司自己的模型，或新开一个对话',
);

export interface ModelPlace {
  readonly provider?: string | undefined;
  readonly model?: string | undefined;
  readonly baseUrl?: string | undefined;
}

/** Providers that people run themselves. */
const LOCAL_MODEL_SLUGS: ReadonlySet<string> = new Set([
  ...['ollama', 'vllm', 'llamacpp', 'llama-cpp', 'llama_cpp', 'lmstudio', 'lm-studio'],
  ...['local', 'self-hosted', 'self_hosted', 'localai', 'bge-local'],
]);
const LOOPBACK_RE = /^(?:localhost|127(?:\.\d{1,3}){3}|::1|0\.0\.0\.0)$/i;

export const isLoopbackHost = (host: string): boolean => LOOPBACK_RE.test(host);

/** The host of an address, which may come without a scheme. Empty when there is none. */
export function hostOf(baseUrl: string | undefined): string {
  const written = (baseUrl ?? '').trim();
  const authority = written.replace(/^.*?:\/\//, '').replace(/[/?].*$/s, '');
  const host = authority.slice(authority.lastIndexOf('@') + 1);
  if (host.startsWith('[')) return host.slice(1).replace(/\].*$/, '').trim();
  // A bare IPv6 address has colons of its own.
  return (host.split(':').length === 2 ? host.replace(/:.*$/, '') : host).trim();
}

/** Addresses of private networks count only when they were named. */
export function endpointIsOnPrem(model: ModelPlace | undefined, privateHosts: readonly string[] = []): boolean {
  if (!model) return false;
  if (LOCAL_MODEL_SLUGS.has((model.provider ?? '').trim().toLowerCase())) return true;
  const host = hostOf(model.baseUrl).toLowerCase();
  if (host === '') return false;
  return isLoopbackHost(host) || privateHosts.some((own) => host === own || host.endsWith(`.${own}`));
}
