// A task of a chain goes on from what the tasks before it have made: its request tells where their results lie. They are to be
// read, never changed.

import { relative, sep } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { chainRoundRuns, chainTaskDone, latestTaskRun } from '../../tasks/chains/round.ts';
import type { TaskRunPersister } from '../../tasks/resuming/snapshots.ts';
import { taskRunSourceIds } from '../../tasks/resuming/sourceRuns.ts';
import { freshFilesIn } from '../../tasks/runFiles/freshFiles.ts';
import { runOutputFolderFiles, taskOutputDirectory } from '../../tasks/runFiles/outputFolder.ts';
import { workflowWorkspacePath } from '../../tasks/runFiles/runFolder.ts';
import { resolveTaskWorkingRoot } from '../../tasks/runFiles/workingRoot.ts';
import type { StartTaskRunRequest } from '../../tasks/runs/runControl.ts';
import type { TaskRunRecord } from '../../tasks/runs/runRecord.ts';
import type { WorkspaceTask } from '../../tasks/store/task.ts';
import type { TaskStore } from '../../tasks/store/taskStore.ts';
import { tasksIn } from '../../tasks/store/tree.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';

const MAX_FILES_LISTED = 20;

export interface ChainUpstreamNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'superTaskDirectory'>;
  readonly runSnapshots: Pick<TaskRunPersister, 'loadById'>;
  /** Where tasks without a folder work. */
  readonly defaultFolder: () => string;
  readonly log: Pick<Log, 'warn'>;
}

/** Files that a task has made, by their paths in a folder. */
interface Results {
  readonly stage: string;
  readonly folder: string;
  readonly files: readonly string[];
}

/** The finished tasks on which this one builds, also through others, in the chain's order. */
export function upstreamStages({ chain }: WorkspaceTask, all: readonly WorkspaceTask[]): readonly WorkspaceTask[] {
  if (chain?.kind !== 'super') return [];
  const stages = new Map(
    all.filter((one) => one.chain?.id === chain.id && one.chain.kind === 'super').map((one) => [one.id, one]),
  );
  // A set that grows while it is gone through.
  const before = new Set(chain.dependsOn);
  for (const id of before) for (const next of stages.get(id)?.chain?.dependsOn ?? []) before.add(next);
  return [...before]
    .flatMap((id) => stages.get(id) ?? [])
    .filter(chainTaskDone)
    .toSorted((one, other) => (one.chain?.index ?? 0) - (other.chain?.index ?? 0));
}

/** The same request where there is nothing to add. Never fails. */
export async function withChainUpstream(
  needs: ChainUpstreamNeeds,
  request: StartTaskRunRequest,
): Promise<StartTaskRunRequest> {
  if (request.rerunFrom || request.resume) return request;
  try {
    const all = [...tasksIn(needs.tasks.listWorkspaces())].map(({ task }) => task);
    const task = all.find(({ id }) => id === request.taskId);
    if (!task?.chain) return request;
    const stages = upstreamStages(task, all).flatMap((stage) => {
      const run = latestTaskRun(chainRoundRuns(stage));
      return run ? [{ stage, run }] : [];
    });
    const delivered = await Promise.all(stages.map(({ stage, run }) => deliveredBy(needs, stage, run)));
    const made = await Promise.all(stages.map(({ stage, run }) => madeBy(needs, stage, run)));
    const triggerMessage = withBlock(request.triggerMessage, blockOf(made.flat(), delivered.flat()));
    return triggerMessage === request.triggerMessage ? request : { ...request, triggerMessage };
  } catch (error) {
    needs.log.warn('task-chain', '前面阶段的成果没能带上（照常开跑）', { error: messageOf(error) });
    return request;
  }
}

/** What the run has put into the folder that somebody chose for results. */
async function deliveredBy(needs: ChainUpstreamNeeds, task: WorkspaceTask, run: TaskRunRecord): Promise<Results[]> {
  const { log, workFolders } = needs;
  try {
    const folder = await taskOutputDirectory(workFolders, task);
    if (!folder) return [];
    const paths = await runOutputFolderFiles(workFolders, task, run.runId);
    const files = paths.map((path) => relative(folder, path).split(sep).join('/')).toSorted();
    return withFiles({ stage: task.name, folder, files });
  } catch (error) {
    log.warn('task-chain', '前面阶段的产出文件夹取不到，跳过', { taskId: task.id, error: messageOf(error) });
    return [];
  }
}

/** What lies in the folders of the run and of those that it went on from. */
async function madeBy(needs: ChainUpstreamNeeds, task: WorkspaceTask, { runId }: TaskRunRecord): Promise<Results[]> {
  const { defaultFolder, log, runSnapshots, workFolders } = needs;
  try {
    const root = (await resolveTaskWorkingRoot(workFolders, task)) ?? defaultFolder();
    const runIds = new Set([runId, ...(await taskRunSourceIds(runSnapshots, runId).catch(() => []))]);
    const found = [...runIds].map(async (id) => {
      const folder = workflowWorkspacePath(root, id);
      return withFiles({ stage: task.name, folder, files: resultsFirst(await freshFilesIn(folder, 0)) });
    });
    return (await Promise.all(found)).flat();
  } catch (error) {
    log.warn('task-chain', '前面阶段的成果目录取不到，跳过这一阶段', { taskId: task.id, error: messageOf(error) });
    return [];
  }
}

const withFiles = (results: Results): Results[] => (results.files.length > 0 ? [results] : []);

function resultsFirst(files: readonly string[]): string[] {
  const isIntermediate = (file: string) => file.startsWith('intermediate/');
  const sorted = files.toSorted();
  return [...sorted.filter((file) => !isIntermediate(file)), ...sorted.filter(isIntermediate)];
}

const heading = () => t('【前面阶段的成果（只读参考）】');

/** A block from an earlier start makes room. */
function withBlock(message: string, block: string): string {
  const at = message.indexOf(heading());
  const asked = at < 0 ? message : message.slice(0, at).trimEnd();
  return block ? `${asked.trimEnd()}\n\n${block}` : asked;
}

function blockOf(made: readonly Results[], delivered: readonly Results[]): string {
  if (made.length + delivered.length === 0) return '';
  const rules = t(
    '本阶段接着前面的阶段做。下面这些目录是前面阶段的成果：可以读取、引用里面的文件，不要在里面写入、修改或删除；本阶段的交付物照常写进本次工作目录。',
  );
  return [
    heading(),
    ...(made.length > 0 ? [rules] : []),
    ...made.flatMap(({ files, folder, stage }) => {
      const { p0, p1 } = listed(files);
      return [
        t('- 「{p0}」的成果目录（只读）：{p1}', { p0: stage, p1: folder }),
        `  ${p1 ? t('里面的文件（只读）：{p0} 等 {p1} 个', { p0, p1, n: p1 }) : t('里面的文件（只读）：{p0}', { p0 })}`,
      ];
    }),
    ...delivered.flatMap(({ files, folder, stage }) => {
      const { p0, p1 } = listed(files);
      return [
        t('- 「{p0}」已写进产出文件夹 {p1} 的成果：可以读取、引用，不要删除或覆盖。', { p0: stage, p1: folder }),
        `  ${p1 ? t('其中的文件：{p0} 等 {p1} 个', { p0, p1, n: p1 }) : t('其中的文件：{p0}', { p0 })}`,
      ];
    }),
  ].join('\n');
}

/** `p1`: how many there are, when not all are named. */
const listed = (files: readonly string[]) => ({
  p0: files.slice(0, MAX_FILES_LISTED).join(t('、')),
  p1: files.length > MAX_FILES_LISTED ? files.length : undefined,
});

/** The chain begins anew with its first task. Gives the number of its tasks; 0 for any other task. */
export function startChainRound(
  tasks: Pick<TaskStore, 'listWorkspaces' | 'setTaskChain'>,
  taskId: string,
  at: number,
): number {
  const all = [...tasksIn(tasks.listWorkspaces())].map(({ task }) => task);
  const chainId = all.find(({ id }) => id === taskId)?.chain?.id;
  const stages = all
    .flatMap(({ id, chain }) => (chain?.kind === 'super' && chain.id === chainId ? { id, chain } : []))
    .toSorted((one, other) => one.chain.index - other.chain.index);
  if (!chainId || stages[0]?.id !== taskId) return 0;
  for (const { id, chain } of stages) tasks.setTaskChain(id, { ...chain, roundAt: at });
  return stages.length;
}
