// The checklists of the scripted main process: the first two tasks have one.

import type { RequirementChecklist, RequirementItem } from '../../src/bridge/requests/taskRequirements.ts';

/**
 * The items below point into this list by line number counted from 1: item(4, 2, …) refers to 'It
 * has to be ready by Friday.' Adding or moving a sentence shifts what they refer to.
 */
const source = [
  'Put the sales of the last quarter into one report: totals by region and product, the reasons for what went down.',
  'It has to be ready by Friday.',
  'If possible add a chart for each region.',
];

/**
 * Later spreads win, so `fields` replaces the defaults, and could even replace `source`. Number 4
 * becomes the id 'R004', the form that conflictsWith uses.
 */
const item = (number: number, line: number, fields: Partial<RequirementItem>): RequirementItem => ({
  ...{ id: `R00${number}`, kind: 'need', text: '', priority: 'must', nodeIds: [] },
  source: [{ doc: 'trigger', lineFrom: line, lineTo: line }],
  ...fields,
});

/**
 * R004 and R005 name each other in conflictsWith, so a change to one side needs the same change on
 * the other.
 */
const items = [
  item(1, 1, { kind: 'deliverable', text: 'One report on the sales of the last quarter', nodeIds: ['s3'] }),
  item(2, 1, { text: 'Totals by region and by product', nodeIds: ['s0', 's1'] }),
  item(3, 1, { text: 'The reasons for whatever went down', nodeIds: ['s2'] }),
  item(4, 2, { kind: 'constraint', text: 'Ready by Friday', nodeIds: ['s3'], conflictsWith: ['R005'] }),
  item(5, 3, { text: 'A chart for each region', priority: 'should', presumed: true, conflictsWith: ['R004'] }),
];

export function scriptedTaskRequirements() {
  // Both checklists hold the same items array, so it must not be changed in place. An update
  // stores a new checklist for its own task and leaves the other one alone.
  const checklists = new Map<string, RequirementChecklist>(
    ['task-0', 'task-1'].map((taskId) => [taskId, { version: 1, taskId, origin: 'short', sourceHash: '', items }]),
  );
  return {
    workspaceTaskRequirementsGet: async (taskId: string, includeSource = false) => {
      const checklist = checklists.get(taskId);
      if (!checklist) return null;
      // The source goes into a copy and not into the stored checklist. Joining with line breaks
      // keeps lineFrom and lineTo valid for the text that is returned.
      return includeSource ? { ...checklist, sourceText: source.join('\n') } : checklist;
    },
    workspaceTaskRequirementsUpdate: async (edit: {
      readonly taskId: string;
      readonly baseVersion: number;
      readonly items: readonly RequirementItem[];
    }) => {
      const current = checklists.get(edit.taskId);
      // Of two edits based on version 1, the first makes version 2 and the second is refused. An
      // unknown task gives undefined here, which equals no number, so it gets the same answer.
      if (current?.version !== edit.baseVersion) return { ok: false, error: 'VERSION_CONFLICT' } as const;
      const version = current.version + 1;
      // The clone cuts the stored items off from the caller's objects, which may still change
      // after the edit.
      checklists.set(edit.taskId, { ...current, version, items: structuredClone(edit.items) });
      return { ok: true, version } as const;
    },
  };
}
