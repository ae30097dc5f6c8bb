// The floors rule: a file imports from its own floor's allowed neighbours or from below, never from above; in core and among
// the features each folder imports only those before it; pages import nothing that needs Node; only the desktop host's
// browser file drives a browser.

import { globSync, readFileSync } from 'node:fs';
import { dirname, join, posix, relative, sep } from 'node:path';

/** Bottom to top. */
const floors = ['src/host', 'src/base', 'src/bridge', 'src/core', 'src/features', 'src/app'];
/** Each folder imports only those before it. What it needs of a later one is handed to it by `src/app/runtimes`. */
const orders: Readonly<Record<string, readonly string[]>> = {
  'src/core': [
    ...['accounts', 'models', 'runtime', 'governance', 'settings', 'company-data', 'approvals', 'engines'],
    ...['provisioning', 'repair', 'telemetry'],
  ],
  'src/features': [
    ...['conversations', 'prompts', 'work-folders', 'memory', 'skills', 'connectors', 'hooks', 'plugins', 'set-up'],
    ...['agent-bridge', 'workflow', 'tasks', 'runs', 'knowledge', 'processes', 'notifications', 'schedule', 'gateway'],
    ...['cluster', 'browser', 'computer-use', 'media', 'digital-human', 'voice', 'solutions', 'studio', 'council'],
    ...['office-overlay', 'intake', 'finance', 'workbenches', 'local-model', 'file-search', 'resources'],
    ...['runtime-settings', 'migration', 'announcements', 'code-workspaces', 'command-palette', 'keymap', 'onboarding'],
    ...['activity', 'pet'],
  ],
};
/** It says what the agent's frames and tools are; the floors below core have no business with them. */
const agentContractReaders = ['src/core', 'src/features', 'pages', 'agent'];
const browserDriver = { package: 'puppeteer-core', file: 'src/host/browser/browser.ts' };

export interface Source {
  readonly path: string;
  readonly text: string;
}

interface Import {
  readonly from: string;
  readonly to: string;
  /** Gone when the code runs. */
  readonly isType: boolean;
}

/**
 * The slash keeps src/core from matching a neighbour such as src/core-old.
 */
const isIn = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);
const importPattern =
  /(?:^|\n)\s*(?:import|export)\b[^'"`;]*?from\s*'([^']+)'|(?:^|\n)import\s*'([^']+)'|\bimport\('([^']+)'\)/g;

/**
 * Finds imports by pattern, without parsing. A relative name is resolved against the importing
 * file: '../tasks/store.ts' in src/features/conversations/turn.ts becomes
 * src/features/tasks/store.ts. Names of packages and Node modules stay as written.
 */
export function importsOf({ path, text }: Source): Import[] {
  return [...text.matchAll(importPattern)].map((match) => {
    // The pattern has a group for each of its three forms: with from, for side effects only, and a
    // call of import(); one of them is filled.
    const name = match[1] ?? match[2] ?? match[3] ?? '';
    const to = name.startsWith('.') ? posix.join(posix.dirname(path), name) : name;
    // Only a whole type import counts as one; with the word inside the braces, as in import { type
    // A }, the import counts as running.
    return { from: path, to, isType: /^\s*(import|export) type\b/.test(match[0]) };
  });
}

/**
 * Gives the reason why an import is forbidden, or undefined. The special rules for browser, agent,
 * cloud and pages come first, as most of those paths lie on no floor and would pass the comparison
 * further down.
 */
function breach({ from, to }: Import): string | undefined {
  // Tools are treated like tests here.
  const isTest = from.endsWith('.test.ts') || isIn(from, 'tests') || isIn(from, 'tools');
  if (isIn(to, browserDriver.package) && from !== browserDriver.file && !isTest) {
    return `only ${browserDriver.file} drives the browser`;
  }
  // Two steps: src/core/engines/session.ts may read agent/contract.ts but not agent/main.ts, while
  // src/base/retry.ts may read neither.
  if (isIn(to, 'agent') && !isIn(from, 'agent') && !isTest) {
    if (to !== 'agent/contract.ts') return "only the agent's contract.ts may be imported";
    if (!agentContractReaders.some((folder) => isIn(from, folder)))
      return 'only core, features and pages know the agent';
  }
  if (isIn(to, 'cloud') && !isIn(from, 'cloud') && !isTest) return 'the cloud is a program of its own';
  // Unlike the rules above, this one and the next make no exception for tests.
  if ((isIn(from, 'agent') || isIn(from, 'cloud')) && isIn(to, 'src') && !isIn(to, 'src/base')) {
    return 'agent and cloud import only src/base';
  }
  if (isIn(from, 'pages') && isIn(to, 'src') && !isIn(to, 'src/base') && !isIn(to, 'src/bridge')) {
    return 'pages import only src/base and src/bridge';
  }
  if (isTest) return undefined;
  // The place in the list is the height: src/base is 1 and src/core is 3, so core may import base
  // but not the reverse. A path on no floor gives -1 and is let through below.
  const [floorFrom, floorTo] = [from, to].map((path) => floors.findIndex((floor) => isIn(path, floor)));
  if (floorFrom === undefined || floorTo === undefined || floorFrom < 0 || floorTo < 0) return undefined;
  if (floorTo > floorFrom) return `${floors[floorFrom]} lies below ${floors[floorTo]}`;
  const floor = floors[floorTo] ?? '';
  // The order of folders matters only within one floor; an import from a higher floor to a lower
  // one leaves it undefined and passes.
  const order = floorFrom === floorTo ? orders[floor] : undefined;
  // Cuts off the floor and keeps the next part of the path: src/features/tasks/store.ts gives
  // tasks.
  const [roomFrom = '', roomTo = ''] = [from, to].map((path) => path.slice(floor.length + 1).split('/')[0]);
  if (!order || roomFrom === roomTo) return undefined;
  // A new folder has to be entered in orders before its neighbours can import it.
  if (!order.includes(roomTo)) return `${roomTo} has no place in the order of tools/floors.ts`;
  // conversations stands at 0 and tasks at 11, so tasks may import conversations but not the other
  // way round.
  if (order.includes(roomFrom) && order.indexOf(roomFrom) < order.indexOf(roomTo)) {
    return `${roomFrom} comes before ${roomTo}`;
  }
  return undefined;
}

/** Pages run in a browser: neither what they import nor what that imports may need Node. */
function nodeBehindPages(imports: readonly Import[]): string[] {
  // Type imports are gone when the code runs, so they can't bring Node into a page.
  const running = imports.filter(({ isType }) => !isType);
  const byFile = Map.groupBy(running, ({ from }) => from);
  // Follows imports depth first and gives the first file found that needs Node, passing its text
  // up unchanged. The seen set ends cycles and spares files already searched.
  const needsNode = (file: string, seen: Set<string>): string | undefined => {
    if (seen.has(file)) return undefined;
    seen.add(file);
    // Packages and files that weren't among the sources have no entry, so the search ends there.
    for (const { to } of byFile.get(file) ?? []) {
      const found = to.startsWith('node:') ? `${file}, which needs ${to}` : needsNode(to, seen);
      if (found) return found;
    }
    return undefined;
  };
  // The search starts where a page leaves the pages folder. Imports between pages are skipped
  // because the imported page's own outward imports are starting points too.
  const fromPages = running.filter(
    ({ from, to }) => isIn(from, 'pages') && !from.endsWith('.test.ts') && !isIn(to, 'pages'),
  );
  return fromPages.flatMap(({ from, to }) => {
    // A fresh set for each start, so that a file seen behind one import is still reported behind
    // another.
    const found = needsNode(to, new Set());
    return found ? [`${from}: imports ${to}, but pages run without Node (${found})`] : [];
  });
}

/**
 * Takes all sources at once, since the Node check follows imports from file to file. Gives one
 * line for each breach, and an empty list when the rule holds.
 */
export function brokenFloors(sources: readonly Source[]): string[] {
  const imports = sources.flatMap(importsOf);
  const breaches = imports.flatMap((one) => {
    const why = breach(one);
    return why ? [`${one.from}: imports ${one.to}, but ${why}`] : [];
  });
  return [...breaches, ...nodeBehindPages(imports)];
}

export function readSources(root: string): Source[] {
  const paths = globSync('{src,agent,cloud,pages,tests,tools}/**/*.{ts,vue}', { cwd: root });
  // Paths are brought to forward slashes, as the comparisons and posix.join above expect; on
  // Windows the separator differs.
  return paths.map((path) => ({ path: path.split(sep).join('/'), text: readFileSync(join(root, path), 'utf8') }));
}

// Only a direct run checks the real tree and sets the exit code; the test imports the functions
// without this.
if (import.meta.main) {
  const root = dirname(import.meta.dirname);
  const broken = brokenFloors(readSources(root));
  for (const line of broken) console.error(relative(root, line));
  process.exitCode = broken.length > 0 ? 1 : 0;
}
