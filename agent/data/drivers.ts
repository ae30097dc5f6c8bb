// What it takes to ask databases. Most of it is built in. Oracle's driver is a Python package: installed when somebody wants
// it, with the Python that was chosen for that, into a folder of its own in the agent's home.

import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { sha256Hex } from '../../src/base/digest.ts';
import { temporaryBeside } from '../../src/base/files/atomicWrite.ts';
import { replaceFolder } from '../../src/base/files/replaceFolder.ts';
import { type Loose, list, text } from '../../src/base/loose.ts';
import { buildPythonEnv } from '../../src/base/processes/pythonEnvironment.ts';
import { findOnPath } from '../../src/base/programOnPath.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { Refusal } from '../service/refusal.ts';

export interface PythonDriver {
  readonly python: string;
  /** Where the package lies. */
  readonly folder: string;
  readonly env: NodeJS.ProcessEnv;
}

const BUILT_IN = { postgresql: 'PostgreSQL', mysql: 'MySQL / MariaDB', sqlite: 'SQLite' } as const;
const PACKAGES = { oracle: { feature: 'Oracle', package: 'oracledb>=2,<4' } } as const;
type Packaged = keyof typeof PACKAGES;

/** In `.env`: the Python that installs and runs drivers. */
const CHOSEN_PYTHON = 'QUORVANE_PIP_PYTHON';
const FOLDER = 'db-drivers';
const PROBE_MS = 20_000;
const INSTALL_MS = 280_000;

const run = promisify(execFile);

/** Nothing while it isn't installed for the Python that counts now: packages fit no other. */
export function driverOf(home: string, type: Packaged): PythonDriver | undefined {
  const python = pythonIn(home);
  const folder = python && folderFor(home, type, python);
  return python && folder && existsSync(folder) ? { python, folder, env: pythonEnvOf(home) } : undefined;
}

/** Without keys. */
const pythonEnvOf = (home: string) => buildPythonEnv(readAgentHome(home).commandEnvironment);

function pythonIn(home: string): string | undefined {
  const chosen = readAgentHome(home).variables[CHOSEN_PYTHON];
  return chosen || (findOnPath('python3') ?? findOnPath('python') ?? undefined);
}

const folderFor = (home: string, type: Packaged, python: string) =>
  join(home, FOLDER, `${type}-${sha256Hex(python).slice(0, 8)}`);

const isPackaged = (type: string): type is Packaged => Object.hasOwn(PACKAGES, type);

export const driverStatus = (home: string): Loose => ({
  drivers: [
    ...Object.entries(BUILT_IN).map(([db_type, feature]) => ({ db_type, feature, installed: true, built_in: true })),
    ...Object.entries(PACKAGES).map(([type, { feature }]) => ({
      ...{ db_type: type, feature, built_in: false },
      installed: driverOf(home, type as Packaged) !== undefined,
    })),
  ],
});

/** Each type is answered for itself. */
export async function ensureDrivers(home: string, { types }: Loose): Promise<Loose> {
  const results: Loose[] = [];
  for (const wanted of list(types)) {
    const db_type = text(wanted);
    try {
      await install(home, db_type);
      results.push({ db_type, status: 'installed' });
    } catch (error) {
      const { code, message } = Refusal.from(error);
      results.push({ db_type, status: 'failed', code, reason: message });
    }
  }
  return { results };
}

const installing = new Map<string, Promise<void>>();

/** Once for all who want it at the same time. */
function install(home: string, type: string): Promise<void> {
  const running = installing.get(type) ?? installAnew(home, type).finally(() => installing.delete(type));
  installing.set(type, running);
  return running;
}

/** Also when the chosen one has gone since. */
const noPython = () => new Refusal(422, 'no_python', 'There is no Python on this computer to install the driver with');

async function installAnew(home: string, type: string): Promise<void> {
  if (Object.hasOwn(BUILT_IN, type)) return;
  if (!isPackaged(type)) throw new Refusal(400, 'db_type_unknown', `There is no driver for "${type}"`);
  if (driverOf(home, type)) return;
  const python = pythonIn(home);
  if (!python) throw noPython();
  const target = folderFor(home, type, python);
  const fresh = temporaryBeside(target, `.${process.pid}.new`);
  await mkdir(fresh, { recursive: true });
  try {
    const wanted = ['install', '--disable-pip-version-check', '--no-input', '--target', fresh, PACKAGES[type].package];
    await run(python, ['-I', '-m', 'pip', ...wanted], { env: pythonEnvOf(home), timeout: INSTALL_MS });
    await replaceFolder(fresh, target);
  } catch (error) {
    if ((error as Loose).code === 'ENOENT') throw noPython();
    const said = text((error as Loose).stderr)
      .trim()
      .split('\n')
      .at(-1);
    throw new Refusal(422, 'driver_failed', said || 'The driver could not be installed');
  } finally {
    await rm(fresh, { recursive: true, force: true });
  }
}

/** Whether drivers can be installed with this Python. */
export async function probePython({ path }: Loose): Promise<Loose> {
  const ask = (...words: readonly string[]) =>
    run(text(path), words, { env: buildPythonEnv(process.env), timeout: PROBE_MS }).then(
      ({ stdout }) => stdout.trim(),
      () => undefined,
    );
  if (!/^Python 3\./.test((await ask('--version')) ?? '')) return { ok: false, error: 'probe_failed' };
  const pip = await ask('-I', '-m', 'pip', '--version');
  return pip ? { ok: true, pip } : { ok: false, error: 'no_pip' };
}
