// The instructions that hold for work in a folder: the user's own, then those of the project from the outermost folder
// inwards, so that the nearest have the last word. Read anew for every turn; reading never fails. A file with suspicious
// content counts only after the user has confirmed exactly that content.

import { isAbsolute } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { completeUtf8PrefixLength } from '../../../base/documents/textDecoding.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { SettingsStore } from '../../../core/settings/settingsStore.ts';
import { type CappedText, candidateIn, localFileIn, readCapped, searchDirs } from './instructionFiles.ts';
import { scanInstructionsContent } from './instructionScan.ts';

const GLOBAL_INSTRUCTIONS_FILE = 'global-instructions.md';
const PROJECT_INSTRUCTIONS_MAX_CHARS = 24_000;
const PROJECT_INSTRUCTIONS_BUDGET_BYTES = 32_768;
const MAX_FALLBACK_NAMES = 8;

export interface ProjectInstructions {
  /** The file nearest to the work. */
  readonly path?: string;
  readonly content: string;
  readonly truncated: boolean;
  /** The files whose text went in, in order. */
  readonly sources: readonly string[];
  readonly heldBack: readonly HeldBackFile[];
}

/** It counts only once the user has confirmed its text. */
export interface HeldBackFile {
  readonly path: string;
  /** Of its text. */
  readonly digest: string;
  /** What looks suspicious in it; nothing when the user wants to confirm every file. */
  readonly findings: readonly string[];
}

/** What only the file can say. */
export interface InstructionsSettings {
  /** Further names of instruction files. */
  readonly fallbackNames: readonly string[];
  /** Whether the user's own instructions hold in every folder. */
  readonly globalEnabled: boolean;
}

export type TrustOutcome = { readonly ok: true } | { readonly ok: false; readonly message: string };

export interface InstructionsNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly homeDir: string;
  readonly settings: Pick<SettingsStore, 'get'>;
  /** Files elsewhere that tell of a folder. */
  readonly memoriesOf?: (folder: string) => readonly string[];
  readonly log: Log;
}

type Source = CappedText & { readonly path: string };

interface Trust {
  readonly version: 1;
  /** The digest of the confirmed content by path. */
  readonly trusted: Readonly<Record<string, string>>;
}

export class Instructions {
  readonly #needs: InstructionsNeeds;
  readonly #settings: AccountFile<InstructionsSettings>;
  readonly #trust: AccountFile<Trust>;
  /** Digests of what was left out, each logged once. */
  readonly #reported = new Set<string>();

  constructor(needs: InstructionsNeeds) {
    this.#needs = needs;
    this.#settings = new AccountFile(needs.scope, 'project-instructions.json', normalizeInstructionsSettings);
    this.#trust = new AccountFile(needs.scope, 'project-instructions-trust.json', parseTrust);
  }

  readProjectInstructions(workingDirectory: string): ProjectInstructions {
    const { homeDir, memoriesOf = () => [] } = this.#needs;
    const settings = this.readInstructionsSettings();
    const own = settings.globalEnabled ? readSource(this.globalInstructionsPath()) : [];
    const projects = searchDirs(workingDirectory, homeDir)
      .flatMap((dir) => [...memoriesOf(dir), candidateIn(dir, settings), localFileIn(dir)])
      .flatMap(readSource);
    const heldBack = projects.flatMap((source) => this.#heldBack(source));
    const counting = projects.filter(({ path }) => !heldBack.some((file) => file.path === path));
    return { ...joinWithinBudget([...own, ...counting]), heldBack };
  }

  readInstructionsSettings(): InstructionsSettings {
    return this.#settings.read();
  }

  readInstructionsTrust(): Trust['trusted'] {
    return this.#trust.read().trusted;
  }

  /** `contentHash` is that of the content which the user was shown. */
  trustInstructionsFile(filePath: string, contentHash: string): TrustOutcome {
    if (!isAbsolute(filePath)) return { ok: false, message: t('说明文件路径不合法') };
    const file = readCapped(filePath, PROJECT_INSTRUCTIONS_MAX_CHARS);
    if (!file) return { ok: false, message: t('说明文件读不出来') };
    if (hashContent(file.content) !== contentHash) {
      return { ok: false, message: t('文件内容已变化，请刷新后重新确认') };
    }
    try {
      this.#trust.write({ version: 1, trusted: { ...this.readInstructionsTrust(), [filePath]: contentHash } });
      return { ok: true };
    } catch (error) {
      const p0 = userFacingError(error, t('请检查磁盘空间或文件权限后重试'));
      return { ok: false, message: t('保存失败：{p0}', { p0 }) };
    }
  }

  globalInstructionsPath(): string {
    return this.#needs.scope.accountPath(GLOBAL_INSTRUCTIONS_FILE);
  }

  readGlobalInstructions(): string {
    return readCapped(this.globalInstructionsPath(), PROJECT_INSTRUCTIONS_MAX_CHARS)?.content ?? '';
  }

  /** The file itself if it doesn't count. */
  #heldBack({ path, content }: Source): readonly HeldBackFile[] {
    const digest = hashContent(content);
    if (this.readInstructionsTrust()[path] === digest) return [];
    const { blocked, findings } = scanInstructionsContent(content);
    if (!blocked && !this.#needs.settings.get('projectInstructions.requireTrust')) return [];
    if (!this.#reported.has(digest)) {
      this.#reported.add(digest);
      this.#needs.log.warn('conversations', `Instructions left out until confirmed: ${path}`, { findings });
    }
    return [{ path, digest, findings }];
  }
}

/** The digest by which a confirmed content is known again. */
export const hashContent = sha256Hex;

export function normalizeInstructionsSettings(raw: unknown): InstructionsSettings {
  const { fallbackNames, globalEnabled } = record(raw);
  const names = list(fallbackNames).map((name) => text(name).trim());
  return {
    fallbackNames: [...new Set(names.filter(isPlainName))].slice(0, MAX_FALLBACK_NAMES),
    globalEnabled: globalEnabled !== false,
  };
}

/** A name in the folder itself, valid on every system. */
const isPlainName = (name: string): boolean => name !== '' && safeFileName(name) === name;

const parseTrust = (stored: unknown): Trust => ({
  version: 1,
  trusted: Object.fromEntries(
    Object.entries(record(record(stored).trusted)).filter((entry): entry is [string, string] => {
      return typeof entry[1] === 'string';
    }),
  ),
});

function readSource(path: string | undefined): readonly Source[] {
  const file = path === undefined ? undefined : readCapped(path, PROJECT_INSTRUCTIONS_MAX_CHARS);
  return path !== undefined && file?.content.trim() ? [{ path, ...file }] : [];
}

/** Where there is too much, the outermost files are cut. */
function joinWithinBudget(found: readonly Source[]): Omit<ProjectInstructions, 'heldBack'> {
  let room = PROJECT_INSTRUCTIONS_BUDGET_BYTES;
  const fitted = found
    .toReversed()
    .map(({ path, content, truncated }) => {
      const whole = content.trim();
      const fitting = startOf(whole, room);
      room -= Buffer.byteLength(fitting);
      return { path, content: fitting, truncated: truncated || fitting.length < whole.length };
    })
    .reverse();
  const kept = fitted.filter(({ content }) => content !== '');
  return present({
    path: kept.at(-1)?.path,
    content: kept.map(({ content }) => content).join('\n\n'),
    truncated: fitted.some(({ truncated }) => truncated),
    sources: kept.map(({ path }) => path),
  });
}

function startOf(content: string, maxBytes: number): string {
  const bytes = Buffer.from(content).subarray(0, maxBytes);
  return bytes.toString('utf8', 0, completeUtf8PrefixLength(bytes));
}
