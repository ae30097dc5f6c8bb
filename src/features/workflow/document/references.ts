// Keeps data flowing when steps move or go: whoever read the result of a step that no longer comes before it reads that of
// the nearest step that does. These functions change the given steps.

import { isRecord, list, text } from '../../../base/loose.ts';
import { conditionField, renameConditionVariables } from './condition.ts';
import { EXTERNAL_DATA_SOURCES } from './dataSources.ts';
import { type DataInput, type DataSource, type NodeConfig, resultKey, type WorkflowNode } from './definition.ts';
import { ancestorsOf, descendantsOf, graphOf } from './graph.ts';
import { CONTRACT_FIELDS, MAX_DEPTH, producedVariables, referencesOf } from './variables.ts';

/** New names by old ones; nothing drops the reference. */
export type RenamedVariables = ReadonlyMap<string, string | undefined>;

/** The nearest step of work that leads here. A branch is looked through: it gives no data. */
export function stepBefore(
  nodes: readonly WorkflowNode[],
  nodeId: string,
  isCandidate: (node: WorkflowNode) => boolean = () => true,
): WorkflowNode | undefined {
  // Filtered before the walk, so a refused step is neither found nor looked through.
  const candidates = nodes.filter(isCandidate);
  // Holds the step itself from the start, so on a cycle it is never given as its own predecessor.
  const seen = new Set([nodeId]);
  // Grows while it is walked.
  const open = new Set([nodeId]);
  for (const id of open) {
    for (const node of candidates) {
      // Steps equally near are tried in document order, and the first that is no branch or start
      // wins.
      if (seen.has(node.id) || !node.next.includes(id)) continue;
      seen.add(node.id);
      if (node.type === 'branch') open.add(node.id);
      else if (node.type !== 'start') return node;
    }
  }
  return undefined;
}

/** What the step before gives in place of another step's variable: the same kind of thing if it can. */
function replacementOf(variable: string, ownerId: string, before: WorkflowNode): string {
  const own = producedVariables(before);
  // The 6 stands for `node_` and the underscore behind the id. For `node_b_data` of `b`, the cut
  // at 7 leaves `data`, which makes `node_a_data` if `a` comes before. A name such as `sales` has
  // no such form and falls to the result.
  const alike = variable.startsWith(`node_${ownerId}_`) && `node_${before.id}_${variable.slice(ownerId.length + 6)}`;
  return alike && own.includes(alike) ? alike : resultKey(before.id);
}

/**
 * Needs the step still in place with its edges; for an unknown id nothing happens. Each variable
 * it produced is mapped to one of the nearest step before, and all other steps are then rewritten
 * with that map.
 */
export function retargetRemovedNodeRefs(nodes: readonly WorkflowNode[], removedId: string): void {
  const removed = nodes.find(({ id }) => id === removedId);
  if (!removed) return;
  const before = stepBefore(nodes, removedId);
  const renamed = new Map(
    producedVariables(removed).map((name) => [name, before && replacementOf(name, removedId, before)]),
  );
  const source = removed.config?.dataSource;
  // Only when no step comes before: readers then use the outside source of the removed step
  // directly.
  const fallback = !before && EXTERNAL_DATA_SOURCES.has(source?.kind) ? source : undefined;
  for (const node of nodes) if (node !== removed && node.config) swapUpstreamRefs(node, renamed, fallback);
}

/**
 * The id may contain underscores itself: the ending must close the name, so `node_get_data_result`
 * gives `get_data`.
 */
const ownedName = /^node_(.+?)_(?:result|data|choice|last_rejection)$/;

/** After a person drew other edges. */
export function followDrawnDataFlow(nodes: readonly WorkflowNode[]): void {
  const start = nodes.find(({ type }) => type === 'start');
  if (!start) return;
  const all = graphOf(nodes);
  // Steps that the start does not lead to are neither changed nor used as a replacement.
  const reached = new Set([start, ...descendantsOf(all, start.id)]);
  const graph = graphOf(nodes.filter((node) => reached.has(node)));
  // A map keeps the last pair for a name, so going backwards lets the first producer in the
  // document win.
  const producers = new Map(
    nodes.toReversed().flatMap((node) => producedVariables(node).map((name) => [name, node.id])),
  );
  const ownerOf = (name: string): string | undefined => {
    const named = ownedName.exec(name)?.[1];
    // A name that no step produces counts as owned only if its form names a step that is gone.
    // Others, such as `HOME`, have no owner and stay.
    return producers.get(name) ?? (named !== undefined && !all.byId.has(named) ? named : undefined);
  };
  for (const node of graph.nodes) {
    if (node.type === 'start' || node.type === 'end' || !node.config) continue;
    const names = [...referencesOf(node)];
    const before = names.length > 0 && stepBefore(nodes, node.id, (one) => reached.has(one));
    // Without a step to read from instead, the references stay as they are.
    if (!before) continue;
    const available = new Set(ancestorsOf(graph, node.id).flatMap(producedVariables));
    const below = new Set(descendantsOf(all, node.id).map(({ id }) => id));
    const renamed = new Map<string, string>();
    for (const name of names) {
      const owner = available.has(name) ? undefined : ownerOf(name);
      // What remains for renaming is a variable whose owner is gone or now comes after this step.
      // An owner on a parallel way is left alone.
      if (owner === undefined || owner === node.id || (all.byId.has(owner) && !below.has(owner))) continue;
      renamed.set(name, replacementOf(name, owner, before));
    }
    if (renamed.size > 0) swapUpstreamRefs(node, renamed);
  }
}

/** Gives the step other names for the variables that it reads. */
export function swapUpstreamRefs(node: WorkflowNode, renamed: RenamedVariables, fallback?: DataSource): void {
  // Builds a new config, so the old object stays unchanged. Only placeholders in texts are
  // replaced here; the fields below hold bare names and are handled one by one.
  const config = withTexts(node.config ?? {}, renamed, 0) as NodeConfig;
  if (config.dataSource?.kind === 'upstream') {
    const source = withSources(config.dataSource, renamed, fallback);
    if (source) config.dataSource = source;
    else delete config.dataSource;
  }
  if (Array.isArray(config.inputs)) {
    config.inputs = config.inputs.flatMap((input): DataInput[] => {
      // An input from elsewhere may have the same key by chance and is kept.
      if (!isRecord(input) || input.from !== 'upstream' || !renamed.has(text(input.key))) return [input];
      const key = renamed.get(text(input.key));
      return key === undefined ? [] : [{ ...input, key }];
    });
  }
  for (const field of ['inputKey', 'optionsFrom']) {
    const name = config[field];
    if (typeof name !== 'string' || !renamed.has(name)) continue;
    config[field] = renamed.get(name);
    // Removes the field altogether, so that no key with an undefined value is left behind.
    if (config[field] === undefined) delete config[field];
  }
  const field = conditionField(node);
  const condition = field && config[field];
  if (field && typeof condition === 'string') {
    config[field] = renameConditionVariables(condition, node.type === 'loop', (name) => renamed.get(name));
  }
  node.config = config;
}

function withTexts(value: unknown, renamed: RenamedVariables, depth: number): unknown {
  // Ends the recursion; anything nested deeper is kept unchanged.
  if (depth > MAX_DEPTH) return value;
  if (typeof value === 'string') {
    // One blank before the placeholder is matched too, so that dropping it turns `Sum ${x} up`
    // into `Sum up` without a double blank.
    return value.replace(/( ?)\$\{(\w+)\}/g, (whole: string, blank: string, name: string) => {
      if (!renamed.has(name)) return whole;
      const other = renamed.get(name);
      return other === undefined ? '' : `${blank}\${${other}}`;
    });
  }
  if (Array.isArray(value)) return value.map((item) => withTexts(item, renamed, depth + 1));
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).map(([field, inner]) => [
    field,
    CONTRACT_FIELDS.has(field) ? inner : withTexts(inner, renamed, depth + 1),
  ]);
  return Object.fromEntries(fields);
}

function withSources(given: DataSource, renamed: RenamedVariables, fallback?: DataSource): DataSource | undefined {
  const source = { ...given };
  if (source.ref !== undefined && renamed.has(source.ref)) {
    const ref = renamed.get(source.ref);
    // Losing the main reference gives up the whole source, `refs` included. The fallback is copied
    // so that several readers do not share one object.
    if (ref === undefined) return fallback && { ...fallback };
    source.ref = ref;
  }
  if (!Array.isArray(source.refs)) return source;
  const names = list(source.refs).flatMap((name) => {
    if (typeof name !== 'string') return [];
    // An empty list makes `flatMap` leave out a dropped name.
    return renamed.has(name) ? (renamed.get(name) ?? []) : name;
  });
  const refs = [...new Set(names)];
  const [first] = refs;
  if (refs.length > 1) source.refs = refs;
  else delete source.refs;
  // Keeps `ref` in line with `refs`: a single remaining name moves into `ref` alone, and among
  // several `ref` must be one of them, else the first is taken. If none remain, `ref` stays.
  if (first !== undefined && (refs.length === 1 || !refs.includes(source.ref ?? ''))) source.ref = first;
  return source;
}
