// Where a generated step gets its data.

import { isRecord, list, text } from '../../../base/loose.ts';
import { type DataSource, isOutputKey, resultKey, type WorkflowNode } from '../document/definition.ts';
import { graphOf } from '../document/graph.ts';

/** Kinds that a model may name. "human" comes from the repair that asks a person. */
const DATA_SOURCE_KINDS: ReadonlySet<unknown> = new Set(['connector', 'knowledge', 'upload', 'tool', 'upstream']);
/**
 * These limits keep what a model wrote from swelling the workflow. `MAX_REFS` holds for generated
 * sources only, not for those widened below.
 */
const MAX_REFS = 12;
const REF_CHARS = 120;
const NOTE_CHARS = 200;

/**
 * Gives nothing for a kind outside the set. A model may put one name or several into `ref`, and
 * more into `refs`: "a" with ["a ", "b"] becomes ref "a" and refs ["a", "b"].
 */
export function normalizeGeneratedDataSource(value: unknown): DataSource | undefined {
  if (!isRecord(value) || !DATA_SOURCE_KINDS.has(value.kind)) return undefined;
  const given = [...(Array.isArray(value.ref) ? value.ref : [value.ref]), ...list(value.refs)];
  // Trimmed and cut before the set is made, so that names which become equal count once.
  const refs = [...new Set(given.map((ref) => text(ref).trim().slice(0, REF_CHARS)).filter((ref) => ref !== ''))];
  const [ref] = refs;
  const note = text(value.note).trim().slice(0, NOTE_CHARS);
  return {
    kind: text(value.kind),
    ...(ref !== undefined && { ref }),
    ...(refs.length > 1 && { refs: refs.slice(0, MAX_REFS) }),
    ...(note !== '' && { note }),
  };
}

/** A step that joins several branches gets the results of all of them. */
export function widenUpstreamDataSources(nodes: readonly WorkflowNode[]): void {
  const graph = graphOf(nodes);
  for (const { id, config } of nodes) {
    const source = config?.dataSource;
    if (!config || source?.kind !== 'upstream') continue;
    // The start isn't counted, so a step behind the start and one other step stays as it is.
    const before = graph.predecessorsOf(id).filter(({ type }) => type !== 'start');
    if (before.length < 2) continue;
    const results = before.map((node) => {
      const outputKey = node.config?.outputKey;
      return isOutputKey(outputKey) ? outputKey : resultKey(node.id);
    });
    // The step's own names come first, so an existing `ref` stays the first one. The config is
    // changed in place.
    const refs = [...new Set([source.ref ?? '', ...(source.refs ?? []), ...results])].filter((ref) => ref !== '');
    config.dataSource = { ...source, ref: refs[0] ?? '', refs };
  }
}
