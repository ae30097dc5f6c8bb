// What would start if somebody installed a connector by the name of its package. The installers themselves are asked, so
// their user's registries count; nothing is downloaded.

import { text as textOf } from 'node:stream/consumers';
import { programEnvironment } from '../../src/base/connectorProgram.ts';
import { jsonIn, type Loose, record, text } from '../../src/base/loose.ts';
import { launchManaged } from '../../src/base/processes/managed.ts';
import { findOnPath } from '../../src/base/programOnPath.ts';
import { ENVIRONMENT } from '../contract.ts';
import { Refusal } from '../service/refusal.ts';

interface Found {
  readonly name: string;
  readonly version: string;
}

interface Installer {
  readonly program: string;
  readonly args: (spec: string) => readonly string[];
  /** For its standard input. */
  readonly input?: (spec: string) => string;
  readonly read: (output: string) => Found;
  /** Whether its registries have answered that there is no such package. */
  readonly isUnknown: (output: string, exitCode: number | null) => boolean;
  readonly launch: (found: Found) => { readonly command: string; readonly args: readonly string[] };
}

const installers: Readonly<Record<'node' | 'python', Installer>> = {
  node: {
    program: 'npm',
    args: (spec) => ['view', spec, 'name', 'version', '--json', '--fetch-retries=1', '--fetch-retry-mintimeout=1000'],
    read(output) {
      const answer = jsonIn(output);
      // Of several versions that fit, the newest stands last.
      const { name, version } = record(Array.isArray(answer) ? answer.at(-1) : answer);
      return { name: text(name), version: text(version) };
    },
    isUnknown: (output) => record(record(jsonIn(output)).error).code === 'E404',
    launch: ({ name, version }) => ({ command: 'npx', args: ['-y', `${name}@${version}`] }),
  },
  python: {
    program: 'uv',
    args: () => ['pip', 'compile', '--quiet', '--no-deps', '--no-header', '--no-annotate', '-'],
    input: (spec) => spec.replace(/@latest$/, '').replace('@', '=='),
    read(output) {
      const [name = '', version = ''] = output.trim().split('==');
      return { name, version };
    },
    // All other troubles end it with 2.
    isUnknown: (_, exitCode) => exitCode === 1,
    launch: ({ name, version }) => ({ command: 'uvx', args: [`${name}@${version}`] }),
  },
};

/** A name, perhaps with its owner, and a version; no address, no path, no option. */
const PACKAGE = /^(?:@[a-z\d][\w.-]*\/)?[a-z\d][\w.-]*(?:@[\w.^~-]+)?$/i;
/** npm puts it in the place of a package that did harm. */
const HELD = /^\d+\.\d+\.\d+-security/;
const LONGEST_MS = 30_000;

/** Without a runtime, packages for Node go first. Only those have an owner in their name. */
export async function planPackage({ spec, env, runtime }: Loose): Promise<Loose> {
  const wanted = text(spec).trim();
  if (!PACKAGE.test(wanted)) throw new Refusal(400, 'package_name_invalid', `"${wanted}" is no name of a package`);
  const kinds = (['node', 'python'] as const).filter((kind) =>
    runtime ? kind === runtime : kind === 'node' || !wanted.startsWith('@'),
  );
  const answers: Answer[] = [];
  for (const kind of kinds) {
    const installer = installers[kind];
    const found = await look(installer, wanted);
    answers.push(found);
    if (typeof found === 'string') continue;
    const { command, args } = installer.launch(found);
    const variables = Object.keys(record(env)).length > 0 && { env };
    const scan_verdict = HELD.test(found.version) ? 'block' : 'unknown';
    return { ...found, runtime: kind, rendered: { command, args, ...variables }, security: { scan_verdict } };
  }
  if (answers.includes('silent')) throw new Refusal(424, 'registry_silent', 'The registry of packages gave no answer');
  if (answers.includes('unknown')) throw new Refusal(404, 'package_not_found', `No registry knows "${wanted}"`);
  throw new Refusal(422, 'no_installer', `There is no program here that installs "${wanted}"`);
}

/** Otherwise why nothing was found: its registries don't know it, they didn't answer, or there is no such installer here. */
type Answer = Found | 'unknown' | 'silent' | 'absent';

async function look({ program, args, input, isUnknown, read }: Installer, spec: string): Promise<Answer> {
  const guard = record(jsonIn(process.env[ENVIRONMENT.connectorGuard] ?? '')) as Readonly<
    Record<string, string | null>
  >;
  const env = programEnvironment({ variables: {}, guard });
  const path = findOnPath(program, env);
  if (!path) return 'absent';
  const child = launchManaged(path, args(spec), { env, stdio: ['pipe', 'pipe', 'ignore'], timeout: LONGEST_MS });
  const ended = new Promise<number | null>((resolve) => child.on('close', resolve).on('error', () => resolve(null)));
  child.stdin?.on('error', () => {});
  child.stdin?.end(input?.(spec));
  const output = child.stdout ? await textOf(child.stdout) : '';
  const found = read(output);
  if (found.name && found.version) return found;
  return isUnknown(output, await ended) ? 'unknown' : 'silent';
}
