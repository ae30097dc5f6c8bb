// Secrets inside our own files: sealed with the system's protected storage where there is one, else under the key of
// this installation, never in the clear. A secret that can't be opened now is kept as it is until a new one replaces it.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import {
  decryptLocalConfigString,
  encryptLocalConfigString,
  isLocalConfigEncEnvelope,
  type LocalConfigEnvelope,
} from '../../base/localSeal.ts';
import type { Log } from '../../base/log/log.ts';
import { record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

/** The system's protected storage. */
export interface ProtectedStorage {
  available(): boolean;
  seal(text: string): Buffer;
  unseal(sealed: Buffer): string;
}

export interface ProtectedStorageEnvelope {
  /** Base64. */
  readonly __enc: string;
}

export type SealedText = ProtectedStorageEnvelope | LocalConfigEnvelope;

export interface SealingPlace {
  /** The device root, where the installation's key lies. */
  readonly folder: string;
  readonly secrets: ProtectedStorage;
  readonly log: Log;
  readonly platform?: NodeJS.Platform;
}

export const isSafeStorageEncEnvelope = (value: unknown): value is ProtectedStorageEnvelope =>
  typeof record(value).__enc === 'string';

/** Names one secret of a file by its path in there, and by whom it is for. */
export const sensitiveFieldKey = (...path: readonly string[]): string => JSON.stringify(path);

export class SealedFields {
  readonly #place: SealingPlace;
  /** The macOS keychain would ask for a password, so it is neither read nor written. */
  readonly #avoidsKeychain: boolean;
  readonly #unopened = new Map<string, SealedText>();

  constructor(place: SealingPlace) {
    this.#place = place;
    this.#avoidsKeychain = (place.platform ?? process.platform) === 'darwin';
  }

  /**
   * What to store for a secret. An empty one doesn't replace a stored one that nobody could read. Fails when nothing can
   * seal it: whoever saves must not believe that it is kept.
   */
  encryptStringField(value: string, fieldKey: string): SealedText | '' {
    if (value === '') return this.#unopened.get(fieldKey) ?? '';
    let sealed: SealedText;
    try {
      sealed = this.seal(value);
    } catch (error) {
      this.#warn(`密钥无法加密，没有写入磁盘: ${messageOf(error)}`);
      throw new CodedError(
        'SECRET_NOT_SEALED',
        t('密钥无法加密，所以没有保存。请检查应用的数据文件夹能否读写，然后重试'),
      );
    }
    this.#unopened.delete(fieldKey);
    return sealed;
  }

  /** The secret, or nothing when it can't be opened. */
  decryptStringField(stored: unknown, fieldKey: string): string | undefined {
    const opened = this.open(stored);
    const isUnopened = opened === undefined && (isSafeStorageEncEnvelope(stored) || isLocalConfigEncEnvelope(stored));
    if (isUnopened) this.#unopened.set(fieldKey, stored);
    else this.#unopened.delete(fieldKey);
    return opened;
  }

  /** Fields whose secret couldn't be opened: people must enter it again. */
  unopenedFields(): readonly string[] {
    return [...this.#unopened.keys()];
  }

  /** Those whose secret an older version left in the macOS keychain. */
  legacyKeychainFields(): readonly string[] {
    if (!this.#avoidsKeychain) return [];
    return [...this.#unopened].flatMap(([fieldKey, sealed]) => (isSafeStorageEncEnvelope(sealed) ? [fieldKey] : []));
  }

  /** Fails when this installation can seal nothing. */
  seal(value: string): SealedText {
    const { folder, secrets } = this.#place;
    if (!this.#avoidsKeychain && secrets.available()) {
      try {
        return { __enc: secrets.seal(value).toString('base64') };
      } catch {
        // The installation's own key does as well.
      }
    }
    return encryptLocalConfigString(value, folder);
  }

  /** Texts from before secrets were sealed open as they are. Nothing when it can't be opened; the log says why. */
  open(stored: unknown): string | undefined {
    if (typeof stored === 'string') return stored;
    if (isLocalConfigEncEnvelope(stored)) {
      return this.#attempt('本地加密字段解密失败: ', () => decryptLocalConfigString(stored, this.#place.folder));
    }
    if (!isSafeStorageEncEnvelope(stored) || this.#avoidsKeychain) return undefined;
    if (!this.#place.secrets.available()) {
      this.#warn('有一个加密字段，但系统的安全存储当前不可用，暂时无法读取');
      return undefined;
    }
    return this.#attempt('解密敏感字段失败: ', () => this.#place.secrets.unseal(Buffer.from(stored.__enc, 'base64')));
  }

  #attempt(failure: string, open: () => string): string | undefined {
    try {
      return open();
    } catch (error) {
      this.#warn(`${failure}${messageOf(error)}`);
      return undefined;
    }
  }

  #warn(message: string): void {
    this.#place.log.warn('config', message);
  }
}
