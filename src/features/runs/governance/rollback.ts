// Takes back what steps of a finished run did to the files in its folder.

import type { RolledBack } from '../../../bridge/requests/taskRuns.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { descendantsOf, graphOf } from '../../workflow/document/graph.ts';
import { readManifest, restoreManifest } from './restore.ts';
import type { GovState } from './state.ts';

export interface Rollback {
  readonly runDir: string;
  readonly gov: Pick<GovState, 'snapshots'>;
  readonly workflow: Pick<WorkflowDefinition, 'nodes'>;
  readonly nodeId: string;
  /** This step alone, or all that follows it, too. */
  readonly mode: 'retry_node' | 'rerun_from';
  /** Only tells what would change. */
  readonly dryRun?: boolean | undefined;
}

type Files = Pick<RolledBack, 'restored' | 'unattributed' | 'unrestorable'>;

export function rollbackRun({ runDir, gov, workflow, nodeId, mode, dryRun }: Rollback): Promise<Files> {
  const nodeIds = mode === 'rerun_from' ? downstreamNodes(workflow, nodeId) : [nodeId];
  return restoreNodes(runDir, gov, nodeIds, { dryRun });
}

/** The step itself first. */
const downstreamNodes = ({ nodes }: Pick<WorkflowDefinition, 'nodes'>, nodeId: string): readonly string[] => [
  nodeId,
  ...descendantsOf(graphOf(nodes), nodeId).map(({ id }) => id),
];

/** Whatever came last is taken back first. A step whose notes can't be read stays as it is. */
async function restoreNodes(
  runDir: string,
  { snapshots }: Pick<GovState, 'snapshots'>,
  nodeIds: readonly string[],
  options: { readonly dryRun?: boolean | undefined } = {},
): Promise<Files> {
  const files = nodeIds.flatMap((id) => snapshots[id]?.manifest ?? []);
  const manifests = (await Promise.all(files.map(readManifest))).filter((manifest) => manifest !== undefined);
  const [restored, unattributed] = [new Set<string>(), new Set<string>()];
  const unrestorable = new Map<string, Files['unrestorable'][number]>();
  for (const manifest of manifests.toSorted((a, b) => b.takenAt - a.takenAt)) {
    const result = await restoreManifest(manifest, runDir, options);
    for (const path of result.restored) restored.add(path);
    for (const path of result.unattributed) unattributed.add(path);
    for (const entry of result.unrestorable) unrestorable.set(entry.path, entry);
  }
  return {
    restored: [...restored],
    unattributed: [...unattributed].filter((path) => !restored.has(path)),
    unrestorable: [...unrestorable.values()],
  };
}
