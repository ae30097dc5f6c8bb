// What AI employees are doing now, for the window's dock and whoever else wants to know.

import { onRendererEvent } from '../../base/broadcast.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { AgentActivityTracker } from '../../features/activity/tracker.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import { approvalHeadline } from '../../features/notifications/headline.ts';
import type { TaskStore } from '../../features/tasks/store/taskStore.ts';
import { tasksIn } from '../../features/tasks/store/tree.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ActivityNeeds extends RuntimeNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
}

/**
 * Events meant for the pages also feed the tracker; each change it reports goes out to the windows
 * and to the background work. A page that opens between two changes asks for the present status
 * instead.
 */
export function followActivity({
  backgroundWork,
  conversations,
  handlers,
  settings,
  tasks,
}: ActivityNeeds): AgentActivityTracker {
  const tracker = new AgentActivityTracker({
    onChange: (status) => {
      broadcast('AGENT_ACTIVITY_CHANGED', status);
      backgroundWork.follow(status);
    },
    lookup: {
      // A conversation that no longer exists gives no title rather than an error.
      conversationTitle: async (id) => (await conversations.get(id))?.title,
      async taskInfo({ groupSessionId, taskId }) {
        // The workspaces are listed anew for each lookup, so a task is found under its present
        // name. Either id is enough, and the first match in the tree wins.
        const found = tasksIn(tasks.listWorkspaces()).find(
          ({ task }) => task.id === taskId || task.groupSessionId === groupSessionId,
        );
        return found && { taskId: found.task.id, name: found.task.name };
      },
    },
    approvalHeadline,
  });
  onRendererEvent(tracker.handleEvent);
  // What was tracked belongs to the account before, so it is dropped when accounts are reset.
  settings.accountResets.onAccountReset(() => tracker.reset());
  handlers.handle('AGENT_ACTIVITY_GET', () => tracker.getStatus());
  return tracker;
}
