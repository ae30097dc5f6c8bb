// The floors rule: a file imports from its own floor's allowed neighbours or from below, never from above; feature
// folders don't import each other in a circle; only the desktop host's browser file drives a browser.

import { globSync, readFileSync } from 'node:fs';
import { dirname, join, posix, relative, sep } from 'node:path';

/** Bottom to top. */
const floors = ['src/host', 'src/base', 'src/bridge', 'src/core', 'src/features', 'src/app'];
/** Inside core each folder imports only those before it. */
const coreFolders = [
  'accounts',
  'models',
  'runtime',
  'governance',
  'settings',
  'company-data',
  'approvals',
  'engines',
  'provisioning',
  'repair',
  'telemetry',
];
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
}

const isIn = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);
const importPattern =
  /(?:^|\n)\s*(?:import|export)\b[^'"`;]*?from\s*'([^']+)'|(?:^|\n)import\s*'([^']+)'|\bimport\('([^']+)'\)/g;

export function importsOf({ path, text }: Source): Import[] {
  return [...text.matchAll(importPattern)].map((match) => {
    const name = match[1] ?? match[2] ?? match[3] ?? '';
    return { from: path, to: name.startsWith('.') ? posix.join(posix.dirname(path), name) : name };
  });
}

function breach({ from, to }: Import): string | undefined {
  const isTest = from.endsWith('.test.ts') || isIn(from, 'tests') || isIn(from, 'tools');
  if (isIn(to, browserDriver.package) && from !== browserDriver.file && !isTest) {
    return `only ${browserDriver.file} drives the browser`;
  }
  if (isIn(to, 'agent') && !isIn(from, 'agent') && !isTest) {
    if (to !== 'agent/contract.ts') return "only the agent's contract.ts may be imported";
    if (!agentContractReaders.some((folder) => isIn(from, folder)))
      return 'only core, features and pages know the agent';
  }
  if (isIn(to, 'cloud') && !isIn(from, 'cloud') && !isTest) return 'the cloud is a program of its own';
  if ((isIn(from, 'agent') || isIn(from, 'cloud')) && isIn(to, 'src') && !isIn(to, 'src/base')) {
    return 'agent and cloud import only src/base';
  }
  if (isIn(from, 'pages') && isIn(to, 'src') && !isIn(to, 'src/base') && !isIn(to, 'src/bridge')) {
    return 'pages import only page-safe files of src/base and src/bridge';
  }
  if (isTest) return undefined;
  const [floorFrom, floorTo] = [from, to].map((path) => floors.findIndex((floor) => isIn(path, floor)));
  if (floorFrom === undefined || floorTo === undefined || floorFrom < 0 || floorTo < 0) return undefined;
  if (floorTo > floorFrom) return `${floors[floorFrom]} lies below ${floors[floorTo]}`;
  if (isIn(from, 'src/core') && isIn(to, 'src/core')) {
    const [roomFrom, roomTo] = [from, to].map((path) => coreFolders.indexOf(path.split('/')[2] ?? ''));
    if ((roomFrom ?? 0) < (roomTo ?? 0))
      return `${coreFolders[roomFrom ?? 0]} comes before ${coreFolders[roomTo ?? 0]}`;
  }
  if (isIn(from, 'src/features/conversations') && isIn(to, 'src/features') && !isIn(to, 'src/features/conversations')) {
    return 'conversations import no other feature';
  }
  return undefined;
}

/** Feature folders that import each other in a circle, each circle once. */
function featureCircles(imports: readonly Import[]): string[] {
  const featureOf = (path: string) => (isIn(path, 'src/features') ? path.split('/')[2] : undefined);
  const neighbours = new Map<string, Map<string, Import>>();
  for (const one of imports) {
    const [from, to] = [featureOf(one.from), featureOf(one.to)];
    if (!from || !to || from === to || one.from.endsWith('.test.ts')) continue;
    neighbours.set(from, (neighbours.get(from) ?? new Map()).set(to, one));
  }
  const found = new Map<string, string>();
  const walk = (feature: string, road: readonly string[]) => {
    for (const [next, one] of neighbours.get(feature) ?? []) {
      const start = road.indexOf(next);
      if (start >= 0) {
        const circle = road.slice(start);
        const key = circle.toSorted().join();
        if (!found.has(key))
          found.set(key, `${one.from}: features import in a circle: ${[...circle, next].join(' → ')}`);
      } else walk(next, [...road, next]);
    }
  };
  for (const feature of neighbours.keys()) walk(feature, [feature]);
  return [...found.values()];
}

export function brokenFloors(sources: readonly Source[]): string[] {
  const imports = sources.flatMap(importsOf);
  const breaches = imports.flatMap((one) => {
    const why = breach(one);
    return why ? [`${one.from}: imports ${one.to}, but ${why}`] : [];
  });
  return [...breaches, ...featureCircles(imports)];
}

export function readSources(root: string): Source[] {
  const paths = globSync('{src,agent,cloud,pages,tests,tools}/**/*.{ts,vue}', { cwd: root });
  return paths.map((path) => ({ path: path.split(sep).join('/'), text: readFileSync(join(root, path), 'utf8') }));
}

if (import.meta.main) {
  const root = dirname(import.meta.dirname);
  const broken = brokenFloors(readSources(root));
  for (const line of broken) console.error(relative(root, line));
  process.exitCode = broken.length > 0 ? 1 : 0;
}
