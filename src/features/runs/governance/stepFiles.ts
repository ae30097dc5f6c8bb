// The files that count as a step's work, among all that several steps write into one folder.

import { access, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { text } from '../../../base/loose.ts';
import { writtenArtifactPaths } from '../../conversations/transcripts/toolOutputs.ts';
import { baseNameOf, DELIVERABLE_FILE, isHandoffCopy, mentionsFile } from '../acceptance/fileNames.ts';
import { ancestorsOf } from '../verdict/decisions.ts';
import type { NodeAttempt } from './attempt.ts';
import { changesSince } from './fileChanges.ts';
import { relativeToRoot } from './places.ts';
import { readManifest } from './restore.ts';
import type { RunGovernance } from './runGovernance.ts';

const MAX_SOURCE_FILES = 20;

/** By its tools, as they named it. */
export const writtenBy = ({ toolCalls }: Pick<NodeAttempt, 'toolCalls'>): readonly string[] =>
  writtenArtifactPaths(toolCalls);

/**
 * Paths within the run's folder. When several steps worked at once, those that this one's tools wrote, and those that it
 * speaks of and nobody else wrote.
 */
export async function ownChanges(
  governance: RunGovernance,
  attempt: NodeAttempt,
  said: string,
): Promise<readonly string[]> {
  const { before, node, overlapped } = attempt;
  const root = governance.needs.runDir();
  const written = new Set(writtenBy(attempt).flatMap((path) => relativeToRoot(root, path) ?? []));
  if (!before) return [...written];
  const { created, modified } = await changesSince(root, before.before);
  const changed = [...created, ...modified].filter((path) => !isHandoffCopy(path));
  if (!overlapped) return changed;
  const others = await othersFiles(governance, node.id, root);
  return changed.filter((path) => written.has(path) || (!others.has(path) && mentionsFile(said, path)));
}

/** What steps that don't lead to this one wrote into the run's folder. */
async function othersFiles(
  { attempts, needs, state }: RunGovernance,
  nodeId: string,
  root: string,
): Promise<ReadonlySet<string>> {
  const before = ancestorsOf(needs.workflow.nodes, nodeId);
  const finished = Object.entries(state.snapshots).filter(([id]) => id !== nodeId && !before.has(id));
  const manifests = await Promise.all(finished.map(([, { manifest }]) => readManifest(manifest)));
  const atWork = attempts.filter(({ node }) => node.id !== nodeId).flatMap(writtenBy);
  return new Set([
    ...manifests.flatMap((manifest) => (manifest ? [...manifest.created, ...manifest.modified] : [])),
    ...atWork.flatMap((path) => relativeToRoot(root, path) ?? []),
  ]);
}

/** Results outside the run's folder: in folders that the request names or steps share, or kept from the run before. */
export async function filesElsewhere(
  { needs }: RunGovernance,
  attempt: NodeAttempt,
  changed: readonly string[],
): Promise<readonly string[]> {
  const { requestedOutput, sharedDataDirs } = needs;
  const folders = [...new Set([...sharedDataDirs, ...requestedOutput.dirs, ...needs.sourceRunDirs()])];
  const named = Array.from(
    text(attempt.node.config?.deliverable).matchAll(new RegExp(DELIVERABLE_FILE, 'gi')),
    ([name]) => name.replace(/^\/+/, ''),
  );
  const found: string[] = [];
  for (const name of new Set(named)) {
    const isHere = changed.some((path) => baseNameOf(path) === name) || (await isThere(join(needs.runDir(), name)));
    if (isHere) continue;
    for (const folder of folders) {
      const path = join(folder, name);
      const since = requestedOutput.dirs.includes(folder) ? requestedOutput.since() : 0;
      const file = await stat(path).catch(() => undefined);
      if (!file?.isFile() || file.mtimeMs < since) continue;
      found.push(path);
      break;
    }
  }
  for (const path of writtenBy(attempt)) {
    const isMeant = isAbsolute(path) && folders.some((folder) => isPathInside(folder, path));
    if (isMeant && (await isThere(path))) found.push(path);
  }
  return [...new Set(found)].slice(0, MAX_SOURCE_FILES);
}

/** Of the steps that lead to this one. */
export function upstreamFiles({ needs, state }: RunGovernance, nodeId: string): readonly string[] {
  const before = ancestorsOf(needs.workflow.nodes, nodeId);
  return [...before].flatMap((id) => state.verdicts[id]?.files ?? []);
}

const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
