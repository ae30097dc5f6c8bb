// Gives a task that was made from a goal its checklist, and says in its chat what people should know. Neither keeps a task
// from being there.

import { t } from '../../../base/texts/translate.ts';
import type { RequirementChecklist } from '../../../bridge/requests/taskRequirements.ts';
import type { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { saveNewTaskRequirements, type TaskRequirementNeeds } from '../requirements/taskRequirements.ts';
import type { TaskLocation } from '../store/task.ts';
import { creationNotes } from './notes.ts';

export interface NewRequirements
  extends Required<Pick<RequirementChecklist, 'items' | 'origin' | 'uncovered' | 'omittedSections'>> {
  /** The text whose lines the items cite. */
  readonly sourceText: string;
}

/** Files that came with the goal. */
export interface ReadAttachments {
  readonly unread: readonly string[];
  readonly warnings?: readonly string[];
}

export interface PersistingNeeds extends TaskRequirementNeeds {
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance'>;
}

export async function persistRequirements(
  needs: PersistingNeeds,
  location: TaskLocation,
  requirements: NewRequirements,
  { unread, warnings = [] }: ReadAttachments,
): Promise<void> {
  const { task } = location;
  const { origin, items, uncovered, omittedSections: omitted } = requirements;
  const saved = await saveNewTaskRequirements(needs, location, requirements);
  const notes = creationNotes({
    ...{ origin, items, uncovered, omitted, unread },
    attachmentWarnings: warnings,
    sourcePath: saved?.checklist.sourcePath ?? '',
    workflow: task.workflowDef ?? { nodes: [] },
  });
  for (const content of notes) {
    try {
      needs.transcripts.appendUtterance(task.groupSessionId, {
        speakerId: 'system',
        speakerName: t('系统'),
        kind: 'system',
        content,
      });
    } catch {
      // The task's page shows what its checklist lacks.
    }
  }
}
