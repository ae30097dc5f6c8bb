// Installs and removes what people can have on this computer: speech models, and the Python packages that run them.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type {
  DownloadSource,
  InstallProgress,
  InstallResult,
  LocalComponent,
  LocalComponents,
  RemovalResult,
} from '../../../bridge/requests/localComponents.ts';
import type { ModelFolders } from '../models/folders.ts';
import {
  ensureBundledWhisperModels,
  fallbackChain,
  isWhisperModelCached,
  isWhisperSize,
  pickWhisperModel,
  type WhisperSize,
} from '../models/whisper.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { findPackageForError } from './healing.ts';
import { discardUnfinished, downloadModel, isModelThere, removeModel } from './modelFiles.ts';
import { type PackageNeeds, PythonPackages } from './packages.ts';

/**
 * The whole object also goes to PythonPackages, which takes from it what PackageNeeds asks for.
 */
export interface InstallerNeeds extends PackageNeeds {
  readonly catalogue: readonly CatalogueEntry[];
  readonly folders: ModelFolders;
  /** Where the models lie that come with the application. */
  readonly resourcesDir: () => string;
  /** Ends whatever uses the model with this id. */
  readonly unloadModel: (id: string) => Promise<void>;
  readonly log: Pick<Log, 'info' | 'warn' | 'error'>;
  readonly fetch?: typeof fetch;
}

/**
 * Shared by all who ask for the same id: they get one result, and aborting ends it for each of
 * them.
 */
interface Installation {
  readonly result: Promise<InstallResult>;
  readonly abort: AbortController;
  readonly listeners: Set<Report>;
  /**
   * The latest step, kept so that a list asked for midway can show it.
   */
  progress: InstallProgress;
}

type Report = (progress: InstallProgress) => void;

export class PyPluginInstaller {
  readonly #needs: InstallerNeeds;
  readonly #packages: PythonPackages;
  /**
   * Has an entry from the moment install starts something until its result is known. It decides
   * whether install joins and whether remove only cancels.
   */
  readonly #running = new Map<string, Installation>();

  constructor(needs: InstallerNeeds) {
    this.#needs = needs;
    this.#packages = new PythonPackages(needs);
  }

  /**
   * An arrow function, so it can be handed on by itself and still find its installer.
   */
  readonly packagesFolder = (): Promise<string> => this.#packages.folder();

  /** A model counts as installed when it is there and what runs it really loads. */
  async list(): Promise<LocalComponents> {
    const { catalogue, folders, log, resourcesDir } = this.#needs;
    // Not waited for, so a model that is still being copied may appear only in a later list.
    void ensureBundledWhisperModels(resourcesDir(), folders, log);
    const items = await Promise.all(catalogue.map((entry) => this.#shown(entry)));
    const { QUORVANE_ASR_WAKE_MODEL: wake, QUORVANE_ASR_MODEL: accurate } = process.env;
    return {
      ok: true,
      items: items.filter((item) => item !== undefined),
      pluginsDir: await this.#packages.folder(),
      uvAvailable: await this.#packages.canInstall(),
      asr: { wake: this.#pick(wake, 'small'), accurate: this.#pick(accurate, 'large-v3') },
    };
  }

  async #shown(entry: CatalogueEntry): Promise<LocalComponent | undefined> {
    const { id, isOffered, label, purpose, sizeMb } = entry;
    const installed = await this.#isInstalled(entry);
    const progress = this.#running.get(id)?.progress;
    // A component that is no longer offered stays visible while it is installed, or people
    // couldn't remove it.
    if (!isOffered && !installed) return undefined;
    return { id, label: t(label), purpose: t(purpose), sizeMb, installed, ...(progress && { progress }) };
  }

  #pick(wanted: string | undefined, usual: WhisperSize) {
    // A setting that names no known size counts as not set. From the chain, only sizes whose files
    // are cached qualify.
    const chain = fallbackChain(isWhisperSize(wanted) ? wanted : usual);
    return pickWhisperModel(chain, (size) => isWhisperModelCached(this.#needs.folders, size));
  }

  async #isInstalled({ model, packages }: CatalogueEntry): Promise<boolean> {
    // Looks at the files first, which spares loading packages for a model that isn't there. With
    // no packages to check, the files alone decide.
    if (!isModelThere(this.#needs.folders, model)) return false;
    const usable = await Promise.all(packages.map((each) => this.#packages.isUsable(each)));
    return usable.every(Boolean);
  }

  /** Whoever asks for what is already on its way hears of that installation. Never fails. */
  install(id: string, report: Report = () => {}, channel: DownloadSource = 'auto'): Promise<InstallResult> {
    const running = this.#running.get(id);
    // The report joins from the next step on, and the channel asked for now has no effect. Nothing
    // is awaited between this look and the entry in the map, so two calls can't both start.
    if (running) {
      running.listeners.add(report);
      return running.result;
    }
    const entry = this.#needs.catalogue.find((each) => each.id === id);
    if (!entry) return Promise.resolve({ ok: false, id, installed: false, error: t('没有这个组件') });
    const abort = new AbortController();
    const listeners = new Set([report]);
    const tell = (progress: InstallProgress) => {
      installation.progress = progress;
      for (const listener of listeners) listener(progress);
    };
    const installation: Installation = {
      abort,
      listeners,
      progress: { id, phase: 'start', line: '' },
      // A part that is done isn't the end of the whole.
      result: this.#install(entry, channel, abort.signal, (step) => {
        // Packages and the model each may report "done". These are held back, and the one true end
        // is told below.
        if (step.phase !== 'done') tell(step);
      }).then((result) => {
        // Deleted before the last report, so a listener who asks again at that point starts anew
        // instead of joining what is over.
        this.#running.delete(id);
        // Whoever removes it knows why it wasn't installed.
        const end: InstallResult = result.ok || !abort.signal.aborted ? result : { ok: false, id, installed: false };
        // After a cancellation there is no error, so the last step carries an empty line. An
        // installation that succeeded despite a late abort still counts as done.
        const { ok, error = '' } = end;
        tell(ok ? { id, phase: 'done', percent: 100, line: t('安装完成') } : { id, phase: 'error', line: error });
        return end;
      }),
    };
    this.#running.set(id, installation);
    return installation.result;
  }

  async #install(
    entry: CatalogueEntry,
    channel: DownloadSource,
    signal: AbortSignal,
    report: Report,
  ): Promise<InstallResult> {
    const { id, model, packages } = entry;
    const { fetch, folders, log, python } = this.#needs;
    try {
      // One after another and before the model: if a package fails, no large download is begun for
      // nothing.
      for (const wanted of packages) {
        const outcome = await this.#packages.install(wanted, { id, report, channel, signal });
        if (!outcome.ok) return { id, installed: false, ...outcome };
      }
      // Covers a model that was brought by hand or stayed from before; only its packages were
      // lacking.
      if (isModelThere(folders, model)) return { ok: true, id, installed: true };
      // The await matters: without it a failing download would pass by the catch below.
      return await downloadModel(entry, {
        folders,
        channel,
        log,
        python: await python(),
        report,
        signal,
        ...(fetch && { fetch }),
      });
    } catch (error) {
      return { ok: false, id, installed: false, error: userFacingError(error, t('安装失败')) };
    }
  }

  /**
   * An installation that is under way only ends: a model that was there before stays, it may have come by hand. What runs
   * models stays too: others may need it. Never fails.
   */
  async remove(id: string): Promise<RemovalResult> {
    const entry = this.#needs.catalogue.find((each) => each.id === id);
    if (!entry) return { ok: false, id, error: t('没有这个组件') };
    const { folders, log, unloadModel } = this.#needs;
    const running = this.#running.get(id);
    running?.abort.abort();
    // The result comes only once the installation has ended, so nothing is still writing when the
    // leftovers are discarded. It doesn't reject, as install turns failures into answers.
    await running?.result;
    try {
      if (running) {
        // A complete model is kept, whether it was there before or was finished just before the
        // abort.
        if (!isModelThere(folders, entry.model)) await discardUnfinished(folders, entry.model);
        return { ok: true, id };
      }
      // Marked before unloading, so that the model already counts as gone while its files still
      // lie there and nobody starts it again.
      folders.removing.add(id);
      // Has to come before the removal: a worker may hold the files open, and Windows refuses to
      // delete such files.
      await unloadModel(id);
      await removeModel(folders, entry.model);
      log.info('py-ext', '[py-ext] 模型已卸载', { id });
      return { ok: true, id };
    } catch (error) {
      return { ok: false, id, error: userFacingError(error, t('模型卸载失败，请稍后重试')) };
    } finally {
      // Also runs after a failure, or the model would stay hidden. After a mere cancellation there
      // is no mark, and deleting does nothing.
      folders.removing.delete(id);
    }
  }

  /** Installs that package of ours which an error names, if any. True when it is there only now. Never fails. */
  async ensureForError(error: string): Promise<boolean | undefined> {
    // Several models can share one package, and the set keeps each package object once.
    const packages = [...new Set(this.#needs.catalogue.flatMap((entry) => entry.packages))];
    const missing = findPackageForError(packages, error);
    if (!missing) return undefined;
    // It already loads, so the error must have another cause. False also keeps the healer from
    // offering it for the user's scripts, which undefined would allow.
    if (await this.#packages.isUsable(missing)) return false;
    // Runs outside the map of installations: the list shows no progress for it, and remove can't
    // cancel it.
    const { ok } = await this.#packages.install(missing, { id: missing.module, report: () => {} });
    return ok;
  }
}
