// Many connectors are started by `uvx`. Where a computer has only `uv`, this puts a small script of that name into the path.

import { readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { launchScript } from '../../base/processes/launchScript.ts';
import { findOnPath } from '../../base/programOnPath.ts';

/** `folder` takes the script. Gives its path; nothing where it isn't needed or wouldn't help. */
export function installUvxShim(folder: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const uv = findOnPath('uv', env);
  if (!uv || findOnPath('uvx', env)) return undefined;
  const file = join(folder, process.platform === 'win32' ? 'uvx.cmd' : 'uvx');
  const script = launchScript({
    program: uv,
    sh: 'tool run "$@"',
    batch: 'tool run %*',
    // What `uv` downloads doesn't belong into a profile that follows people from computer to computer.
    batchBefore: [
      'if not defined UV_PYTHON_INSTALL_DIR if defined LOCALAPPDATA set "UV_PYTHON_INSTALL_DIR=%LOCALAPPDATA%\\uv\\python"',
    ],
  });
  if (readIfThere(file) !== script) writeFileAtomicSync(file, script, { mode: 0o755 });
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH';
  const folders = (env[name] ?? '').split(delimiter);
  if (!folders.includes(folder)) env[name] = [...folders, folder].join(delimiter);
  return file;
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}
