// The steps in which things come over from one assistant, one for each scope.

import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import type { CallThread } from '../../base/callThread.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import type { MigrationScope } from '../../bridge/vocabulary/migration.ts';
import {
  appendToSoul,
  type CopyOptions,
  copyDirRecursive,
  copyOneFile,
  copySkillDirs,
  entriesOf,
} from './copyFiles.ts';
import type { Reader } from './otherTools/readerWorker.ts';
import type { ForeignSession, SessionRef } from './otherTools/session.ts';
import { memoriesOfProject, noteProject } from './projectMemories.ts';
import type { MigrationTargets } from './targets.ts';
import { readSourceMcpServers } from './toolServers.ts';
import type { FoundTool } from './tools.ts';

/**
 * Brings over what one assistant holds, scope by scope: a caller picks the function from `steps`
 * and hands it the assistant and the run. The run carries what the steps share: the tally, the
 * callbacks and the count of new chats. Skills and memory are counted by how the tally's file
 * counters moved, the other scopes by what the targets answer. A folder or session that fails
 * becomes an entry in `tally.errors` and the loop goes on, whereas an error thrown by `tell` is
 * not caught here and ends the step.
 */
const MAX_NEW_SESSIONS_PER_RUN = 100;
const SAVED_TOGETHER = 10;

/**
 * `tally` comes with `CopyOptions`. `sessions` is changed in place, so the limit on new chats
 * spans several assistants as long as they are given the same object.
 */
export interface MigrationRun extends CopyOptions {
  readonly agentHome: string;
  readonly homeDir: string;
  readonly targets: Pick<MigrationTargets, 'ensureSpace' | 'importConnectors' | 'importSession' | 'isSessionImported'>;
  readonly reader: Pick<CallThread<Reader>, 'ask'>;
  /** Why a skill must not be installed. */
  readonly blockReason: (folder: string) => Promise<string | undefined>;
  /** Called before each thing; fails when the run must not go on. */
  readonly tell: (scope: MigrationScope, done: number, total: number) => void;
  /** Chats that have come in this run, and those that were left for the next one. */
  readonly sessions: { added: number; left: number };
}

type Step = (source: FoundTool, run: MigrationRun) => Promise<void>;

/**
 * The first two are wrapped because they don't count for their scope themselves; the others call
 * `tally.count` directly.
 */
export const steps: Readonly<Record<MigrationScope, Step>> = {
  skills: (source, run) => run.tally.countFiles('skills', () => migrateSkills(source, run)),
  memory: (source, run) => run.tally.countFiles('memory', () => migrateMemory(source, run)),
  spaces: migrateSpaces,
  tasks: migrateTasks,
  connectors: migrateConnectors,
};

/**
 * For `ruzurida` this gives `<root>/workspace/skills`, for the others `<root>/skills`.
 */
const skillsOf = ({ id, rootPath }: FoundTool): string =>
  join(rootPath, ...(id === 'ruzurida' ? ['workspace'] : []), 'skills');

async function migrateSkills(source: FoundTool, run: MigrationRun): Promise<void> {
  await copySkills(skillsOf(source), run);
  if (source.id !== 'claude-code') return;
  // `copySkills` expects a folder of skill folders, so the single files are first laid out that
  // way in a temporary place.
  const prompts = await mkdtemp(join(tmpdir(), 'prompts-'));
  try {
    // Each kind has its own subfolder, so `agents/review.md` and `commands/review.md` don't
    // overwrite each other while they wait here.
    for (const kind of ['agents', 'commands']) {
      await asSkills(join(source.rootPath, kind), join(prompts, kind), run);
      await copySkills(join(prompts, kind), run);
    }
  } finally {
    // Runs also when `tell` stops the run in the middle, so the temporary copies don't stay
    // behind.
    await rm(prompts, { recursive: true, force: true });
  }
}

/** Its helpers and commands say how something is done, each in a file. Here skills do that, each in a folder. */
async function asSkills(from: string, to: string, { tally }: MigrationRun): Promise<void> {
  for (const entry of await entriesOf(from)) {
    const { name } = parse(entry.name);
    // `review.md` becomes `review/SKILL.md`. A file called `...md` has the name `..`, which would
    // lead `join` out of the target folder, so names made of nothing but dots are passed over.
    if (!entry.isFile() || !entry.name.endsWith('.md') || /^\.*$/.test(name)) continue;
    await mkdir(join(to, name), { recursive: true });
    const path = join(from, entry.name);
    // One file that can't be copied is noted under its original path, not the temporary one, and
    // the rest still come.
    await copyFile(path, join(to, name, 'SKILL.md')).catch((error) => {
      tally.errors.push({ path, reason: userFacingError(error, t('这个文件没有复制成功')) });
    });
  }
}

/**
 * The arguments are awaited first, so the whole folder has been checked before the first skill is
 * copied.
 */
const copySkills = async (folder: string, run: MigrationRun) =>
  copySkillDirs(folder, join(run.agentHome, 'skills'), await poisonedSkills(folder, run), run);

/** Why they stay where they are, by the folder's name. */
async function poisonedSkills(folder: string, run: MigrationRun): Promise<ReadonlyMap<string, string>> {
  const names = (await entriesOf(folder)).filter((entry) => entry.isDirectory()).map(({ name }) => name);
  const blocked = new Map<string, string>();
  for (const [index, p0] of names.entries()) {
    // Counts what is finished, so three folders report 0, 1 and 2 of 3. For Claude Code the count
    // starts again for helpers and for commands, as each goes through here separately.
    run.tell('skills', index, names.length);
    const p1 = await run.blockReason(join(folder, p0));
    if (p1 !== undefined) blocked.set(p0, t('技能「{p0}」{p1}，未迁移。', { p0, p1 }));
  }
  return blocked;
}

async function migrateMemory({ id, rootPath }: FoundTool, run: MigrationRun): Promise<void> {
  const { agentHome, tally } = run;
  // There is no total to give here; this call mainly lets the run be stopped before anything is
  // copied.
  run.tell('memory', 0, 0);
  if (id === 'claude-code') {
    for (const project of await run.reader.ask(undefined, 'listClaudeCodeProjects', rootPath)) {
      const memories = join(rootPath, 'projects', project.name, 'memory');
      await copyDirRecursive(memories, memoriesOfProject(agentHome, project.name), run);
      // Has to follow the copying: `noteProject` looks for Markdown files in the target folder and
      // writes nothing when it finds none.
      noteProject(agentHome, project);
    }
    await appendToSoul(agentHome, join(rootPath, 'CLAUDE.md'), 'Claude Code (~/.claude/CLAUDE.md)', tally);
  } else if (id === 'ruzurida') {
    const workspace = join(rootPath, 'workspace');
    for (const name of ['SOUL.md', 'IDENTITY.md', 'USER.md']) {
      await appendToSoul(agentHome, join(workspace, name), `RuzuRida workspace/${name}`, tally);
    }
    // Listed beforehand so that a note which doesn't exist is passed over without becoming an
    // error.
    const notes = (await entriesOf(workspace)).filter((entry) => entry.isFile()).map(({ name }) => name);
    for (const name of ['AGENTS.md', 'TOOLS.md', 'BOOTSTRAP.md', 'HEARTBEAT.md']) {
      if (notes.includes(name)) await copyOneFile(join(workspace, name), join(agentHome, name), run);
    }
  } else {
    for (const name of ['SOUL.md', 'IDENTITY.md']) {
      await appendToSoul(agentHome, join(rootPath, name), `Hermes ~/.hermes/${name}`, tally);
    }
  }
}

async function migrateSpaces({ id, rootPath }: FoundTool, run: MigrationRun): Promise<void> {
  const { homeDir, reader, tally, targets } = run;
  const folders = await reader.ask(undefined, 'listProjectFolders', id, rootPath, homeDir);
  for (const [index, folder] of folders.entries()) {
    // Stands outside the `try`, so that a stopped run ends the loop instead of being noted as a
    // problem of this folder.
    run.tell('spaces', index, folders.length);
    try {
      const outcome = await targets.ensureSpace(folder);
      tally.count('spaces', outcome === 'added' ? { added: 1 } : { skipped: 1 });
    } catch (error) {
      tally.errors.push({ path: folder.path, reason: userFacingError(error, t('这个文件夹没有带过来')) });
    }
  }
}

/** The newest first; each further run brings the next older ones. */
async function migrateTasks({ id, rootPath }: FoundTool, run: MigrationRun): Promise<void> {
  const { reader, sessions, tally, targets } = run;
  const refs = await reader.ask(undefined, 'listSessionFiles', id, rootPath);
  // Keeps the order of the list and the first file for each id. With 250 files of which 30 are
  // known or repeated, 30 count as skipped and 220 wait.
  const waiting = new Map<string, SessionRef>();
  for (const ref of refs) {
    if (waiting.has(ref.id) || (await targets.isSessionImported(id, ref.id))) tally.count('tasks', { skipped: 1 });
    else waiting.set(ref.id, ref);
  }
  const queue = [...waiting.values()];
  const failed = ({ path }: SessionRef, error: unknown) => {
    tally.errors.push({ path, reason: userFacingError(error, t('这个会话没有带过来')) });
  };
  const save = async (session: ForeignSession) => {
    const outcome = await targets.importSession(id, session);
    // Only new chats use up the limit; those already present or failing leave room for others.
    if (outcome === 'added') sessions.added += 1;
    tally.count('tasks', outcome === 'added' ? { added: 1 } : { skipped: 1 });
  };
  while (queue.length > 0 && sessions.added < MAX_NEW_SESSIONS_PER_RUN) {
    // The list of chats is written once for all of them.
    const together = Math.min(SAVED_TOGETHER, MAX_NEW_SESSIONS_PER_RUN - sessions.added);
    // Taken before `splice` shortens the queue. With 220 of 250 waiting, the first round starts at
    // 30 and the second at 40.
    const done = refs.length - queue.length;
    const saving: Promise<void>[] = [];
    // Sessions are read one after another, but saving starts as soon as one is read and isn't
    // waited for until the round ends.
    for (const [index, ref] of queue.splice(0, together).entries()) {
      const session = await reader.ask(undefined, 'readSession', id, ref).catch((error) => failed(ref, error));
      run.tell('tasks', done + index, refs.length);
      // There is no session when reading failed, which is noted by then, or when the file yielded
      // none; the latter is neither counted nor noted.
      if (session) saving.push(save(session).catch((error) => failed(ref, error)));
    }
    // `sessions.added` must be up to date before the loop tests it and sizes the next round, or
    // the limit could be exceeded.
    await Promise.all(saving);
  }
  // In the example, 100 additions without failures take ten rounds and leave 120.
  sessions.left += queue.length;
}

async function migrateConnectors({ id, rootPath }: FoundTool, run: MigrationRun): Promise<void> {
  const { homeDir, tally, targets } = run;
  run.tell('connectors', 0, 0);
  const { errors, servers } = readSourceMcpServers(id, rootPath, homeDir);
  tally.errors.push(...errors);
  // Problems with the settings files have been noted by now, so they are reported even when no
  // server was found.
  if (servers.length === 0) return;
  const outcome = await targets.importConnectors(servers);
  tally.count('connectors', outcome);
  tally.errors.push(...outcome.errors);
  tally.notes.push(...outcome.notes);
}
