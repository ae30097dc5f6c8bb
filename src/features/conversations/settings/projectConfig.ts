// What small files in a project's folders say about work there: the mode, how hard to think, the model, how many hooks. The
// file that lies deeper goes first. A file that can't be read or says nonsense stops nothing: its problems are listed.

import { lstatSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { isRecord, jsonIn, present, text } from '../../../base/loose.ts';
import type { ThinkingLevel } from '../../../bridge/vocabulary/thinking.ts';
import { type ConversationMode, isConversationMode } from '../../../core/approvals/modes.ts';
import { mayInstruct, searchDirs } from '../context/instructionFiles.ts';
import { thinkingLevelOf } from './thinking.ts';

const PROJECT_CONFIG_FILE = join('.quorvane', 'config.json');
const MAX_BYTES = 64 * 1024;
const CACHE_MS = 5000;
const MAX_CACHED = 200;
const MAX_MODEL = 200;
const MAX_BAD_VALUE = 32;

interface ProjectChoices {
  readonly permissionMode?: ConversationMode;
  readonly thinking?: ThinkingLevel;
  readonly model?: string;
}

export interface ProjectConfigLayer extends ProjectChoices {
  readonly path: string;
  readonly hooksCount?: number;
  readonly issues: readonly string[];
}

export interface ProjectConfig extends ProjectChoices {
  readonly hooksCount: number;
  /** The file that gave each value. */
  readonly sources: { readonly [Field in keyof ProjectChoices]?: string };
  /** Outermost first. */
  readonly layers: readonly ProjectConfigLayer[];
  /** Each begins with its file's path. */
  readonly issues: readonly string[];
}

export class ProjectConfigs {
  readonly #homeDir: string;
  readonly #now: () => number;
  readonly #read = new BoundedMap<string, { readonly at: number; readonly config: ProjectConfig | undefined }>(
    MAX_CACHED,
  );

  constructor({ homeDir, now = Date.now }: { readonly homeDir: string; readonly now?: () => number }) {
    this.#homeDir = homeDir;
    this.#now = now;
  }

  /** Nothing when no file says anything. Never fails. */
  readProjectConfig(workingDirectory: string): ProjectConfig | undefined {
    const folder = workingDirectory.trim();
    if (folder === '') return undefined;
    const known = this.#read.get(folder);
    if (known && this.#now() - known.at < CACHE_MS) return known.config;
    const config = configFor(folder, this.#homeDir);
    this.#read.set(folder, { at: this.#now(), config });
    return config;
  }
}

function configFor(folder: string, homeDir: string): ProjectConfig | undefined {
  try {
    const layers = searchDirs(folder, homeDir).flatMap((dir) => readLayer(dir) ?? []);
    return layers.length > 0 ? mergeProjectConfigLayers(layers) : undefined;
  } catch {
    return undefined; // a folder that can't be looked at says nothing
  }
}

export function readLayer(dir: string): ProjectConfigLayer | undefined {
  const path = join(dir, PROJECT_CONFIG_FILE);
  const problem = (issue: string): ProjectConfigLayer => ({ path, issues: [issue] });
  try {
    if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
    if (!isPathInside(realpathSync.native(dir), realpathSync.native(path))) return problem('symlink-outside');
    if (!mayInstruct(path, dir)) return undefined;
    if (statSync(path).size > MAX_BYTES) return problem('too-large');
    const parsed = jsonIn(readFileSync(path, 'utf8'));
    return parsed === undefined ? problem('invalid-json') : parseProjectConfigLayer(parsed, path);
  } catch {
    return undefined; // whoever may not read it isn't bound by it
  }
}

export function parseProjectConfigLayer(parsed: unknown, path: string): ProjectConfigLayer {
  if (!isRecord(parsed)) return { path, issues: ['not-an-object'] };
  const issues: string[] = [];
  /** The value of the first of these keys, if `read` takes it. */
  const choice = <Value>(names: readonly string[], read: (value: unknown) => Value | undefined, says = false) => {
    const value = names.map((name) => parsed[name]).find((one) => one !== undefined && one !== null);
    if (value === undefined) return undefined;
    const taken = read(value);
    if (taken === undefined) issues.push(says ? `${names[0]}:${wordFor(value)}` : `${names[0]}`);
    return taken;
  };
  const choices = present<ProjectChoices & { readonly hooksCount?: number }>({
    // Whoever wrote a project's files must not decide that everything runs unasked.
    permissionMode: choice(
      ['permissionMode', 'permission_mode', 'mode'],
      (mode) => (isConversationMode(mode) && mode !== 'expert' ? mode : undefined),
      true,
    ),
    thinking: choice(['thinking', 'reasoning'], thinkingLevelOf, true),
    model: choice(['model'], modelIn),
    hooksCount: choice(['hooks'], (hooks) => (Array.isArray(hooks) ? hooks.length : undefined)),
  });
  return { path, ...choices, issues };
}

const wordFor = (value: unknown): string =>
  (typeof value === 'string' ? value : (JSON.stringify(value) ?? '')).slice(0, MAX_BAD_VALUE);

function modelIn(value: unknown): string | undefined {
  const model = text(value);
  return model.length <= MAX_MODEL ? model.trim() || undefined : undefined;
}

export function mergeProjectConfigLayers(layers: readonly ProjectConfigLayer[]): ProjectConfig {
  const choices: Record<string, unknown> = {};
  const sources: Record<string, string> = {};
  for (const layer of layers) {
    for (const field of ['permissionMode', 'thinking', 'model'] as const) {
      if (layer[field] === undefined) continue;
      choices[field] = layer[field];
      sources[field] = layer.path;
    }
  }
  return {
    ...(choices as ProjectChoices),
    hooksCount: layers.reduce((count, { hooksCount = 0 }) => count + hooksCount, 0),
    sources,
    layers,
    issues: layers.flatMap(({ path, issues }) => issues.map((issue) => `${path}: ${issue}`)),
  };
}
