// What has changed in a chat's folder since the last commit: for people, within bounds. Nothing in the repository is run.

import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../../base/errors/messageOf.ts';
import { isPathInside } from '../../../../base/files/insideRoot.ts';
import { isGitAvailable } from '../../../../base/git/available.ts';
import { DIFF_SAFETY, IGNORE_SUBMODULES, repositoryReader } from '../../../../base/git/safeReading.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { GitDiffAnswer, GitDiffFile } from '../../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../../bridge/requests/index.ts';
import type { ResolveConversationWorkingDirectory } from '../../context/workingFolder.ts';
import { isConversationId } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import { parseGitPatch } from './patch.ts';
import { parseUntracked, untrackedPreview } from './untracked.ts';

const GIT_DIFF_MAX_FILES = 200;
/**
 * Counts the UTF-8 bytes of all diffs together, not of each file.
 */
const GIT_DIFF_MAX_BYTES = 1024 * 1024;
const LONGEST_MS = 20_000;
const MAX_REASON = 200;
/** What a folder without any commit is compared with: git's name for nothing. */
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904';

/**
 * Failures have no place in this type: readWorkingTreeDiff throws them and readDiff makes them a
 * message.
 */
type DiffRead = Extract<GitDiffAnswer, { readonly ok: true }>;

export interface GitDiffNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory;
}

const failed = (message: string): GitDiffAnswer => ({ ok: false, message });

/** Whoever asks while the same folder is being read gets the same answer. */
export function gitDiffReader(needs: GitDiffNeeds): (payload: Sent<'CONVERSATION_GIT_DIFF'>) => Promise<GitDiffAnswer> {
  // Holds only readings under way. Once one has settled, well or badly, its entry goes and the
  // next question reads the folder afresh.
  const reading = new Map<string, Promise<GitDiffAnswer>>();
  return async ({ conversationId }) => {
    if (!isConversationId(conversationId)) return failed(t('对话 id 不合法'));
    // Nothing is awaited between looking and storing, so two callers can't both start a reading.
    const answer = reading.get(conversationId) ?? readDiff(needs, conversationId);
    reading.set(conversationId, answer);
    return answer.finally(() => reading.delete(conversationId));
  };
}

async function readDiff(needs: GitDiffNeeds, conversationId: string): Promise<GitDiffAnswer> {
  if (!(await needs.conversations.get(conversationId))) return failed(t('对话不存在'));
  // A folder that can't be resolved is treated like a chat that has none.
  const folder = await needs.resolveConversationWorkingDirectory(conversationId).catch(() => '');
  if (folder === '') return failed(t('这个对话没有工作目录'));
  try {
    return await readWorkingTreeDiff(folder);
  } catch (error) {
    return failed(t('读取改动失败：{p0}', { p0: messageOf(error).slice(0, MAX_REASON) }));
  }
}

/**
 * A missing git or repository is an ordinary answer with isRepository false. Only a reading that
 * fails midway or takes too long throws.
 */
export async function readWorkingTreeDiff(folder: string): Promise<DiffRead> {
  const noRepository: DiffRead = { ok: true, isRepository: false, files: [], truncated: false };
  if (!(await isGitAvailable())) return noRepository;
  // Git may deliver twice what the answer holds. What is cut off here is still reported, through
  // the truncated flags joined at the end.
  const read = await repositoryReader({ cwd: folder, timeoutMs: LONGEST_MS, maxBytes: GIT_DIFF_MAX_BYTES * 2 });
  const place = await read(['rev-parse', '--show-toplevel']);
  if (place.code !== 0) return noRepository;
  // Only the line break goes; trimming would damage a folder name that ends in a blank.
  const root = place.stdout.replace(/\r?\n$/, '');
  // Its settings may lead to any other folder, whose files nobody has asked for.
  if (!isPathInside(realpathSync.native(root), realpathSync.native(folder))) return noRepository;
  // A fresh repository has no HEAD to compare with, and git diff would fail on it.
  const hasCommit = (await read(['rev-parse', '--verify', '-q', 'HEAD'])).code === 0;
  const since = hasCommit ? 'HEAD' : EMPTY_TREE;
  // Compared with a commit, staged and unstaged changes come in one patch. The final "." keeps to
  // the folder asked for, even deep inside the repository.
  const patch = await read(['diff', ...DIFF_SAFETY, since, '--', '.']);
  // The patch leaves out files that git doesn't track. With "all", each is listed by itself rather
  // than just the folder that holds it.
  const status = await read(['status', '--porcelain', '-z', '--untracked-files=all', IGNORE_SUBMODULES, '--', '.']);
  // An exit code other than 0 is accepted from a reading that was cut off: what arrived before is
  // still shown.
  for (const { code, stderr, truncated, timedOut } of [patch, status]) {
    if (timedOut) throw new Error(t('仓库太大，没能在规定时间内读完'));
    if (code !== 0 && !truncated) throw new Error(stderr.trim());
  }
  const budget = new DiffBudget();
  for (const file of parseGitPatch(patch.stdout)) budget.add(file);
  for (const path of parseUntracked(status.stdout)) {
    // Each preview opens a file on disk, so none is made once the answer is full.
    if (!budget.isOpen) break;
    budget.add(previewOf(root, path));
  }
  const { files } = budget;
  return { ok: true, isRepository: true, files, truncated: budget.truncated || patch.truncated || status.truncated };
}

/** A link may lead to anything on the computer: only its name is shown. */
function previewOf(root: string, path: string): GitDiffFile {
  // Status tells paths from the top of the repository, not from the folder asked for.
  const file = join(root, path);
  try {
    // Both sides are resolved, so links among the parent folders count too. A link that stays
    // inside the repository is previewed like its target.
    if (isPathInside(realpathSync.native(root), realpathSync.native(file))) return untrackedPreview(file, path);
  } catch {
    // It is gone, or leads nowhere.
  }
  return { path, diff: '', added: 0, removed: 0, binary: true, untracked: true };
}

/** Takes files until the answer is full. */
export class DiffBudget {
  readonly files: GitDiffFile[] = [];
  truncated = false;
  /**
   * What is left for further diffs. It only shrinks.
   */
  #bytes: number;

  constructor(bytes = GIT_DIFF_MAX_BYTES) {
    this.#bytes = bytes;
  }

  get isOpen(): boolean {
    return !this.truncated;
  }

  /**
   * With 10 bytes, a diff of 4 leaves 6, and a following one of 8 is cut to 6 and closes the
   * budget. An empty diff still fits when nothing is left.
   */
  add(file: GitDiffFile): void {
    if (this.truncated) return;
    const size = Buffer.byteLength(file.diff);
    // Exactly 200 files are no truncation; the 201st closes the budget and isn't kept.
    if (this.files.length >= GIT_DIFF_MAX_FILES) this.truncated = true;
    else if (size <= this.#bytes) {
      this.#bytes -= size;
      this.files.push(file);
    } else {
      this.truncated = true;
      // The cut may fall inside a character. Its remains decode to replacement characters, which
      // are taken off the end.
      const diff = Buffer.from(file.diff)
        .subarray(0, this.#bytes)
        .toString()
        .replace(/\uFFFD+$/, '');
      // A clipped file keeps the line counts of the whole one. With no bytes left it isn't listed
      // at all.
      if (this.#bytes > 0) this.files.push({ ...file, diff, clipped: true });
      this.#bytes = 0;
    }
  }
}
