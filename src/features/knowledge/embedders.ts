// Which models can turn texts into vectors, and how the ones of services are asked.

import { CodedError } from '../../base/codedError.ts';
import { list } from '../../base/loose.ts';
import { LOCAL_EMBEDDER_DIM, LOCAL_EMBEDDER_ID } from '../../base/textAnalysis/embedding.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { EmbedderOption, EmbedderSpec } from '../../bridge/requests/knowledge.ts';
import { YelvoApiClient } from '../../core/runtime/client.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { embedderSpec, localEmbedderSpec } from './library/embedderSpec.ts';

/**
 * Three minutes, as one call may carry many texts; a search with its single text gets eight
 * seconds.
 */
const DOCUMENTS_TIMEOUT_MS = 180_000;
const QUERY_TIMEOUT_MS = 8000;

/**
 * The labels are keys here and go through t only when embedderOptions is called, so the list
 * itself holds no translated text.
 */
const services: readonly { readonly backend: string; readonly label: string }[] = [
  { backend: 'dashscope', label: i18nKey('通义千问向量服务（需配置阿里云密钥）') },
  { backend: 'openai-compatible', label: i18nKey('兼容 OpenAI 的向量服务（需填接口地址与模型）') },
  { backend: 'cohere', label: i18nKey('Cohere 向量服务（海外，需配置密钥）') },
  { backend: 'voyage', label: i18nKey('Voyage 向量服务（海外，需配置密钥）') },
  { backend: 'bge-m3', label: i18nKey('本机高精度向量模型（需先安装运行组件）') },
];

/**
 * Services have no dim here: the length of their vectors isn't known before they answer, and
 * commitBuild puts it into the graph's embedder afterwards. The id is made of a prefix and the
 * backend, such as "yelvo:cohere", and embedderSpecFor compares against exactly this form.
 */
export const embedderOptions = (): readonly EmbedderOption[] => [
  { id: LOCAL_EMBEDDER_ID, label: t('本地向量（离线、免配置）'), dim: LOCAL_EMBEDDER_DIM },
  ...services.map(({ backend, label }) => ({ id: `yelvo:${backend}`, backend, label: t(label) })),
];

/** An unknown option is the local one. */
export const embedderSpecFor = (id: string): EmbedderSpec =>
  embedderOptions().some((option) => option.id === id) ? embedderSpec(id) : localEmbedderSpec;

export type EmbeddingService = Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken'>;

export interface RemoteEmbedders {
  readonly embed: (
    spec: EmbedderSpec,
    texts: readonly string[],
    signal: AbortSignal,
  ) => Promise<readonly (readonly number[])[]>;
  /**
   * Takes no signal: a query can't be cancelled, it only runs into its timeout.
   */
  readonly embedQuery: (spec: EmbedderSpec, text: string) => Promise<readonly number[]>;
}

export function remoteEmbedders(service: EmbeddingService | null): RemoteEmbedders {
  // Both ways of embedding end here; they differ in inputType, timeout and signal.
  async function vectorsOf(
    { backend, model }: EmbedderSpec,
    texts: readonly string[],
    inputType: 'document' | 'query',
    timeoutMs: number,
    signal?: AbortSignal,
  ) {
    // Without a service the status is undefined, so null ends in the same error as one that isn't
    // ready.
    if (service?.getStatus() !== 'ready') throw new CodedError('SERVICE_NOT_READY', t('AI 服务还没启动'));
    // Made for each call, so a base URL that has changed since the last call is picked up.
    const client = new YelvoApiClient({ baseUrl: service.getBaseUrl(), getBearerToken: service.getBearerToken });
    const body = { backend, texts, model, inputType };
    const reply = (await client.post('/v1/embeddings', body, timeoutMs, undefined, signal)) as { vectors?: unknown };
    // The cast checks nothing about the vectors; embedQuery tests its own one below.
    return list(reply?.vectors) as readonly (readonly number[])[];
  }
  return {
    embed: (spec, texts, signal) => vectorsOf(spec, texts, 'document', DOCUMENTS_TIMEOUT_MS, signal),
    async embedQuery(spec, text) {
      // One text goes in, so only the first vector counts; an empty list leaves it undefined and
      // leads to NO_VECTORS.
      const [vector] = await vectorsOf(spec, [text], 'query', QUERY_TIMEOUT_MS);
      if (Array.isArray(vector)) return vector;
      throw new CodedError('NO_VECTORS', t('向量模型没有返回结果'));
    },
  };
}
