// Plugin bundles: installs and removes them with all that they bring. Everything in a bundle is judged before any of it is
// in place, and before an older version of it goes. What it brings does nothing until somebody says so: hooks wait to be
// confirmed, connectors to be switched on.

import { lstatSync } from 'node:fs';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { extractZipSafely } from '../../base/files/archive.ts';
import { copyTreeSync } from '../../base/files/copyTree.ts';
import { isPathInside } from '../../base/files/insideRoot.ts';
import { removeTreeQuietly } from '../../base/files/removeTree.ts';
import { replaceFolder } from '../../base/files/replaceFolder.ts';
import { audit } from '../../base/log/auditTrail.ts';
import type { Log } from '../../base/log/log.ts';
import { isRecord, list, number, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { workQueue } from '../../base/workQueue.ts';
import type { PluginBundle } from '../../bridge/requests/plugins.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { assertNotLocked, type Lookup } from '../../core/governance/locks.ts';
import { installBundleConnectors, removeBundleConnectors, validateBundleConnectors } from '../connectors/bundles.ts';
import type { ConnectorsService } from '../connectors/connectorsService.ts';
import { assertWritable } from '../connectors/policy.ts';
import type { HooksService } from '../hooks/hooksService.ts';
import { SKILL_FILE } from '../skills/scanner/skillPaths.ts';
import { BUNDLE_FOLDER, findBundleRoot, invalidBundle, isBundleId, readManifestFile } from './manifest.ts';
import { folderSkillBlock, type PoisonedSkill, type SkillScanNeeds, zipSkillBlock } from './skillScan.ts';

export interface PluginBundlesNeeds extends Pick<SkillScanNeeds, 'skillRepository'> {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly agentHome: () => string;
  readonly governance: Lookup;
  readonly hooks: Pick<HooksService, 'installBundleHooks' | 'removeHooks' | 'validateBundleHooks'>;
  readonly connectors: ConnectorsService;
  readonly log: Log;
}

/**
 * One entry of installed.json. skillDirs is there for removal and is stripped before list() hands
 * a bundle out.
 */
interface Installed extends PluginBundle {
  /** In the agent's home. */
  readonly skillDirs: readonly string[];
}

interface Stored {
  readonly version: 1;
  readonly bundles: readonly Installed[];
}

/** What removing the bundle takes away again. */
type Placed = Pick<Installed, 'connectors' | 'hooks' | 'id' | 'skillDirs'>;

const FOLDER = 'plugin-bundles';
const LOG_SOURCE = 'plugin-bundles';

export class PluginBundles {
  readonly #needs: PluginBundlesNeeds;
  readonly #file: AccountFile<Stored>;
  /**
   * An installation awaits between its checks and its writing of the list, so two that overlapped
   * could work on the same folders and undo each other's entries.
   */
  readonly #oneAtATime = workQueue();

  constructor(needs: PluginBundlesNeeds) {
    this.#needs = needs;
    this.#file = new AccountFile(needs.scope, `${FOLDER}/installed.json`, parseInstalled);
  }

  list(): readonly PluginBundle[] {
    return this.#installed.map(({ skillDirs: _, ...bundle }) => bundle);
  }

  /** From a zip file or a folder. A newer or older version takes the place of the one that is there. */
  install(source: string): Promise<readonly PluginBundle[]> {
    return this.#oneAtATime(() => this.#install(source));
  }

  async #install(source: string): Promise<readonly PluginBundle[]> {
    // Only the lock on bundles as a whole can be checked yet. The one for this bundle needs its id
    // and follows in #installFrom.
    this.#assertFree(['pluginBundles'], 'plugin-bundle.install', basename(source));
    if (!isAbsolute(source)) throw invalidBundle(t('插件包路径无效'));
    // A link is neither a directory nor a file to lstat, so it is refused below like other odd
    // sources.
    const found = lstatSync(source, { throwIfNoEntry: false });
    if (!found) throw invalidBundle(t('插件包不存在：{p0}', { p0: basename(source) }));
    if (found.isDirectory()) {
      return this.#installFrom(findBundleRoot(source), source);
    }
    if (!found.isFile()) throw invalidBundle(t('插件包路径无效'));
    // Has to come before the unpacking, so that what this scan refuses never lies on disk.
    this.#refuse(await zipSkillBlock(source, this.#scan()), source);
    const unpacked = extractZipSafely(source);
    try {
      // The await is needed: without it, finally would remove the unpacked folder while
      // #installFrom still reads from it.
      return await this.#installFrom(findBundleRoot(unpacked), source);
    } finally {
      removeTreeQuietly(unpacked);
    }
  }

  /**
   * The scan logs with a message and details only, so the source of the log line is put in here.
   */
  #scan(): SkillScanNeeds {
    const { log, skillRepository } = this.#needs;
    return { skillRepository, log: (message, details) => log.warn(LOG_SOURCE, message, details) };
  }

  /**
   * Does nothing if the scan found nothing. Otherwise one skill is enough to refuse the whole
   * bundle, and the refusal is put in the audit trail before the throw ends the installation.
   */
  #refuse(poisoned: PoisonedSkill | undefined, source: string): void {
    if (!poisoned) return;
    const { reason, skill } = poisoned;
    const entry = { actor: 'user', action: 'plugin-bundle.install', result: 'fail' } as const;
    audit({ ...entry, subject: basename(source), reason: `skill-doctor:${skill}` });
    const values = { p0: skill, p1: reason };
    throw new CodedError('POISONED_SKILL', t('插件包里的技能「{p0}」{p1}，整个插件包已拒绝安装。', values));
  }

  /**
   * Goes in two halves. Up to the copy into the .new- folder, nothing of an installed version is
   * touched, so a throw leaves it working. From #remove on the older version is gone, and a
   * failure while the parts are put in place clears away what the new one has brought so far. New
   * checks therefore belong above the copy.
   */
  async #installFrom(root: string, source: string): Promise<readonly PluginBundle[]> {
    const { agentHome, connectors, hooks } = this.#needs;
    const manifest = readManifestFile(root);
    const { connectors: givenConnectors, hooks: givenHooks, id, skills, ...about } = manifest;
    const home = agentHome();
    if (!home) throw new CodedError('NO_AGENT_HOME', t('智能体运行环境尚未就绪，暂时无法安装插件包'));
    this.#assertFree([`pluginBundles.${id}`], 'plugin-bundle.install', id);
    assertSkills(root, skills);
    // Of an archive, too: only now it is certain which of its folders counts, and which names are the same on this disk.
    this.#refuse(await folderSkillBlock(root, skills, this.#scan()), source);
    // Asks for each connector whether company rules let it be added. A lock found only while
    // installing would come after the older version had been removed.
    for (const connector of validateBundleConnectors(connectors, id, givenConnectors)) {
      assertWritable(this.#needs.governance, connector.id, { action: 'connector.add' });
    }
    const place = this.#placeOf(id);
    // The hooks get the final folder and not the .new- one, and they are judged in the very form
    // in which they are installed.
    const placedHooks = givenHooks.map((hook) => inFolder(hook, place));
    hooks.validateBundleHooks(id, placedHooks);

    // An id starts with a letter or a digit, so no bundle can have a folder called .new-office.
    // Whatever an interrupted attempt left there is removed first.
    const incoming = this.#needs.scope.accountPath(FOLDER, `.new-${id}`);
    removeTreeQuietly(incoming);
    // No search looks into what git keeps.
    const isTaken = (from: string) => basename(from) !== '.git' && !lstatSync(from).isSymbolicLink();
    copyTreeSync(root, incoming, { filter: isTaken });
    // Also removes the folder of the older version, so it has to run before replaceFolder puts the
    // new one in that same place.
    this.#remove(id);
    await replaceFolder(incoming, place);
    const skillFolder = join(home, 'skills', `bundle-${id}`);
    // Grows with each step, so that the catch below clears what has been installed up to then. The
    // skill folder is named before the copying starts, because a copy can fail halfway.
    let placed: Placed = { id, skillDirs: skills.length > 0 ? [skillFolder] : [], hooks: [], connectors: [] };
    try {
      // Copies from the place of the bundle and not from root, so links and .git, which the filter
      // held back, don't get into the agent's home.
      for (const skill of skills) copyTreeSync(join(place, 'skills', skill), join(skillFolder, skill));
      placed = { ...placed, hooks: hooks.installBundleHooks(id, placedHooks) };
      placed = { ...placed, connectors: installBundleConnectors(connectors, id, givenConnectors) };
      // Written last, so an entry stands for a bundle whose parts were all installed. If the
      // writing itself fails, the parts are cleared as well.
      this.#keep([...this.#installed, { ...about, ...placed, skills, installedAt: Date.now() }]);
    } catch (error) {
      this.#clear(placed);
      throw error;
    }
    audit({ actor: 'user', action: 'plugin-bundle.install', result: 'ok', subject: id, reason: about.version });
    return this.list();
  }

  /**
   * Either lock, on all bundles or on this one, forbids it. An unknown id changes nothing and
   * leaves no audit entry.
   */
  uninstall(id: string): readonly PluginBundle[] {
    this.#assertFree(['pluginBundles', `pluginBundles.${id}`], 'plugin-bundle.uninstall', id);
    if (this.#remove(id)) audit({ actor: 'user', action: 'plugin-bundle.uninstall', result: 'ok', subject: id });
    return this.list();
  }

  get #installed(): readonly Installed[] {
    return this.#file.read().bundles;
  }

  #keep(bundles: readonly Installed[]): void {
    this.#file.write({ version: 1, bundles });
  }

  /**
   * The parts go before the entry, because the entry is what names them. Should the process stop
   * in between, the entry is still there and the removal can be repeated.
   */
  #remove(id: string): boolean {
    const bundle = this.#installed.find((known) => known.id === id);
    if (!bundle) return false;
    this.#clear(bundle);
    this.#keep(this.#installed.filter((known) => known.id !== id));
    return true;
  }

  #clear({ connectors, hooks, id, skillDirs }: Placed): void {
    const skillsRoot = join(this.#needs.agentHome(), 'skills');
    for (const folder of skillDirs) {
      // The folders come from a stored file, so a folder is deleted only if it has the name that
      // an installation gives it and lies in the agent's skills. For office that is
      // skills/bundle-office.
      const isOurs = basename(folder) === `bundle-${id}` && isPathInside(skillsRoot, resolve(folder));
      if (isOurs) removeTreeQuietly(folder);
    }
    removeTreeQuietly(this.#placeOf(id));
    this.#quietly('failed to remove hooks', () => this.#needs.hooks.removeHooks(hooks));
    this.#quietly('failed to remove connectors', () => removeBundleConnectors(this.#needs.connectors, id, connectors));
  }

  /**
   * Lets a removal go on: if the hooks can't be removed, the connectors still get their turn, and
   * the caller can drop the entry.
   */
  #quietly(problem: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#needs.log.warn(LOG_SOURCE, `plugin-bundles: ${problem}`, { error: messageOf(error) });
    }
  }

  #placeOf(id: string): string {
    return this.#needs.scope.accountPath(FOLDER, id);
  }

  #assertFree(keys: readonly string[], action: string, subject: string): void {
    const message = t('插件包由企业策略管理，不能在本机安装或卸载');
    assertNotLocked(this.#needs.governance, keys, { action, subject, message });
  }
}

function assertSkills(root: string, skills: readonly string[]): void {
  // A link counts as missing. That fits the copying, which leaves links behind, so a linked skill
  // would arrive without its content.
  const isThere = (path: string, kind: 'isDirectory' | 'isFile') =>
    lstatSync(path, { throwIfNoEntry: false })?.[kind]() === true;
  const missing = skills.find((skill) => {
    const folder = join(root, 'skills', skill);
    return !isThere(folder, 'isDirectory') || !isThere(join(folder, SKILL_FILE), 'isFile');
  });
  if (missing !== undefined) throw invalidBundle(t('插件包里没有技能「{p0}」的内容', { p0: missing }));
}

/** A bundle names its own scripts by the folder in which it lies. */
function inFolder(hook: unknown, folder: string): unknown {
  // What isn't a record, or isn't text within one, passes through unchanged, so that
  // validateBundleHooks is the one to judge it. In a text, each ${bundle} is replaced, not just
  // the first.
  if (!isRecord(hook)) return hook;
  const placed = (word: unknown) => (typeof word === 'string' ? word.replaceAll(BUNDLE_FOLDER, folder) : word);
  return {
    ...hook,
    command: placed(hook.command),
    ...(hook.args !== undefined && { args: list(hook.args).map(placed) }),
  };
}

const texts = (values: unknown): readonly string[] => list(values).filter((value) => typeof value === 'string');

const parseInstalled = (stored: unknown): Stored => ({ version: 1, bundles: installedIn(stored) });

/**
 * Entries with an impossible id are dropped, because the id becomes part of the paths that #clear
 * deletes. The other fields are coerced, and list entries that aren't text are left out.
 */
const installedIn = (stored: unknown): readonly Installed[] =>
  list(record(stored).bundles)
    .map(record)
    .filter(({ id }) => isBundleId(text(id)))
    .map((bundle) => ({
      ...{ id: text(bundle.id), name: text(bundle.name), version: text(bundle.version) },
      ...{ description: text(bundle.description), installedAt: number(bundle.installedAt) },
      ...{ skills: texts(bundle.skills), connectors: texts(bundle.connectors), hooks: texts(bundle.hooks) },
      skillDirs: texts(bundle.skillDirs),
    }));
