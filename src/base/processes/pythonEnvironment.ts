// The environment of Python children: UTF-8 whatever the system's code page, nothing written into the installation, and
// none of the user's own Python settings where they would reach into the shipped interpreter.

import type { Environment } from './environment.ts';

export interface PythonEnvOptions {
  /** The home of an embedded interpreter. */
  readonly pythonHome?: string;
  /** Packages that the user installed for himself stay usable. */
  readonly keepUserSite?: boolean;
}

/** Of the user's own Python: an embedded interpreter would load modules that don't fit it. */
const foreignSettings = ['PYTHONPATH', 'PYTHONSTARTUP', 'VIRTUAL_ENV'];

/** Gives a new environment made from this one. */
export function buildPythonEnv(
  base: Readonly<Environment>,
  { pythonHome, keepUserSite = false }: PythonEnvOptions = {},
): Environment {
  const env: Environment = { ...base, PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8', PYTHONDONTWRITEBYTECODE: '1' };
  if (!keepUserSite) env.PYTHONNOUSERSITE = '1';
  if (!pythonHome) return env;
  for (const name of foreignSettings) delete env[name];
  return { ...env, PYTHONHOME: pythonHome };
}
