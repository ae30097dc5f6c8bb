// What a look into a project's folder tells about it: the start of its instructions. Never fails; what can't be read is
// missing.

import { type Dirent, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { readCapped } from './instructionFiles.ts';

const MAX_FOLDERS = 30;
/**
 * In characters, as are the README limits. JSON cut off in the middle no longer parses, so this
 * has to stay well above the size of ordinary manifests.
 */
const MAX_MANIFEST = 200_000;
const MAX_README = 2000;
const MAX_README_PARAGRAPH = 400;
/** Made by tools. Folders that start with a dot don't count anyway. */
const GENERATED_FOLDERS = ['node_modules', 'dist', 'build', 'out', 'target', 'venv', '__pycache__', 'coverage'];
/**
 * Their order here is the order of the commands, whatever the manifest's own order; scripts with
 * other names are left out.
 */
const SCRIPTS = ['dev', 'start', 'build', 'test', 'lint', 'typecheck'];

export interface ProjectFacts {
  readonly name: string;
  /** Languages and tools. */
  readonly stacks: readonly string[];
  readonly commands: readonly string[];
  readonly topDirs: readonly string[];
  /** The first paragraph of the project's own description. */
  readonly readme?: string;
}

interface Stack {
  readonly label: string;
  /** One of them in the folder is enough. */
  readonly files: readonly string[];
  /**
   * Without these a stack is named but adds no command; for Python, `collectFacts` decides about
   * `pytest` itself.
   */
  readonly commands?: readonly string[];
}

/**
 * Several may match one folder, and their order carries over to the labels and commands. Node.js
 * is missing here because its commands depend on what the manifest defines.
 */
const STACKS: readonly Stack[] = [
  { label: 'Python', files: ['pyproject.toml', 'requirements.txt', 'setup.py'] },
  { label: 'Rust', files: ['Cargo.toml'], commands: ['cargo build', 'cargo test'] },
  { label: 'Go', files: ['go.mod'], commands: ['go build ./...', 'go test ./...'] },
  { label: 'Java (Maven)', files: ['pom.xml'], commands: ['mvn test'] },
  { label: 'Java/Kotlin (Gradle)', files: ['build.gradle', 'build.gradle.kts'] },
];

/**
 * Lists the folder once and decides by names; only `package.json` and the README are opened. An
 * unreadable folder yields its name and empty lists.
 */
export function collectFacts(dir: string): ProjectFacts {
  const entries = entriesOf(dir);
  const names = new Set(entries.map(({ name }) => name));
  const hasOne = (files: readonly string[]) => files.some((file) => names.has(file));
  const scripts = names.has('package.json') ? scriptPackage(dir, names) : undefined;
  const stacks = STACKS.filter(({ files }) => hasOne(files));
  // `pyproject.toml` satisfies both conditions alone, `requirements.txt` needs a `pytest.ini`
  // beside it, and `pytest.ini` alone isn't enough.
  const usesPytest = stacks.some(({ label }) => label === 'Python') && hasOne(['pytest.ini', 'pyproject.toml']);
  const readme = entries.find(({ name }) => /^readme(\.md|\.txt)?$/i.test(name));
  const paragraph = readme && firstParagraph(readCapped(join(dir, readme.name), MAX_README)?.content ?? '');
  // `basename` is empty for a root such as `/`, hence the last fallback to the path. A link to a
  // folder isn't a directory to `Dirent` and stays out of `topDirs`.
  return {
    name: scripts?.name || basename(dir) || dir,
    stacks: [...(scripts ? ['Node.js'] : []), ...stacks.map(({ label }) => label)],
    commands: [
      ...(scripts?.commands ?? []),
      ...stacks.flatMap(({ commands = [] }) => commands),
      ...(usesPytest ? ['pytest'] : []),
    ],
    topDirs: entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && !GENERATED_FOLDERS.includes(entry.name))
      .map(({ name }) => name)
      .slice(0, MAX_FOLDERS),
    ...(paragraph && { readme: paragraph }),
  };
}

function entriesOf(dir: string): readonly Dirent[] {
  try {
    // Sorted by code units, so the result depends neither on the system's listing order nor on the
    // locale; it also settles which README wins and which folders fall within the limit.
    return readdirSync(dir, { withFileTypes: true }).sort((one, other) => (one.name < other.name ? -1 : 1));
  } catch {
    return []; // its name is all that is known of it
  }
}

function scriptPackage(dir: string, names: ReadonlySet<string>): Pick<ProjectFacts, 'name' | 'commands'> {
  const manifest = record(jsonIn(readCapped(join(dir, 'package.json'), MAX_MANIFEST)?.content ?? ''));
  const scripts = record(manifest.scripts);
  // With both lock files present, pnpm wins; with neither, a script becomes `npm run test`.
  const runner = names.has('pnpm-lock.yaml') ? 'pnpm' : names.has('yarn.lock') ? 'yarn' : 'npm run';
  const defined = SCRIPTS.filter((script) => typeof scripts[script] === 'string');
  return { name: text(manifest.name), commands: defined.map((script) => `${runner} ${script}`) };
}

/**
 * A heading counts as a paragraph once its marks are gone: `# Shop`, a blank line and `Sells tea.`
 * give `Shop`. A paragraph of bare marks becomes empty and is skipped.
 */
const firstParagraph = (content: string): string | undefined =>
  content
    .split(/\r?\n\s*\n/)
    .map((paragraph) => paragraph.replace(/^#+\s*/gm, '').trim())
    .find((paragraph) => paragraph !== '')
    ?.slice(0, MAX_README_PARAGRAPH);
