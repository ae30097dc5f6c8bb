// Python packages in the folder of the agent runtime's interpreter. One is installed only when it also loads; what came
// broken goes again, so that the next attempt starts clean.

import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { classifyError } from '../../../base/errors/classify.ts';
import { technicalHint } from '../../../base/errors/kindHints.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { workQueue } from '../../../base/workQueue.ts';
import type { DownloadSource, InstallPhase, InstallProgress } from '../../../bridge/requests/localComponents.ts';
import { githubUrlPrefixes } from '../models/sources.ts';
import type { PythonPackage } from './catalogue.ts';
import { type ImportVerdict, probeImport } from './importProbe.ts';
import { resolveGeneralAbiTag, resolvePyPluginsDir } from './interpreters.ts';
import { holdsPackage, removePackage } from './packageFolder.ts';
import { hasPackageTool, isDomesticPyChannel, pyIndexCandidates, runPackageTool } from './packageTool.ts';
import { runPostInstallScript } from './postInstall.ts';

const LAST_LINES = 3;

const phases: readonly (readonly [RegExp, InstallPhase])[] = [
  [/Resolv(ed|ing)|Looking in/i, 'resolving'],
  [/Download(ed|ing)|Fetching/i, 'downloading'],
  [/Install(ed|ing)|Prepared/i, 'installing'],
];

export interface PackageNeeds {
  readonly vendorDir: () => string;
  readonly privateRoot: () => string;
  readonly python: () => Promise<string | undefined>;
  readonly log: Pick<Log, 'info' | 'warn' | 'error'>;
}

export interface PackageInstallation {
  /** For whom, as progress is told. */
  readonly id: string;
  readonly report: (progress: InstallProgress) => void;
  readonly channel?: DownloadSource;
  readonly signal?: AbortSignal;
}

export interface PackageOutcome {
  readonly ok: boolean;
  /** For people. */
  readonly error?: string;
  readonly spawnFailed?: true;
}

export class PythonPackages {
  readonly #needs: PackageNeeds;
  /** By folder and module, until the application ends: loading some takes seconds. What doesn't load may be mended. */
  readonly #verdicts = new Map<string, Promise<ImportVerdict>>();
  /** Two tools would write over each other's files. */
  readonly #oneAtATime = workQueue();

  constructor(needs: PackageNeeds) {
    this.#needs = needs;
  }

  async folder(): Promise<string> {
    const { log, privateRoot, python } = this.#needs;
    return resolvePyPluginsDir(privateRoot(), await resolveGeneralAbiTag(await python(), log));
  }

  async canInstall(): Promise<boolean> {
    return hasPackageTool(this.#needs.vendorDir(), await this.#needs.python());
  }

  /** It is there and loads. */
  async isUsable({ module, postInstall }: PythonPackage): Promise<boolean> {
    const folder = await this.folder();
    const isWhole = (postInstall?.readyFiles ?? []).every((file) => existsSync(join(folder, file)));
    if (!isWhole || !holdsPackage(folder, module)) return false;
    const verdict = this.#verdicts.get(`${folder}:${module}`) ?? this.#probe(folder, module);
    return (await verdict).ok;
  }

  /** Never fails. Whoever no longer wants it needn't wait for those before. */
  install(wanted: PythonPackage, { report, ...asked }: PackageInstallation): Promise<PackageOutcome> {
    const { signal } = asked;
    // The user's own index may have a password in its address.
    const tell = (step: InstallProgress) => report({ ...step, line: redactSecrets(step.line) });
    const installation = { ...asked, report: tell };
    const turn = Promise.withResolvers<void>();
    const outcome = this.#oneAtATime(async (): Promise<PackageOutcome> => {
      turn.resolve();
      if (signal?.aborted) return { ok: false };
      try {
        // Somebody else may have wanted it too.
        return (await this.isUsable(wanted)) ? { ok: true } : await this.#installFromAny(wanted, installation);
      } catch (error) {
        return { ok: false, error: userFacingError(error, t('安装失败')) };
      }
    });
    if (!signal) return outcome;
    return untilAborted(turn.promise, signal).then(
      () => outcome,
      () => ({ ok: false }),
    );
  }

  async #installFromAny(wanted: PythonPackage, installation: PackageInstallation): Promise<PackageOutcome> {
    const { spec, module } = wanted;
    const { id, report, channel = 'auto', signal } = installation;
    const folder = await this.folder();
    await mkdir(folder, { recursive: true });
    const indexes = await pyIndexCandidates(channel);
    let error = '';
    for (const [at, index] of indexes.entries()) {
      if (signal?.aborted) break;
      if (at > 0) report({ id, phase: 'resolving', line: t('换源重试：{p0}', { p0: index || 'PyPI' }) });
      this.#discard(folder, module);
      const outcome = await this.#runTool(wanted, index, folder, installation);
      if (outcome.spawnFailed) return outcome;
      error = outcome.error ?? '';
      if (!outcome.ok) continue;
      const verdict = await this.#probe(folder, module);
      if (verdict.ok) return this.#complete(wanted, folder, installation);
      error = t('{p0} 装上了但无法加载：{p1}', { p0: spec, p1: verdict.error ?? '' });
      this.#needs.log.warn('py-ext', '[py-ext] 装后 import 校验失败，清掉换源', { spec, error: verdict.error });
      this.#discard(folder, module);
    }
    return { ok: false, error: error || t('安装失败') };
  }

  async #runTool(
    { spec }: PythonPackage,
    index: string,
    folder: string,
    { id, report, signal }: PackageInstallation,
  ): Promise<PackageOutcome> {
    const { log, vendorDir } = this.#needs;
    const python = await this.#needs.python();
    report({ id, phase: 'start', line: `${spec} @ ${index || 'PyPI'}` });
    const { code, said, startFailure } = await runPackageTool({
      vendorDir: vendorDir(),
      python,
      abi: await resolveGeneralAbiTag(python, log),
      folder,
      spec,
      index,
      ...(signal && { signal }),
      onLine: (line, stream) => {
        const usual = stream === 'output' ? 'installing' : 'resolving';
        report({ id, phase: phases.find(([pattern]) => pattern.test(line))?.[1] ?? usual, line });
      },
    });
    if (startFailure) {
      log.error('py-ext', '[py-ext] uv spawn 失败', { error: messageOf(startFailure) });
      return { ok: false, spawnFailed: true, error: t('安装工具启动失败，请检查应用安装是否完整') };
    }
    if (code === 0) return { ok: true };
    const last = said.trim().split('\n').slice(-LAST_LINES).join('\n');
    log.warn('py-ext', '[py-ext] 依赖安装失败', { spec, index, error: last });
    // People can do something about their network and their disk. The rest is for engineers.
    return { ok: false, error: technicalHint(classifyError(said)) ?? t('依赖安装失败，请稍后重试') };
  }

  async #complete(
    { postInstall }: PythonPackage,
    folder: string,
    { id, report, channel, signal }: PackageInstallation,
  ): Promise<PackageOutcome> {
    if (!postInstall) return { ok: true };
    report({ id, phase: 'downloading', line: t('正在下载模型资源…') });
    const prefixes = githubUrlPrefixes(await isDomesticPyChannel(channel));
    const failure = await runPostInstallScript({
      python: await this.#needs.python(),
      ...{ id, report, log: this.#needs.log, program: postInstall.program },
      args: [folder, JSON.stringify(prefixes)],
      ...(signal && { signal }),
    });
    return failure === undefined ? { ok: true } : { ok: false, error: `${t('模型资源下载失败')}：${failure}` };
  }

  #probe(folder: string, module: string): Promise<ImportVerdict> {
    const { log, python } = this.#needs;
    const key = `${folder}:${module}`;
    const verdict = python().then(async (interpreter) => {
      const found = await probeImport(interpreter, folder, module);
      if (found.ok) return found;
      this.#verdicts.delete(key);
      log.warn('py-ext', '[py-ext] 运行组件文件在但无法 import，按未安装处理', { module, error: found.error });
      return found;
    });
    this.#verdicts.set(key, verdict);
    return verdict;
  }

  #discard(folder: string, module: string): void {
    this.#verdicts.delete(`${folder}:${module}`);
    if (!holdsPackage(folder, module)) return;
    removePackage(folder, module);
    this.#needs.log.info('py-ext', '[py-ext] 已清理残缺安装', { module });
  }
}
