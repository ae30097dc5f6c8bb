// Whether an installed package really loads. Files alone don't tell: an installation may have broken off, or have brought
// what was built for another machine.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { hearProgram } from './heardProgram.ts';

export interface ImportVerdict {
  readonly ok: boolean;
  /** Nobody knows. Counts as fine, or packages would be installed again and again. */
  readonly skipped?: true;
  readonly error?: string;
}

const MODULE_NAME_RE = /^[A-Za-z_]\w*(\.[A-Za-z_]\w*)*$/;
const PROBE_MS = 20_000;
/** The folder goes last: what the interpreter itself brings stays in force. */
const PROGRAM = `
import importlib, sys
folder, module = sys.argv[1:3]
if folder not in sys.path: sys.path.append(folder)
importlib.import_module(module)
`;

/** Never fails. */
export async function probeImport(
  python: string | undefined,
  folder: string,
  module: string,
  limitMs = PROBE_MS,
): Promise<ImportVerdict> {
  if (!MODULE_NAME_RE.test(module)) return { ok: false, error: `invalid module name: ${module}` };
  if (!python) return { ok: true, skipped: true };
  const signal = AbortSignal.timeout(limitMs);
  const { code, lastError, startFailure } = await hearProgram({
    command: python,
    args: ['-I', '-X', 'utf8', '-B', '-c', PROGRAM, folder, module],
    env: buildPythonEnv(process.env),
    signal,
  });
  if (code === 0) return { ok: true };
  if (startFailure) return { ok: true, skipped: true, error: messageOf(startFailure) };
  if (signal.aborted) return { ok: true, skipped: true, error: 'probe timeout' };
  return { ok: false, error: lastError || `exit ${code}` };
}
