// The active account's knowledge: where it lies and how it is used. What is in it, `KnowledgeFolder` says.

import { isAbsolute, resolve } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { flushCoalescedWritesSync } from '../../base/files/coalescedWrite.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { KnowledgeSettings, RootMode } from '../../bridge/requests/knowledge.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { KnowledgeFolder } from './folder.ts';
import { copyParts, prepareRoot, removeParts } from './library/root.ts';
import { parseSettings, SETTINGS_FILE, type StoredSettings } from './library/settings.ts';

export class KnowledgeBaseStore {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  readonly #settings: AccountFile<StoredSettings>;
  #open: KnowledgeFolder | undefined;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#scope = scope;
    this.#settings = new AccountFile(scope, SETTINGS_FILE, parseSettings);
  }

  settings(): KnowledgeSettings {
    const { autoReference, defaultEmbedder } = this.#settings.read();
    return { autoReference, defaultEmbedder };
  }

  updateSettings(patch: Partial<KnowledgeSettings>): KnowledgeSettings {
    this.#settings.write({ ...this.#settings.read(), ...present(patch) });
    return this.settings();
  }

  defaultRoot = (): string => this.#scope.accountPath('knowledge-base');

  root(): string {
    // Otherwise the account's own folder would seem to be the chosen one.
    if (!this.#settings.isReadable()) {
      throw new CodedError('KNOWLEDGE_UNREADABLE', t('知识库的设置暂时读不出来，请稍后再试'));
    }
    return this.#settings.read().root ?? this.defaultRoot();
  }

  /** The folder in use. Ask anew after every wait, or keep it for work that belongs to it. */
  folder(): KnowledgeFolder {
    const root = this.root();
    if (this.#open?.root !== root) {
      const isChosen = root !== this.defaultRoot();
      this.#open = new KnowledgeFolder({ root, isChosen, defaultEmbedder: this.settings().defaultEmbedder });
    }
    return this.#open;
  }

  /** Whoever builds has ended before. */
  async setRoot(wanted: string, mode: RootMode): Promise<void> {
    if (!isAbsolute(wanted.trim())) throw new CodedError('BAD_PATH', t('没有选择目录'));
    const target = resolve(wanted.trim());
    const before = this.folder();
    if (target === before.root) return;
    const defaultRoot = this.defaultRoot();
    await prepareRoot(before.root, target, mode);
    before.close(t('知识库正在换位置，请稍后再试'));
    try {
      if (mode === 'move') {
        await before.open();
        await before.saved();
        await copyParts(before.root, target);
      }
      if (this.defaultRoot() !== defaultRoot) throw locationChanged();
      const { root: _, ...settings } = this.#settings.read();
      this.#settings.write(target === defaultRoot ? settings : { ...settings, root: target });
    } catch (error) {
      before.close('');
      throw error;
    }
    this.resetCaches();
    if (mode === 'move') await removeParts(before.root, target);
  }

  /** Whoever still works on the folder can't change it any more: somebody may open it anew. */
  resetCaches(): void {
    this.#open?.close(locationChanged().message);
    // The same folder may be read anew right away, for example by another account.
    flushCoalescedWritesSync();
    this.#open = undefined;
  }

  /** For whoever waits on people: the check fails when the account or the folder is another one since then. */
  captureTarget(): () => KnowledgeFolder {
    const folder = this.folder();
    return () => {
      if (this.folder() !== folder) throw locationChanged();
      return folder;
    };
  }
}

const locationChanged = () => new CodedError('KNOWLEDGE_MOVED', t('知识库存储位置或账号已变化，请重新选择'));
