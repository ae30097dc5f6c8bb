// Which model turns a graph's texts into vectors.

import { LOCAL_EMBEDDER_DIM, LOCAL_EMBEDDER_ID } from '../../../base/textAnalysis/embedding.ts';
import type { EmbedderSpec } from '../../../bridge/requests/knowledge.ts';

export const localEmbedderSpec: EmbedderSpec = {
  id: LOCAL_EMBEDDER_ID,
  dim: LOCAL_EMBEDDER_DIM,
  backend: LOCAL_EMBEDDER_ID,
};

/** By its id. How long the vectors of other services are, the first build tells. */
export const embedderSpec = (id: string): EmbedderSpec =>
  id === '' || id === LOCAL_EMBEDDER_ID
    ? localEmbedderSpec
    : { id, dim: 0, backend: id.replace(/^(?:yelvo|custom):/, '') };

/** Asked for each of thousands of papers. */
const fingerprints = new WeakMap<EmbedderSpec, string>();

/** Two embedders with the same one give comparable vectors. */
export function embedderFingerprint(spec: EmbedderSpec): string {
  const known = fingerprints.get(spec) ?? [spec.id, spec.backend, spec.model].join('|');
  fingerprints.set(spec, known);
  return known;
}
