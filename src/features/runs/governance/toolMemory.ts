// What the tools of a run found out, so that no step looks up again what another one knows. A result is forgotten once what
// it tells may have changed. Long results lie in the run's folder as files, where employees can read them, too.

import { statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { record, text } from '../../../base/loose.ts';
import { bigramsOf, shareFound } from '../../../base/textSimilarity.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { normalizeAbs, writePaths } from '../../../core/approvals/call/writtenPaths.ts';
import { toolInputDigest } from '../../../core/engines/protocol/toolCalls.ts';
import { GOVERNANCE_DIR } from '../../tasks/runFiles/runFolder.ts';
import { toolsetOfTool } from '../../workflow/toolsets.ts';
import { factsOfFile } from './fileChanges.ts';
import {
  ANCHOR_PRIOR_RESULTS_MAX,
  TOOL_MEMORY_MAX_ENTRIES,
  TOOL_MEMORY_SUMMARY_CHARS,
  WEB_RESULT_TTL_MS,
} from './limits.ts';
import { ownPlace } from './places.ts';
import type { KnownResult, StoredToolMemory } from './state.ts';

const BRIEF_CHARS = 120;
/** How much of what a result tells has to be about the step. */
const LEAST_IN_COMMON = 0.15;
/** What other tools tell, such as a browser, is over with the moment. */
const TELLS_FACTS = /^(?:file|web|skills|data_query|erp_biz|mcp-.*)$/;

interface FinishedCall {
  readonly nodeId: string;
  readonly toolUseId: string;
  readonly toolName: string;
  readonly toolInput: unknown;
  readonly output: string;
}

export class ToolMemory {
  readonly #store: StoredToolMemory;
  readonly #runDir: () => string;
  readonly #now: () => number;
  readonly #saving = new WeakMap<KnownResult, Promise<void>>();

  /** `store` is kept with the run. */
  constructor(store: StoredToolMemory, runDir: () => string, now: () => number = Date.now) {
    this.#store = store;
    this.#runDir = runDir;
    this.#now = now;
  }

  lookup(toolName: string, toolInput: unknown): KnownResult | undefined {
    const key = keyOf(toolName, toolInput);
    return this.#store.entries.find((entry) => entry.key === key && this.#isFresh(entry));
  }

  /** Gives the earlier call that told the same, if there was one. */
  record({ nodeId, toolName, toolInput, toolUseId, output }: FinishedCall): KnownResult | undefined {
    const known = this.lookup(toolName, toolInput);
    if (known?.toolUseId === toolUseId || !TELLS_FACTS.test(toolsetOfTool(toolName) ?? '')) return undefined;
    this.#store.count += 1;
    const entry: KnownResult = {
      ...{ nodeId, toolName, toolUseId, key: keyOf(toolName, toolInput), ordinal: this.#store.count, at: this.#now() },
      brief: briefOf(toolInput),
      summary: headOf(output, TOOL_MEMORY_SUMMARY_CHARS),
      paths: writePaths(toolInput, undefined, toolName).map((path) => this.#absolute(path)),
    };
    const others = this.#store.entries.filter(({ key }) => key !== entry.key);
    this.#store.entries = [...others, entry].slice(-TOOL_MEMORY_MAX_ENTRIES);
    if (output.length > TOOL_MEMORY_SUMMARY_CHARS) this.#saving.set(entry, this.#keepWhole(entry, output));
    return known?.summary === entry.summary ? known : undefined;
  }

  /** Of other steps, what is most about this one first. */
  priorResults(nodeId: string, query: string): readonly KnownResult[] {
    const wanted = bigramsOf(query);
    return this.#store.entries
      .filter((entry) => entry.nodeId !== nodeId && this.#isFresh(entry))
      .map((entry) => ({ entry, share: shareFound(bigramsOf(entry.brief + entry.summary), wanted) }))
      .filter(({ share }) => share >= LEAST_IN_COMMON)
      .toSorted((a, b) => b.share - a.share)
      .slice(0, ANCHOR_PRIOR_RESULTS_MAX)
      .map(({ entry }) => entry);
  }

  /** Nothing when the whole text is gone. Employees can change its file, or put a link to somebody else's in its place. */
  async fullText(entry: KnownResult): Promise<string | undefined> {
    await this.#saving.get(entry);
    const { file, isCut, summary } = entry;
    if (!isCut) return summary;
    if (file === undefined || !(await factsOfFile(file))) return undefined;
    const whole = await readFile(file, 'utf8').catch(() => undefined);
    return whole !== undefined && basename(file) === fileNameOf(entry, whole) ? whole : undefined;
  }

  /** Something was written there. Without paths it may have been anywhere on this computer. */
  noteWrites(paths: readonly string[]): void {
    const written = paths.map((path) => this.#absolute(path));
    const isTouched = (known: string) => written.some((path) => isPathInside(known, path) || isPathInside(path, known));
    this.#store.entries = this.#store.entries.filter(
      ({ paths: read, toolName }) =>
        toolsetOfTool(toolName) === 'web' || (written.length > 0 && read.length > 0 && !read.some(isTouched)),
    );
  }

  /** People may have changed a file, too. */
  #isFresh({ at, paths, toolName }: KnownResult): boolean {
    if (toolsetOfTool(toolName) !== 'file') return this.#now() - at < WEB_RESULT_TTL_MS;
    return paths.every((path) => (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) <= at);
  }

  #absolute(path: string): string {
    return normalizeAbs(path) ?? resolve(this.#runDir(), path);
  }

  async #keepWhole(entry: KnownResult, output: string): Promise<void> {
    entry.isCut = true;
    const file = ownPlace(this.#runDir(), `${GOVERNANCE_DIR}/results/${fileNameOf(entry, output)}`);
    if (file === undefined) return;
    try {
      await writeFileAtomic(file, output, { fsync: false });
      entry.file = file;
    } catch {
      // The call can be made again.
    }
  }
}

const fileNameOf = ({ key }: KnownResult, output: string): string => `${sha256Hex(key + output).slice(0, 24)}.txt`;

const keyOf = (toolName: string, toolInput: unknown): string => `${toolName}:${toolInputDigest(toolInput ?? {})}`;

const briefOf = (toolInput: unknown): string =>
  headOf(
    Object.values(record(toolInput))
      .flatMap((value) => text(value).replaceAll(/\s+/g, ' ').trim() || [])
      .join(', '),
    BRIEF_CHARS,
  );
