// What each of the last runs produced: the files that it was for, and those that it only needed on the way. It lives in
// memory; whoever opens an older run fills it again, from the run's folder or from a kept summary.

import { realpath, rm, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { literally } from '../../../base/literally.ts';
import { classifyPath, extensionOf, type FileClass, isDocument, toolingReason } from './classify.ts';
import { FolderListing } from './listing.ts';
import { collectPaths } from './pathsInText.ts';
import { workflowWorkspacePath } from './runFolder.ts';
import { CopyFinder, factsOf } from './sameFile.ts';

export interface RunArtifact extends FileClass {
  /** Absolute, as it was named. */
  readonly path: string;
  /** In bytes, when it was recorded. */
  readonly size: number;
}

export interface RunArtifactSummary {
  readonly runId: string;
  readonly deliverables: readonly RunArtifact[];
  readonly intermediates: readonly RunArtifact[];
  /** Kept as a restored summary had them. */
  readonly changes: readonly unknown[];
  /** What the intermediates take up. */
  readonly reclaimableBytes: number;
}

export interface CleanupPolicy {
  /** Nothing of so many newest runs is deleted. */
  readonly keepRecentRuns: number;
  /** Only tells what would go. */
  readonly dryRun: boolean;
}

export interface CleanupResult {
  readonly removed: readonly string[];
  readonly skipped: readonly string[];
  readonly freedBytes: number;
  readonly dryRun: boolean;
}

export interface EndedRun {
  /** Where its task works. */
  readonly workingRoot: string;
  /** Milliseconds since 1970. */
  readonly finishedAt: number;
}

interface RunEntry {
  readonly artifacts: Map<string, RunArtifact>;
  changes: readonly unknown[];
  /** What the user asked for. */
  request: string;
}

const MAX_RUNS = 200;
const MAX_SCANNED_FILES = 500;
/** What is deleted can't be brought back: whoever means it says so. */
const DEFAULT_CLEANUP_POLICY: CleanupPolicy = { keepRecentRuns: 5, dryRun: true };

export class RunArtifactLedger {
  /** The newest last. */
  readonly #runs = new BoundedMap<string, RunEntry>(MAX_RUNS);
  readonly #listing = new FolderListing();
  readonly #copies = new CopyFinder();

  /** False while nothing of it is recorded. */
  hasRun(runId: string): boolean {
    return (this.#runs.get(runId)?.artifacts.size ?? 0) > 0;
  }

  /** A file that the request asks for is no mere tool. */
  noteRequest(runId: string, text: string): void {
    this.#entryOf(runId).request = text;
  }

  /** The files that a step's result names. */
  async recordFromResult(runId: string, result: unknown): Promise<void> {
    await this.recordPaths(runId, await collectPaths(result));
  }

  async recordPaths(runId: string, paths: readonly string[], sizes?: ReadonlyMap<string, number>): Promise<void> {
    const { artifacts } = this.#entryOf(runId);
    const sizeOf = async (path: string) => sizes?.get(path) ?? (await stat(path).catch(() => undefined))?.size ?? 0;
    const found = await Promise.all(
      paths
        .filter((path) => !artifacts.has(path))
        .map(async (path) => ({ path, ...classifyPath(path), size: await sizeOf(path) })),
    );
    for (const artifact of found) if (!artifacts.has(artifact.path)) artifacts.set(artifact.path, artifact);
  }

  /** The files below a folder, the run's own as a rule. */
  async scanDir(runId: string, folder: string, maxFiles = MAX_SCANNED_FILES): Promise<void> {
    const files = await this.#listing.filesBelow(folder, maxFiles);
    await this.recordPaths(runId, [...files.keys()], files);
  }

  /** Takes back a kept summary; what was recorded meanwhile stays. */
  restore({ runId, deliverables, intermediates, changes }: RunArtifactSummary): void {
    const entry = this.#entryOf(runId);
    const recorded = [...entry.artifacts.values()];
    entry.artifacts.clear();
    for (const artifact of [...deliverables, ...intermediates.map(judgedAnew), ...recorded]) {
      if (!entry.artifacts.has(artifact.path)) entry.artifacts.set(artifact.path, artifact);
    }
    entry.changes = [...changes];
  }

  /** What is still there, each deliverable once. */
  async summary(runId: string): Promise<RunArtifactSummary> {
    const entry = this.#runs.get(runId);
    const { files, facts } = await filesOf(entry);
    const { deliverable = [], intermediate = [] } = Object.groupBy(files, ({ kind }) => kind);
    return {
      runId,
      deliverables: await this.#copies.withoutCopies(deliverable, facts),
      intermediates: intermediate,
      changes: entry?.changes ?? [],
      reclaimableBytes: intermediate.reduce((sum, { size }) => sum + size, 0),
    };
  }

  /**
   * Deletes a run's intermediates. Results name files of the user's own as well, and people work on in the run's folder:
   * only what really lies there goes, unless it changed after the run or another run delivers it.
   */
  async cleanup(
    runId: string,
    { workingRoot, finishedAt }: EndedRun,
    { keepRecentRuns, dryRun }: CleanupPolicy = DEFAULT_CLEANUP_POLICY,
  ): Promise<CleanupResult> {
    const { files, facts } = await filesOf(this.#runs.get(runId));
    const intermediates = files.filter(({ kind }) => kind === 'intermediate');
    const isRecent = keepRecentRuns > 0 && [...this.#runs.keys()].slice(-keepRecentRuns).includes(runId);
    const runFolder = workflowWorkspacePath(workingRoot, runId);
    const folder = dryRun || isRecent ? undefined : await realpath(runFolder).catch(() => undefined);
    const delivered = folder ? await this.#delivered() : new Set();
    const removed: RunArtifact[] = [];
    for (const artifact of intermediates) {
      const { realPath, changedAt } = facts.get(artifact.path) ?? {};
      if (!folder || !realPath || !isPathInside(folder, realPath) || delivered.has(realPath)) continue;
      if (changedAt === undefined || changedAt > finishedAt) continue;
      const isGone = await rm(realPath, { force: true }).then(
        () => true,
        () => false,
      );
      if (isGone) removed.push(artifact);
    }
    return {
      removed: removed.map(({ path }) => path),
      skipped: intermediates.filter((artifact) => !removed.includes(artifact)).map(({ path }) => path),
      freedBytes: removed.reduce((sum, { size }) => sum + size, 0),
      dryRun,
    };
  }

  /** The real paths of what any known run is for. */
  async #delivered(): Promise<ReadonlySet<string | undefined>> {
    const delivered = new Set<string | undefined>();
    for (const entry of this.#runs.values()) {
      const { files, facts } = await filesOf(entry);
      for (const { kind, path } of files) if (kind === 'deliverable') delivered.add(facts.get(path)?.realPath);
    }
    return delivered;
  }

  #entryOf(runId: string): RunEntry {
    const known = this.#runs.get(runId);
    if (known) return known;
    const entry: RunEntry = { artifacts: new Map(), changes: [], request: '' };
    this.#runs.set(runId, entry);
    return entry;
  }
}

/** Those that are still there. */
async function filesOf(entry: RunEntry | undefined) {
  const recorded = [...(entry?.artifacts.values() ?? [])];
  const facts = await factsOf(recorded.map(({ path }) => path));
  const present = recorded.filter(({ path }) => facts.has(path));
  return { files: withTooling(present, entry?.request ?? ''), facts };
}

/** Rules change: what counts as a deliverable today isn't hidden because it once didn't. */
function judgedAnew(artifact: RunArtifact): RunArtifact {
  const today = classifyPath(artifact.path);
  return today.kind === 'deliverable' ? { ...artifact, ...today } : artifact;
}

/** Where a run made documents, scripts and previews only served to make them, unless the user asked for them. */
function withTooling(files: readonly RunArtifact[], request: string): readonly RunArtifact[] {
  if (!files.some(({ kind, path }) => kind === 'deliverable' && isDocument(path))) return files;
  return files.map((file) => {
    const reason = file.kind === 'deliverable' ? toolingReason(file.path) : undefined;
    return reason && !isAskedFor(file.path, request) ? { ...file, kind: 'intermediate', reason } : file;
  });
}

/** By its name or its kind: "a .py file", "as png". */
function isAskedFor(path: string, request: string): boolean {
  const kind = literally(extensionOf(path).slice(1));
  return (
    request.toLowerCase().includes(basename(path).toLowerCase()) ||
    new RegExp(`(?:^|[^a-z0-9_.])\\.?${kind}(?![a-z0-9])`, 'i').test(request)
  );
}
