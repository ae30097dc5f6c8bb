// Writes the folder in which the application looks for the agent: small scripts that start it with a given Node.
// `exec` makes the agent take the script's place, so that whoever started the script holds the agent's own process.

import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

/** Tells the service's process from other Node processes in a process list; the agent passes it over. */
const SERVICE_MARK = 'quorvane-yelvo-api';

const quoted = (path: string) => `'${path.replaceAll("'", `'\\''`)}'`;

/** `node` and `program` as the shell reads them. */
const unixScript = (node: string, program: string, service: boolean) => `#!/bin/sh
${service ? 'set -- --__serve "$@"\n' : ''}if [ "$1" = --__serve ]; then shift; set -- --__serve ${SERVICE_MARK} "$@"; fi
exec ${node} ${program} "$@"
`;

/** In this form the application reads from it what to start. */
const windowsScript = (...command: readonly string[]) => `@${command.map((word) => `"${word}"`).join(' ')} %*\r\n`;

/** Where a development run of the application looks. */
export const developmentFolder = join(import.meta.dirname, '..', 'resources', 'vendor', 'quorvane-agent');

/** `together`: the three of them may be moved to another place together. */
export function layOutAgent(
  folder: string,
  node = process.execPath,
  program = join(import.meta.dirname, 'start.mjs'),
  { together = false } = {},
): void {
  const platformFolder = join(folder, 'dist', `${process.platform}-${process.arch}`);
  if (process.platform === 'win32') {
    write(join(folder, 'quorvane.cmd'), windowsScript(node, program));
    const service = windowsScript(node, program, '--__serve', SERVICE_MARK);
    write(join(platformFolder, SERVICE_MARK, `${SERVICE_MARK}.cmd`), service);
    return;
  }
  const writeScript = (path: string, service: boolean) => {
    const named = (file: string) =>
      together ? `"$(dirname "$0")"/${quoted(relative(dirname(path), file))}` : quoted(file);
    write(path, unixScript(named(node), named(program), service));
  };
  writeScript(join(folder, 'quorvane'), false);
  writeScript(join(platformFolder, 'quorvane'), false);
  writeScript(join(platformFolder, SERVICE_MARK, SERVICE_MARK), true);
}

/** A script that is already right stays untouched: it may be running. */
function write(path: string, script: string): void {
  try {
    if (readFileSync(path, 'utf8') === script) return;
  } catch {
    // It isn't there yet.
  }
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, script);
  chmodSync(path, 0o755);
}
