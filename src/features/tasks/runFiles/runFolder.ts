// Each run works in a folder of its own, below the folder of its task. The same run always has the same one.

import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { t } from '../../../base/texts/translate.ts';

/** In a run's folder, for what the application itself keeps there. */
export const GOVERNANCE_DIR = '.governance';
const RUNS_DIR = 'workflow-runs';
const ID_LENGTH = 24;
/** In characters. Shorter outputs are shown whole. */
const LONGEST_SHOWN_OUTPUT = 3000;

/** Ids may hold anything, names of files may not. */
const nameFor = (id: string) => sha256Hex(id).slice(0, ID_LENGTH);

/** Creates nothing. */
export function workflowWorkspacePath(root: string, runId: string): string {
  if (!runId) throw new CodedError('RUN_ID_MISSING', t('工作流运行标识缺失，无法创建独立工作目录'));
  return join(root, RUNS_DIR, nameFor(runId));
}

const aboveRunFiles = new RegExp(`^.*/${RUNS_DIR}/[0-9a-f]{${ID_LENGTH}}(?=/)`, 's');

/** The rest of a path with forward slashes, from the folder of whichever run it lies in. Nothing for other files. */
export function belowRunFolder(path: string): string | undefined {
  const above = aboveRunFiles.exec(path)?.[0];
  return above && path.slice(above.length);
}

export async function ensureWorkflowWorkspace(root: string, runId: string): Promise<string> {
  const path = workflowWorkspacePath(root, runId);
  await mkdir(path, { recursive: true });
  return path;
}

/** Keeps the whole of an output that is too long to be shown, and gives its file; nothing for others. */
export async function saveWorkflowFullOutput(
  root: string,
  runId: string,
  utteranceId: string,
  text: string,
): Promise<string | undefined> {
  if (text.length <= LONGEST_SHOWN_OUTPUT) return undefined;
  const folder = await ensureWorkflowWorkspace(root, runId);
  const path = join(folder, 'intermediate', `node-output-${nameFor(utteranceId)}.md`);
  await writeFileAtomic(path, text);
  return path;
}
