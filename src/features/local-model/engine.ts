// The program that runs models where the agent has none: a Python package with a server that speaks the OpenAI form. A
// record in the agent's home tells where it answers. It ends with the application, whatever ends that: a model takes
// gigabytes of memory.

import type { ChildProcess } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER, type LocalModelServer } from '../../../agent/contract.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import type { Environment } from '../../base/processes/environment.ts';
import { endWithUs, launchManaged } from '../../base/processes/managed.ts';
import { neutralFolder } from '../../base/processes/neutralFolder.ts';
import { buildPythonEnv } from '../../base/processes/pythonEnvironment.ts';
import { endTree, hasExited } from '../../base/processes/tree.ts';
import { findOnPath } from '../../base/programOnPath.ts';
import { t } from '../../base/texts/translate.ts';
import { hearProgram } from '../../core/provisioning/python/heardProgram.ts';
import { probeImport } from '../../core/provisioning/python/importProbe.ts';
import { resolveUvBinary } from '../../core/provisioning/python/packageTool.ts';
import { findFreePort } from '../../core/runtime/freePort.ts';
import { type CliAnswer, failed } from './commandLine.ts';

export interface HostRuntime {
  readonly python: string;
  /** Where packages for it lie. */
  readonly pluginsDir: string;
  /** The agent's folder, in which the package tool is looked for. */
  readonly vendorRoot: string;
}

export interface ServerModel {
  readonly id: string;
  readonly path: string;
  /** In tokens; 0 when nobody knows. */
  readonly contextSize: number;
}

const SERVER_MODULE = 'llama_cpp.server';
const PACKAGE = 'llama-cpp-python';
const REQUIREMENT = `${PACKAGE}[server]>=0.3,<0.4`;
/** Has it built for each system, so that nobody needs a compiler. */
const PREBUILT_INDEX = 'https://abetlen.github.io/llama-cpp-python/whl/cpu';
const INSTALL_MS = 20 * 60_000;
const START_MS = 180_000;
const LOOK_EVERY_MS = 500;
const PROBE_MS = 2000;
const USUAL_CONTEXT = 8192;
const MAX_SHOWN_LOG = 600;

export async function ensureLlamaRuntime(
  host: HostRuntime | undefined,
  onLine?: (line: string) => void,
): Promise<CliAnswer> {
  if (!host) return failed(t('找不到可用的 Python，没法装本机推理依赖'));
  const { pluginsDir, python, vendorRoot } = host;
  const loads = async () => (await probeImport(python, pluginsDir, SERVER_MODULE)).ok;
  if (await loads()) return { ok: true, changed: false };

  mkdirSync(pluginsDir, { recursive: true });
  const source = ['--extra-index-url', PREBUILT_INDEX, '--only-binary', PACKAGE];
  const uv = resolveUvBinary(vendorRoot) ?? findOnPath('uv');
  // What an installation that broke off has left is replaced.
  const install = uv
    ? [uv, 'pip', 'install', '--reinstall', '--python', python]
    : [python, '-I', '-m', 'pip', 'install', '--upgrade'];
  const [command = python, ...args] = [...install, '--target', pluginsDir, ...source, REQUIREMENT];
  const { code, said, startFailure } = await hearProgram({
    command,
    args,
    // The prebuilt packages are zipped in a way that the tool would refuse.
    env: { ...process.env, UV_INSECURE_NO_ZIP_VALIDATION: '1' },
    signal: AbortSignal.timeout(INSTALL_MS),
    ...(onLine && { onLine }),
  });
  if (code !== 0) {
    const end = startFailure?.message ?? said.trim().split('\n').slice(-3).join(' ');
    return failed(t('本机推理依赖安装失败：{detail}', { detail: userFacingError(end, t('请稍后重试')) }));
  }
  if (await loads()) return { ok: true, changed: true };
  return failed(t('本机推理依赖装完但加载不了，请重试或检查安全软件是否拦截'));
}

/** Without any key: the server has no business with them. */
export function hostEnv({ pluginsDir }: HostRuntime, base: Readonly<Environment> = process.env): Environment {
  const harmless = Object.entries(base).filter(([name]) => !/_(?:API_KEY|SECRET|TOKEN)$/i.test(name));
  const env = buildPythonEnv(Object.fromEntries(harmless));
  const joined = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean);
  return {
    ...env,
    PYTHONPATH: joined(pluginsDir, env.PYTHONPATH).join(delimiter),
    // Another chat's question must not end the reply that is being written.
    INTERRUPT_REQUESTS: 'false',
    NO_PROXY: joined(env.NO_PROXY, '127.0.0.1,localhost').join(','),
  };
}

export async function answersAt(baseUrl: string): Promise<boolean> {
  try {
    const response = await fetch(`${baseUrl}/models`, { signal: AbortSignal.timeout(PROBE_MS) });
    await response.body?.cancel();
    return response.ok;
  } catch (error) {
    // One that writes a long reply may be too busy to answer; one that has ended refuses at once.
    return (error as Error).name === 'TimeoutError';
  }
}

export async function startLlamaServer(
  agentHome: string,
  host: HostRuntime,
  model: ServerModel,
  patienceMs = START_MS,
): Promise<CliAnswer> {
  if (!existsSync(model.path)) return failed(t('模型 {id} 还没下载', { id: model.id }));
  const port = await findFreePort();
  const baseUrl = `http://127.0.0.1:${port}/v1`;
  const log = new ServerLog(join(agentHome, 'logs'));
  const child = startServer(host, model, port, log);
  let startFailure: string | undefined;
  child.once('error', ({ message }) => {
    startFailure = message;
  });

  const deadline = performance.now() + patienceMs;
  while (performance.now() < deadline) {
    await wait(LOOK_EVERY_MS);
    if (startFailure !== undefined || hasExited(child)) {
      return failed(t('推理服务启动即退出：{detail}', { detail: startFailure ?? log.written() }));
    }
    if (!(await answersAt(baseUrl))) continue;
    const record: LocalModelServer = {
      pid: child.pid ?? 0,
      port,
      base_url: baseUrl,
      model_id: model.id,
      model_path: model.path,
      started_at: Math.floor(Date.now() / 1000),
    };
    writeRecord(agentHome, record);
    return { ok: true, changed: true, running: true, ...record };
  }
  await endTree(child);
  return failed(t('推理服务健康检查超时（{s}s）', { s: Math.round(patienceMs / 1000) }));
}

function startServer(host: HostRuntime, model: ServerModel, port: number, log: ServerLog): ChildProcess {
  const { contextSize, path } = model;
  const address = ['--host', '127.0.0.1', '--port', String(port)];
  const context = ['--n_ctx', String(contextSize || USUAL_CONTEXT)];
  const errors = log.open();
  try {
    const child = launchManaged(host.python, ['-m', SERVER_MODULE, '--model', path, ...address, ...context], {
      cwd: neutralFolder,
      env: hostEnv(host),
      stdio: ['ignore', 'ignore', errors],
      windowsHide: true,
    });
    child.once('exit', endWithUs(child));
    return child;
  } finally {
    closeSync(errors);
  }
}

function writeRecord(agentHome: string, server: LocalModelServer): void {
  const path = join(agentHome, ...LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER);
  writeFileAtomicSync(path, JSON.stringify(server), { mode: 0o600, tmpPath: `${path}.${process.pid}.tmp` });
}

/** What the server says of its failures, after that of earlier ones. */
class ServerLog {
  readonly #path: string;
  readonly #start: number;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true });
    this.#path = join(folder, 'cerebellum-server.log');
    this.#start = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
  }

  open(): number {
    return openSync(this.#path, 'a', 0o600);
  }

  written(): string {
    const bytes = readFileSync(this.#path).subarray(this.#start);
    return bytes.toString('utf8').slice(-MAX_SHOWN_LOG).trim();
  }
}
