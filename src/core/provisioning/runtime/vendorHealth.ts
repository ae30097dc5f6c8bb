// A quick look at the folder "vendor": which of the programs that the application brings for its engines are there, and what
// people miss without them. Starts nothing and never fails.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { brandText } from '../../../base/brand/current.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { VendorComponent, VendorHealthReport } from '../../../bridge/requests/runtimeBoot.ts';
import type { RuntimeIssue } from './verification.ts';

/**
 * Limits the error text in the SQLite detail: of a message of 500 characters, the first 180 are
 * shown.
 */
const MAX_ERROR_CHARS = 180;

export interface VendorHealthOptions {
  /** The folder "vendor". */
  readonly vendorRoot: string;
  /**
   * When false, a virtual environment may stand in for the built runtime, and the advice is for
   * developers.
   */
  readonly packaged: boolean;
  /** Ids of the engines that this edition leaves out. */
  readonly excludedEngines?: readonly string[];
  /** What didn't work when the runtime was last verified. */
  readonly runtimeIssues?: readonly RuntimeIssue[];
}

/**
 * What a check finds out, while `About` holds whatever is found; `asFound` joins the two.
 */
type Finding = Omit<VendorComponent, 'id' | 'label' | 'impacts'>;

/**
 * Resolves the shared paths once in `layoutOf`, so that the agent and its service are judged by
 * the same binary and the same Python. Issues of the last verification come after the fixed
 * checks, each as a `mismatch`: a check `ocr` becomes `runtime-ocr`. They need no look at the disk
 * and bring no impacts.
 */
export function runVendorHealthCheck(options: VendorHealthOptions): VendorHealthReport {
  const { excludedEngines = [], packaged, runtimeIssues = [] } = options;
  const hasRuzurida = !excludedEngines.includes('ruzurida');
  const layout = layoutOf(options.vendorRoot);
  const components = [
    checkQuorvaneAgent(layout, packaged),
    checkYelvoApi(layout, packaged),
    checkSqlite(),
    checkVendorNode(layout, packaged, hasRuzurida),
    checkRuzuridaCli(layout, packaged, hasRuzurida),
    ...runtimeIssues.map(
      ({ check, label, error }): VendorComponent => ({
        id: `runtime-${check}`,
        label,
        status: 'mismatch',
        detail: error,
      }),
    ),
  ];
  // What an edition leaves out has the status `ok` too, so it doesn't count against the whole.
  const allOk = components.every(({ status }) => status === 'ok');
  return { hostPlatform: layout.platform, packaged, components, allOk };
}

/**
 * Gives a title and then an entry for each component, in the order of the report. Detail and
 * impacts bring their own line breaks, so an entry takes one to three lines.
 */
export function formatVendorHealthReport({ hostPlatform, packaged, components, allOk }: VendorHealthReport): string {
  const icons = { ok: '✓', missing: '✗', mismatch: '⚠' };
  const lines = components.map(({ status, label, path, detail, impacts = [] }) =>
    [
      `  ${icons[status]} ${label} [${status}]`,
      ...(path ? [` ${path}`] : []),
      ...(detail ? [`\n     ${detail}`] : []),
      ...(impacts.length > 0 ? [t('\n     影响：{p0}', { p0: impacts.join('、') })] : []),
    ].join(''),
  );
  const state = allOk ? t('全部就绪 ✓') : t('有降级项 ⚠');
  const title = { p0: packaged ? 'packaged' : 'dev', p1: hostPlatform, p2: state };
  return [t('Vendor 健康检查 [{p0} / {p1}]：{p2}', title), ...lines].join('\n');
}

type Layout = ReturnType<typeof layoutOf>;

/** Where things lie on this system, and which of them are there. */
function layoutOf(vendorRoot: string) {
  const isWindows = process.platform === 'win32';
  const platform = `${process.platform}-${process.arch}`;
  const program = (name: string) => (isWindows ? `${name}.exe` : name);
  const distRoot = join(vendorRoot, 'quorvane-agent', 'dist', platform);
  const python = isWindows ? ['python', 'python.exe'] : ['python', 'bin', 'python'];
  const development = isWindows ? ['Scripts', 'python.exe'] : ['bin', 'python'];
  // The first path that exists wins, so the order of the arguments is the order of preference. A
  // link whose target is gone counts as not there.
  const found = (...paths: readonly string[]) => paths.find((path) => existsSync(path));
  // The last three are undefined where nothing was found, and the checks choose by that. On Linux
  // with x64, `binary` is looked for at `quorvane-agent/dist/linux-x64/quorvane`.
  return {
    ...{ vendorRoot, isWindows, platform, program, distRoot, found },
    binary: found(join(distRoot, program('quorvane'))),
    embeddedPython: found(join(distRoot, ...python), join(distRoot, 'python', 'bin', 'python3')),
    developmentPython: found(join(vendorRoot, 'quorvane-agent', '.venv', ...development)),
  };
}

/**
 * The agent needs a launcher and something for it to run: the unified binary, else the embedded
 * Python, else, in development, the virtual environment. Without either half it is missing.
 */
function checkQuorvaneAgent(layout: Layout, packaged: boolean): VendorComponent {
  const { binary, developmentPython, distRoot, embeddedPython, found, isWindows, vendorRoot } = layout;
  const name = isWindows ? 'quorvane.cmd' : 'quorvane';
  const ownLauncher = isWindows ? found(join(distRoot, name)) : undefined;
  // Stays a path even when nothing lies there, because the message about a missing launcher has to
  // name it.
  const launcher = ownLauncher ?? join(vendorRoot, 'quorvane-agent', name);
  const hasLauncher = existsSync(launcher);
  const runtime = binary ?? embeddedPython;
  const about = {
    id: 'quorvane_agent_cli',
    label: brandText('Quorvane Agent CLI'),
    impacts: [
      t('IM 网关（企业微信/钉钉/飞书/Telegram）'),
      t('AI Toolbox（yelvo-api 14 路 HTTP）'),
      t('工作流 LLM 节点'),
    ],
  };
  if (runtime && hasLauncher) {
    const detail = binary ? 'unified PyInstaller runtime' : t('使用 embed Python runtime');
    return asFound(about, { status: 'ok', path: launcher, detail });
  }
  // Comes after the built runtime, which is preferred in development too. The path shown is that
  // of the interpreter, not of the launcher.
  if (!packaged && developmentPython && hasLauncher) {
    return asFound(about, { status: 'ok', path: developmentPython, detail: t('使用 dev .venv（开发模式）') });
  }
  return asFound(about, { status: 'missing', detail: whyNoAgent() });

  // Runs only after both cases above have failed, and draws on that. In development, a virtual
  // environment that is there means that the launcher isn't, so installing again is the advice.
  function whyNoAgent(): string {
    if (!packaged) {
      return developmentPython
        ? t('请重新运行智能体的安装脚本。')
        : t('请先安装智能体的开发环境，或构建它的发行目录。');
    }
    // With a runtime there, only the launcher can be what is missing.
    if (runtime) {
      return t('Quorvane Agent 运行时存在，但启动脚本缺失：{resolvedLauncher}。安装包不完整，请重新安装。', {
        resolvedLauncher: launcher,
      });
    }
    // Here the runtime is missing in any case; `p0` tells whether the launcher is missing as well.
    return t(
      '启动脚本{p0}：未在 {distRoot} 找到 quorvane binary/embed Python。可能是残缺安装包或被 Windows Defender/杀软隔离，请检查保护历史后重装。',
      { p0: hasLauncher ? t('存在，但它指向的运行时缺失') : t('也缺失'), distRoot },
    );
  }
}

function checkYelvoApi(layout: Layout, packaged: boolean): VendorComponent {
  const { binary, developmentPython, distRoot, embeddedPython, found, isWindows, program } = layout;
  const name = 'quorvane-yelvo-api';
  // The wrapper starts the unified binary, so it counts only together with that; otherwise the
  // search goes on below.
  const wrapper = isWindows && binary ? found(join(distRoot, name, `${name}.cmd`)) : undefined;
  const service = found(join(distRoot, name, program(name)));
  const about = {
    id: 'yelvo_api',
    label: t('AI Toolbox后端 (yelvo-api)'),
    impacts: [t('AI Toolbox（聊天/搜索/记忆/向量/语音/视觉/图像/视频）')],
  };
  if (wrapper) {
    const detail = t('unified 单 binary（.cmd wrapper → quorvane.exe --__serve，共享上级 _internal/）');
    return asFound(about, { status: 'ok', path: wrapper, detail });
  }
  if (service) return asFound(about, { status: 'ok', path: service });
  // From here on the service has no program of its own and is run by a Python, whose path is shown
  // instead.
  if (embeddedPython) return asFound(about, { status: 'ok', path: embeddedPython, detail: 'embed Python uvicorn' });
  if (!packaged && developmentPython) {
    return asFound(about, { status: 'ok', path: developmentPython, detail: 'dev venv uvicorn' });
  }
  const detail = packaged
    ? t('未在 {distRoot}/quorvane-yelvo-api 找到 binary。重装应用。', { distRoot })
    : t('请构建服务程序，或为开发环境安装它的网络组件。');
  return asFound(about, { status: 'missing', detail });
}

/** `open` gives an empty database in memory. */
export function checkSqlite(open = () => new DatabaseSync(':memory:')): VendorComponent {
  const about = {
    id: 'sqlite',
    label: t('共享记忆的内置 SQLite'),
    impacts: [t('共享记忆持久化（重启不丢）'), t('工作流执行历史'), t('Zedeved 审议记录')],
  };
  // Creating a table makes the database do some work, which merely opening it might not. It lies
  // in memory, so nothing is left behind.
  try {
    const database = open();
    database.exec('CREATE TABLE probe (id INTEGER)');
    database.close();
    return asFound(about, { status: 'ok' });
  } catch (error) {
    const detail = t('内置 SQLite 不可用（{error}）。共享记忆只保存在内存里，重启后会丢失；请检查应用版本。', {
      error: messageOf(error).slice(0, MAX_ERROR_CHARS),
    });
    // `mismatch` and not `missing`, as SQLite is built in and there is no file to look for. It
    // still turns `allOk` false and shows the impacts.
    return asFound(about, { status: 'mismatch', detail });
  }
}

function checkVendorNode(layout: Layout, packaged: boolean, hasRuzurida: boolean): VendorComponent {
  const { found, platform, program, vendorRoot } = layout;
  // For example `node/linux-x64/node`, or `node/win32-x64/node.exe` on Windows.
  const nodeBin = join(vendorRoot, 'node', platform, program('node'));
  const about = { id: 'vendor_node', label: t('内置脚本运行时'), impacts: [t('RuzuRida 引擎（claude CLI 子进程）')] };
  // Asked before the engines are, so a Node that is there is shown with its path even where nobody
  // needs it.
  if (found(nodeBin)) return asFound(about, { status: 'ok', path: nodeBin });
  // In development our own agent runs on the Node that is installed.
  if (!packaged && !hasRuzurida) return asFound(about, { status: 'ok', isLeftOut: true });
  const detail = packaged
    ? t('{nodeBin} 缺失：包损坏或安装时被杀软隔离。重装应用。', { nodeBin })
    : t('请把当前的脚本运行时复制到 {nodeBin}。', { nodeBin });
  return asFound(about, { status: 'missing', detail });
}

function checkRuzuridaCli(layout: Layout, packaged: boolean, hasRuzurida: boolean): VendorComponent {
  const { found, isWindows, platform, vendorRoot } = layout;
  const about = { id: 'ruzurida_cli', label: 'RuzuRida CLI (claude)', impacts: [t('RuzuRida 引擎')] };
  // Decided before the disk is looked at: a claude that lies there all the same isn't mentioned.
  if (!hasRuzurida) {
    const detail = t('备用运行时已按发行配置关闭；当前使用 Quorvane 运行时，此状态属于正常配置。');
    return asFound(about, { status: 'ok', detail, isLeftOut: true });
  }
  const dir = join(vendorRoot, 'ruzurida', platform);
  // In the order of preference: on Windows `claude.cmd` goes before `claude.exe`, and the bare
  // name comes last.
  const names = isWindows ? ['claude.cmd', 'claude.exe', 'claude'] : ['claude'];
  const path = found(...names.map((name) => join(dir, name)));
  if (path) return asFound(about, { status: 'ok', path });
  // Only the folder "vendor" was searched, so a claude on the system path still leads here; the
  // advice for developers mentions it.
  const detail = packaged
    ? t('{dir} 缺 claude 启动器：包损坏或安装时被杀软隔离。重装应用；macOS 检查 ad-hoc 签名。', { dir })
    : t('请准备 vendor 目录（系统路径上的 claude 也可以），或设置 RUZURIDA_ALLOW_PATH_FALLBACK=1 使用系统路径。');
  return asFound(about, { status: 'missing', detail });
}

/**
 * The fixed part of a component. `impacts` is given in any case, and `asFound` drops it when the
 * status is `ok`.
 */
type About = Pick<VendorComponent, 'id' | 'label' | 'impacts'>;

/** Nobody misses anything of what is there. */
const asFound = ({ impacts, ...about }: About, found: Finding): VendorComponent =>
  found.status === 'ok' || !impacts ? { ...about, ...found } : { ...about, ...found, impacts };
