// Whether AI employees can operate other applications on this computer: its displays, the Python that their tools need, and
// on Windows the session that the application runs in.

import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord, jsonIn } from '../../base/loose.ts';
import { neutralFolder } from '../../base/processes/neutralFolder.ts';
import { buildPythonEnv } from '../../base/processes/pythonEnvironment.ts';
import { runPowerShell } from '../../base/processes/systemScript.ts';
import { t } from '../../base/texts/translate.ts';
import type {
  ComputerUseModule,
  ComputerUseStatus,
  PermissionReport,
  WindowsSession,
} from '../../bridge/requests/machine.ts';
import { commandOutput } from '../../core/runtime/commandOutput.ts';

const PYTHON_TIMEOUT_MS = 15_000;
const SESSION_TIMEOUT_MS = 8000;
/**
 * A scale factor that differs from 1 by no more than this counts as unscaled.
 */
const SAME_SCALE = 0.001;

interface Module {
  /** What Python imports. */
  readonly name: string;
  /** How people know the package, when that is another name. */
  readonly label?: string;
  /**
   * A missing optional module is still listed, but doesn't keep the status from being ready.
   */
  readonly optional?: true;
  /** It has compiled parts, which lie beside a packaged runtime; others are inside its program. */
  readonly markers?: readonly string[];
}

/**
 * The status lists the modules in this order. A platform without an entry is asked about none.
 */
const modules: Partial<Record<NodeJS.Platform, readonly Module[]>> = {
  darwin: [{ name: 'pyautogui' }, { name: 'PIL', label: 'Pillow', markers: ['PIL'] }, { name: 'mss', optional: true }],
  win32: [
    { name: 'pyautogui' },
    { name: 'mss' },
    { name: 'win32api', label: 'pywin32', markers: ['win32', 'pywin32_system32'] },
    { name: 'uiautomation', markers: ['uiautomation'] },
    { name: 'comtypes' },
    { name: 'PIL', label: 'Pillow', markers: ['PIL'] },
  ],
  linux: [
    { name: 'pyautogui' },
    { name: 'PIL', label: 'Pillow', markers: ['PIL'] },
    { name: 'Xlib', label: 'python-xlib' },
    { name: 'mss', optional: true },
  ],
};

/**
 * A frozen runtime is a packaged program that is judged by the files in dir, while a python can be
 * asked itself. An embedded one lies inside a build and gets its own folder as Python home.
 */
export type ComputerUseRuntime =
  | { readonly kind: 'frozen'; readonly dir: string }
  | { readonly kind: 'python'; readonly python: string; readonly embedded: boolean }
  | { readonly kind: 'none' };

/**
 * Width and height are sizes before scaling; multiplied by scaleFactor they give real pixels.
 */
export interface Display {
  readonly width: number;
  readonly height: number;
  readonly scaleFactor: number;
}

export function backendLabel(platform: NodeJS.Platform): string {
  if (platform === 'darwin') return t('macOS 原生（辅助功能 + 屏幕截取）');
  if (platform === 'win32') return t('Windows（UI 自动化 + pyautogui）');
  return platform === 'linux' ? t('Linux（X11 + pyautogui）') : t('不支持');
}

export function describeDisplays(displays: readonly Display[]): string {
  // A display of 1440×900 with factor 1.5 is told as 2160×1350 at 150%.
  const each = displays.map(({ width, height, scaleFactor }) =>
    t('{p0}×{p1}（缩放 {p2}%）', {
      p0: Math.round(width * scaleFactor),
      p1: Math.round(height * scaleFactor),
      p2: Math.round(scaleFactor * 100),
    }),
  );
  const all = t('显示器：{p0}', { p0: each.join(', ') });
  // One scaled display is enough for the note, which stands once after the whole list.
  const isScaled = displays.some(({ scaleFactor }) => Math.abs(scaleFactor - 1) > SAME_SCALE);
  return isScaled ? `${all} · ${t('已按缩放换算坐标')}` : all;
}

/** Which Python of the agent runtime in `root` would run the tools. */
export function resolveComputerUseRuntime(
  root: string,
  platform: NodeJS.Platform,
  arch: string,
  exists: (path: string) => boolean = existsSync,
): ComputerUseRuntime {
  // The computer's own architecture comes first, then x64. For arm64 on linux that is linux-arm64,
  // then linux-x64; on x64 the Set leaves one folder instead of the same one twice.
  const builds = [...new Set([arch, 'x64'])].map((one) => join(root, 'dist', `${platform}-${one}`));
  const program = platform === 'win32' ? 'quorvane.exe' : 'quorvane';
  const libraries = platform === 'darwin' ? join('quorvane.app', 'Contents', 'Frameworks') : '_internal';
  for (const build of builds) {
    const dir = join(build, libraries);
    // Both have to be there. A program without its libraries is passed over, and the search goes
    // on to the next build and then to a Python.
    if (exists(join(build, program)) && exists(dir)) return { kind: 'frozen', dir };
  }
  const embedded = builds.map((build) => join(build, 'python', 'python.exe')).find(exists);
  // Only Windows takes the embedded Python, and prefers it to the one in .venv.
  if (platform === 'win32' && embedded) return { kind: 'python', python: embedded, embedded: true };
  const own = platform === 'win32' ? ['Scripts/python.exe'] : ['bin/python3', 'bin/python'];
  const python = own.map((path) => join(root, '.venv', path)).find(exists);
  return python ? { kind: 'python', python, embedded: false } : { kind: 'none' };
}

/**
 * For a top-level module find_spec looks without running it. A lookup that throws counts as not
 * found, and the answer is one line of JSON with a boolean for each name.
 */
const findModules = `import importlib.util, json, sys
def found(name):
    try: return importlib.util.find_spec(name) is not None
    except Exception: return False
print(json.dumps({name: found(name) for name in sys.argv[1:]}))`;

/** By name whether Python finds it; nothing when it can't be asked. */
export async function probePythonModules(
  python: string,
  names: readonly string[],
  embedded: boolean,
): Promise<Readonly<Record<string, unknown>> | undefined> {
  // A name that doesn't look like a module is dropped, so it is absent from the answer instead of
  // false.
  const safe = names.filter((name) => /^[A-Za-z_][\w.]*$/.test(name));
  const env = buildPythonEnv(process.env, embedded ? { pythonHome: dirname(python) } : {});
  // With -c Python also searches its working folder, where a stray json.py would be run in place
  // of the real module. So the probe doesn't inherit the application's working folder.
  const place = { cwd: neutralFolder, env };
  const said = await commandOutput(python, ['-c', findModules, ...safe], PYTHON_TIMEOUT_MS, place);
  // Only the last line is read, so anything printed before the JSON is passed over.
  const found = jsonIn(said?.trim().split('\n').at(-1) ?? '');
  return isRecord(found) ? found : undefined;
}

/**
 * Prints one line such as 2 True False: the session's number, whether the user is an
 * administrator, and whether LogonUI runs in that same session, which is taken as locked.
 * parseSession relies on this order.
 */
const sessionQuestion = `$id = (Get-Process -Id $PID).SessionId
$admin = ([Security.Principal.WindowsPrincipal][Security.Principal.WindowsIdentity]::GetCurrent()).IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)
$locked = [bool](Get-Process LogonUI -ErrorAction SilentlyContinue | Where-Object SessionId -eq $id)
"$id $admin $locked"`;

export async function queryWinSession(
  platform: NodeJS.Platform = process.platform,
): Promise<WindowsSession | undefined> {
  if (platform !== 'win32') return undefined;
  return parseSession(await runPowerShell(sessionQuestion, { timeoutMs: SESSION_TIMEOUT_MS }));
}

export function parseSession(line: string): WindowsSession | undefined {
  // The whole line has to match, so an error text gives undefined and not half an answer.
  const [, id, admin, locked] = /^(\d+) (True|False) (True|False)$/.exec(line.trim()) ?? [];
  // The id is still text in this test, so session 0 passes as '0'.
  return id ? { id: Number(id), isAdministrator: admin === 'True', isLocked: locked === 'True' } : undefined;
}

export interface ComputerUseNeeds {
  /** The folder of the agent runtime. */
  readonly agentDir: string;
  readonly displays: () => readonly Display[];
  readonly permissions: () => Promise<PermissionReport>;
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
}

/**
 * The runtime is settled first, because its kind decides how modules are looked for. Modules,
 * session and permissions don't depend on each other and are asked at the same time.
 */
export async function computerUseStatus(needs: ComputerUseNeeds): Promise<ComputerUseStatus> {
  const { agentDir, displays, permissions, platform = process.platform, arch = process.arch } = needs;
  const runtime = resolveComputerUseRuntime(agentDir, platform, arch);
  const [found, session, { items }] = await Promise.all([
    modulesIn(runtime, modules[platform] ?? []),
    queryWinSession(platform),
    permissions(),
  ]);
  // Any state but granted blocks, also one that couldn't be found out. A permission that the
  // report doesn't list blocks nothing.
  const lacksPermission = items.some(
    ({ id, state }) => (id === 'accessibility' || id === 'screen') && state !== 'granted',
  );
  const lacksModule = found.some(({ isFound, isRequired }) => isRequired && !isFound);
  // Without a runtime the list of modules is empty and nothing seems to be missing, so the kind is
  // tested as well. An unknown session doesn't block; only one known to be locked does.
  return {
    isReady: runtime.kind !== 'none' && !lacksModule && !lacksPermission && !session?.isLocked,
    backend: backendLabel(platform),
    ...(displays().length > 0 && { displays: describeDisplays(displays()) }),
    runtime: runtime.kind,
    modules: found,
    ...(session && { session }),
  };
}

/**
 * A Python is asked for its modules. A frozen runtime is judged by its folder: a module with
 * markers needs an entry that begins with one of them, and one without markers counts as found.
 */
async function modulesIn(runtime: ComputerUseRuntime, wanted: readonly Module[]): Promise<ComputerUseModule[]> {
  if (runtime.kind === 'none') return [];
  const names = wanted.map(({ name }) => name);
  // When the probe has no answer, each wanted module counts as missing.
  const probed =
    runtime.kind === 'python' ? await probePythonModules(runtime.python, names, runtime.embedded) : undefined;
  const beside = runtime.kind === 'frozen' ? entriesOf(runtime.dir) : [];
  const isFound = ({ name, markers }: Module) =>
    runtime.kind === 'python'
      ? Boolean(probed?.[name])
      : !markers || markers.some((marker) => beside.some((entry) => entry.startsWith(marker)));
  return wanted.map((module) => ({
    name: module.label ?? module.name,
    isRequired: !module.optional,
    isFound: isFound(module),
  }));
}

/**
 * A folder that can't be read counts as empty, so modules with markers are then reported as
 * missing.
 */
function entriesOf(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
