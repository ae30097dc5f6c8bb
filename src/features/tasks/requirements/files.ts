// The checklists of a task as files: one for each version, beside the text that the first one was made from. The task's own
// reference says which version counts; the others are history. Old versions stay until the task's data is deleted.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { jsonIn } from '../../../base/loose.ts';
import type { RequirementChecklist, RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { RequirementChecklistRef, WorkspaceTask } from '../store/task.ts';
import { isRequirementChecklist, sanitizeItems, uncoveredOf } from './checklist.ts';

const REQUIREMENTS_DIR = 'requirements';
const SOURCE_FILE = 'source.md';
const CUSTOMER_INPUTS_FILE = 'customer-inputs.json';

export interface StoredChecklist {
  readonly checklist: RequirementChecklist;
  /** For the task, which has to keep it. */
  readonly ref: RequirementChecklistRef;
}

export interface NewChecklist
  extends Pick<RequirementChecklist, 'taskId' | 'items' | 'origin' | 'frozenAt' | 'uncovered' | 'omittedSections'> {
  /** The whole text that the items cite. */
  readonly sourceText: string;
  /** 1 unless given. */
  readonly version?: number;
}

/** All that belongs to a task's requirements lies here. `root`: where the task works. */
export const requirementsFolder = (root: string, taskId: string): string =>
  join(root, REQUIREMENTS_DIR, safeId(taskId));

/** What the customer gave for the task, or for all tasks of a plan. */
export const customerInputsPath = (root: string, taskId: string, plan?: string): string =>
  plan
    ? join(root, REQUIREMENTS_DIR, 'plan-inputs', `${safeId(plan)}.json`)
    : join(requirementsFolder(root, taskId), CUSTOMER_INPUTS_FILE);

/** Whether a file of this name in that folder is one of ours. */
export const isRequirementFile = (name: string): boolean =>
  name === SOURCE_FILE || name === CUSTOMER_INPUTS_FILE || /^checklist\.v\d+\.json$/.test(name);

const safeId = (id: string): string => {
  const safe = id.replaceAll(/[^\w.-]/g, '_').slice(0, 80);
  // A name of dots alone would be another folder.
  return /^\.*$/.test(safe) ? 'task' : safe;
};

/** Keeps the text of the first time. */
export function writeSourceOnce(root: string, taskId: string, text: string): string {
  const path = join(requirementsFolder(root, taskId), SOURCE_FILE);
  if (!existsSync(path)) writeFileAtomicSync(path, text);
  return path;
}

export function createChecklist(root: string, input: NewChecklist): StoredChecklist {
  const { taskId, sourceText, origin, version = 1, frozenAt, uncovered = [], omittedSections = [] } = input;
  const sourcePath = writeSourceOnce(root, taskId, sourceText);
  const items = input.items.map((item) => ({
    ...item,
    source: item.source.map((source) => ({ ...source, file: source.file ?? sourcePath })),
  }));
  return stored(root, {
    version,
    taskId,
    origin,
    sourceHash: sha256Hex(sourceText),
    sourcePath,
    items,
    ...(frozenAt && { frozenAt }),
    ...(uncovered.length > 0 && { uncovered: [...uncovered] }),
    ...(omittedSections.length > 0 && { omittedSections: omittedSections.map((section) => ({ ...section })) }),
  });
}

export function writeChecklist(root: string, checklist: RequirementChecklist): RequirementChecklistRef {
  const { taskId, version, items, origin, frozenAt } = checklist;
  const path = join(requirementsFolder(root, taskId), `checklist.v${version}.json`);
  writeFileAtomicSync(path, JSON.stringify(checklist, null, 2));
  const hash = sha256Hex(JSON.stringify(items));
  return { path, version, hash, itemCount: items.length, origin, ...(frozenAt && { frozenAt }) };
}

const stored = (root: string, checklist: RequirementChecklist): StoredChecklist => ({
  checklist,
  ref: writeChecklist(root, checklist),
});

/** Nothing when the file is missing, damaged, or another version than the reference says. */
export function readChecklist(ref: RequirementChecklistRef | undefined): RequirementChecklist | undefined {
  if (!ref?.path) return undefined;
  let found: unknown;
  try {
    found = jsonIn(readFileSync(ref.path, 'utf8'));
  } catch {
    return undefined; // as if there were none: the next run makes a new one
  }
  if (!isRequirementChecklist(found)) return undefined;
  const checklist = found as RequirementChecklist;
  const items = sanitizeItems(checklist.items);
  return checklist.version === ref.version && typeof items !== 'string' ? { ...checklist, items } : undefined;
}

/** Whether the file is there, though nobody can read it now: then no other checklist may take its place. */
export function isChecklistLocked(ref: RequirementChecklistRef | undefined): boolean {
  try {
    if (ref?.path) readFileSync(ref.path);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

export const checklistOfTask = (
  task: Pick<WorkspaceTask, 'requirementChecklistRef'> | undefined,
): RequirementChecklist | undefined => readChecklist(task?.requirementChecklistRef);

export interface ChecklistEdit {
  /** The version that somebody edited. */
  readonly baseVersion: number;
  readonly items: unknown;
}

export type EditedChecklist =
  | ({ readonly ok: true } & StoredChecklist)
  | { readonly ok: false; readonly error: string };

/** Makes the next version of what somebody edited, unless there is one already. It isn't frozen. */
export function updateChecklist(
  root: string,
  current: RequirementChecklist | undefined,
  { baseVersion, items: edited }: ChecklistEdit,
  nodeIds: ReadonlySet<string>,
): EditedChecklist {
  if (!current) return { ok: false, error: 'NO_CHECKLIST' };
  if (baseVersion !== current.version) return { ok: false, error: 'VERSION_CONFLICT' };
  const items = sanitizeItems(edited, nodeIds);
  if (typeof items === 'string') return { ok: false, error: `INVALID_ITEMS: ${items}` };
  return { ok: true, ...stored(root, nextVersion(current, items, uncoveredOf(items))) };
}

function nextVersion(
  current: RequirementChecklist,
  items: readonly RequirementItem[],
  uncovered: readonly string[],
): RequirementChecklist {
  const { version, taskId, origin, sourceHash, sourcePath, omittedSections = [] } = current;
  return {
    version: version + 1,
    taskId,
    origin,
    sourceHash,
    ...(sourcePath && { sourcePath }),
    items,
    ...(uncovered.length > 0 && { uncovered }),
    ...(omittedSections.length > 0 && { omittedSections }),
  };
}

/** The same version, for a run to work by: another one would refuse what somebody is editing. */
export const freezeChecklist = (root: string, checklist: RequirementChecklist, now = Date.now()): StoredChecklist =>
  stored(root, { ...checklist, frozenAt: now });

export function readSourceText({ sourcePath }: Pick<RequirementChecklist, 'sourcePath'>): string | undefined {
  if (!sourcePath) return undefined;
  try {
    return readFileSync(sourcePath, 'utf8');
  } catch {
    return undefined; // the checklist can be read without it
  }
}
