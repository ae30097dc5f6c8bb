// Whoever keeps the discussions of groups together: the project manager, and the model that decides for it who speaks next.

import { text } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { GroupLead } from '../../features/conversations/turns/group/groupTurns.ts';
import {
  type AskModel,
  ProjectManager,
  type ProjectManagerNeeds,
} from '../../features/conversations/turns/group/summaryCards.ts';
import { isDynamicWorkflowTask } from '../../features/tasks/superTasks.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import type { Tasks } from './tasks.ts';

export interface ProjectManagerRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope'>,
    Pick<ProjectManagerNeeds, 'conversations' | 'notes' | 'refuseHeldData' | 'transcripts'>,
    Pick<Tasks, 'tasks'> {
  readonly groupsLedBy: (lead: GroupLead) => void;
  readonly modelCalls: LlmNeeds;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'isReady'>;
}

export function openProjectManager(needs: ProjectManagerRuntimeNeeds): { readonly projectManager: ProjectManager } {
  const { desktop, groupsLedBy, handlers, modelCalls, tasks, yelvoApiBridge } = needs;
  const askModel: AskModel = (request) => llmOnce(modelCalls, request);
  const projectManager = new ProjectManager({
    ...needs,
    askModel,
    isReady: () => yelvoApiBridge.isReady(),
    isWorkflowTask: (taskId) => isDynamicWorkflowTask(tasks.findTaskLocation(taskId)?.task),
    log: desktop.log,
  });
  const named = () => ({ displayName: projectManager.getPmName() });
  handlers.handle('PM_GET_NAME', named);
  handlers.handle('PM_SET_NAME', ({ displayName }) => {
    projectManager.changeName(text(displayName));
    return named();
  });
  groupsLedBy({ askModel, projectManager });
  projectManager.startPeriodicScan();
  onAppWillQuit('project-manager', () => projectManager.stopPeriodicScan());
  return { projectManager };
}
