// Each workflow of an expert team stands among the chats, where people find it and file it into a work folder. Its entry
// follows its newest run. Changes to one entry happen in order, and none after somebody else has signed in.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, jsonIn } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type OneAtATime, workQueue } from '../../../base/workQueue.ts';
import { chatAddress } from '../../../bridge/vocabulary/places.ts';
import { SUPER_TASK_FOLDER_ID } from '../../../bridge/vocabulary/workFolders.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { Conversation, ConversationStatus } from '../../conversations/conversation.ts';
import type { ConversationStore } from '../../conversations/conversationStore.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import type { NodeType, WorkflowDefinition } from '../document/definition.ts';

/**
 * A workflow without an origin is not an expert team's.
 */
export const isExpertWorkflow = ({ origin }: Pick<WorkflowDefinition, 'origin'>): boolean =>
  origin?.kind === 'expert-team';

/**
 * "w1" gives "conv-w1". Syncing, following and removing all find the entry by this id alone, so
 * changing the form would cut existing entries off.
 */
export const expertWorkflowTaskId = (workflowId: string): string => `conv-${workflowId}`;

/** What these steps give is what the experts said. */
export const EXPERT_SPEECH_NODE_TYPES: ReadonlySet<string> = new Set<NodeType>([
  'llm_call',
  'multi_agent',
  'collab',
  'delegate',
]);

/**
 * Cuts plain text after its white space has been folded, so line breaks do not use up the length.
 */
const PREVIEW_CHARS = 160;
/**
 * The order is a ranking: the first field that yields words wins. 'steps' stands last, so single
 * steps speak only if no summary or result does.
 */
const SPOKEN_FIELDS = ['finalOutput', 'final_output', 'summary', 'text', 'content', 'output', 'result', 'steps'];

export interface TaskConversationNeeds {
  readonly scope: Pick<AccountScope, 'getActiveAccountKey'>;
  readonly conversations: Pick<ConversationStore, 'delete' | 'get' | 'upsert'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'getActive'>;
}

/**
 * One shape for events of runs and of nodes. `question` is read for 'node:waiting_human', and
 * `nodeType` with `result` for 'node:completed'; other kinds may leave them out.
 */
export interface ExpertRunEvent {
  readonly kind: string;
  readonly workflowId: string;
  readonly runId: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly question?: string | undefined;
  readonly nodeType?: string | undefined;
  readonly result?: unknown;
}

/**
 * All writing goes through `#write`, which lines up changes to one entry and ties them to the
 * account that was active when they were asked for.
 */
export class ExpertTaskConversations {
  readonly #needs: TaskConversationNeeds;
  /** By account and conversation. */
  readonly #queues = new Map<string, OneAtATime>();

  constructor(needs: TaskConversationNeeds) {
    this.#needs = needs;
  }

  /** Creates the workflow's entry, or brings it in line with the workflow. Its title and times stay. */
  sync(workflow: WorkflowDefinition): Promise<Conversation> {
    const id = expertWorkflowTaskId(workflow.id);
    return this.#write(id, async (refuseOther) => {
      const { conversations } = this.#needs;
      const existing = await conversations.get(id);
      // Reading took time, in which somebody else may have signed in. Without this second check
      // the entry could be written for the wrong account.
      refuseOther();
      // A workflow without a creation time gets the present one. It matters for a new entry alone,
      // since an existing one keeps its own.
      const createdAt = new Date(workflow.createdAt ?? Date.now()).toISOString();
      const fresh: Conversation = {
        ...{ id, sessionRef: id, kind: 'task', title: workflow.name, status: 'cooling', members: [] },
        ...{ unreadCount: 0, createdAt, lastMessageAt: createdAt, lastMessagePreview: '' },
      };
      // The old folder is removed from the entry, so that a workflow without a folder does not
      // leave a stale one behind.
      const { workFolderId: _, ...known } = existing ?? fresh;
      const workFolderId = workflow.workFolderId || undefined;
      // The address opens the list in which the entry is found: folder "a/b" gives
      // "&project=a%2Fb", and no folder leads to the unclassified ones.
      const filed = workFolderId ? `&project=${encodeURIComponent(workFolderId)}` : '&filter=unclassified';
      const synced: Conversation = {
        ...known,
        workflowId: workflow.id,
        members: [...new Set(workflow.nodes.flatMap(({ config }) => config?.roleId ?? []))],
        ...(workFolderId && { workFolderId }),
        navigateTo: chatAddress(id) + filed,
      };
      // Saves a write when nothing has changed. The texts are compared, so a mere difference in
      // the order of keys also counts as a change and leads to a harmless write.
      if (!existing || JSON.stringify(existing) !== JSON.stringify(synced)) await conversations.upsert(synced);
      return synced;
    });
  }

  /** `userMessage` is what the run was started with. */
  async follow(event: ExpertRunEvent, userMessage = ''): Promise<void> {
    // Follows an existing entry and never creates one: without an entry, or with one not tied to a
    // workflow, the event is dropped.
    const id = expertWorkflowTaskId(event.workflowId);
    await this.#write(id, async (refuseOther) => {
      const conversation = await this.#needs.conversations.get(id);
      refuseOther();
      const followed = conversation?.workflowId && withEvent(conversation, event, userMessage);
      if (followed) await this.#needs.conversations.upsert(followed);
    }).catch((error) => {
      // After a change of account the event has no place to go, so this one error is swallowed.
      // Failures of the store still reach the caller.
      if (!(error instanceof CodedError && error.code === 'ACCOUNT_SWITCHED')) throw error;
    });
  }

  async remove(workflowId: string): Promise<void> {
    // Waits in the same queue, so a change asked for earlier is finished first and cannot bring
    // the entry back after the removal.
    const id = expertWorkflowTaskId(workflowId);
    await this.#write(id, () => this.#needs.conversations.delete(id));
  }

  /** Says where the workflow works. Without a wish it is where new chats begin, or nowhere in particular. */
  async bindFolder(workflow: WorkflowDefinition, inheritActive: boolean): Promise<WorkflowDefinition> {
    const { workFolders } = this.#needs;
    const { workFolderId: wished, ...others } = workflow;
    const usual = async () => (inheritActive ? (await workFolders.getActive())?.id : undefined);
    // A missing key and an empty value differ. Without the key the active folder may be used; with
    // undefined, null or an empty string the workflow gets no folder, even if `inheritActive` is
    // true.
    const id: unknown = 'workFolderId' in workflow ? wished : await usual();
    if (id === undefined || id === null || id === '') return others;
    // The folder of super tasks is refused by its id before the store is asked, so it cannot be
    // chosen even if it exists there.
    if (typeof id !== 'string' || id === SUPER_TASK_FOLDER_ID || !(await workFolders.get(id))) {
      throw new CodedError('WORK_FOLDER_NOT_FOUND', t('找不到可用的工作空间，请重新选择'));
    }
    return { ...others, workFolderId: id };
  }

  #write<Result>(conversationId: string, change: (refuseOther: () => void) => Promise<Result>): Promise<Result> {
    const { scope } = this.#needs;
    // Taken at the time of the call, not when the queue gets to it, since the change belongs to
    // whoever was signed in then.
    const account = scope.getActiveAccountKey();
    const key = `${account}:${conversationId}`;
    // One queue per account and entry: changes to different entries do not wait for each other.
    const queue = this.#queues.get(key) ?? workQueue();
    this.#queues.set(key, queue);
    const refuseOther = () => {
      if (scope.getActiveAccountKey() === account) return;
      throw new CodedError('ACCOUNT_SWITCHED', t('账号已切换，请重试'));
    };
    return queue(async () => {
      // The account may have changed while the work was waiting, so it is checked before anything
      // is read. `change` gets the same check for use after its own waits.
      refuseOther();
      return await change(refuseOther);
    });
  }
}

type RunStatus = NonNullable<Conversation['workflowRunStatus']>;

/**
 * Kinds that are missing here are ignored. A node event after a question sets the run back to
 * 'running'.
 */
const STATUS_AFTER: Readonly<Record<string, RunStatus>> = {
  'run:started': 'running',
  'run:completed': 'success',
  'run:failed': 'failed',
  'run:cancelled': 'cancelled',
  'node:waiting_human': 'waiting_human',
  'node:entered': 'running',
  'node:completed': 'running',
};
/**
 * Results that are missing here, such as success or failure, are shown as 'cooling'.
 */
const SHOWN_AS: Partial<Record<RunStatus, ConversationStatus>> = { waiting_human: 'wait_user', running: 'active' };

/** Nothing when the event says nothing new of the run that the entry follows. */
function withEvent(conversation: Conversation, event: ExpertRunEvent, userMessage: string): Conversation | undefined {
  const { at, kind, nodeType = '', question, result, runId } = event;
  const { lastMessageAt, lastMessagePreview, status, workflowRunId, workflowRunStatus = 'running' } = conversation;
  const next = STATUS_AFTER[kind];
  const isOther = runId !== workflowRunId;
  // Another run takes over the entry by its start alone, and not if that is older than the last
  // message. With a last message at 12:00, a run started at 11:59 is ignored and one started at
  // 12:00 is followed.
  const isLate = kind !== 'run:started' || at < Date.parse(lastMessageAt);
  // Node events that arrive after the end of the same run must not make it look alive again.
  // Events of the run itself still pass.
  const isOver = ['success', 'failed', 'cancelled'].includes(workflowRunStatus) && !isOther;
  if (!next || (isOther && isLate) || (isOver && kind.startsWith('node:'))) return undefined;
  // Gives false or an empty value when the event brings no words; the preview is then empty and
  // the earlier one stays. An archived entry stays archived, though its run status moves on.
  const said =
    (kind === 'run:started' && userMessage) ||
    (kind === 'node:waiting_human' && question) ||
    (kind === 'node:completed' && EXPERT_SPEECH_NODE_TYPES.has(nodeType) && result);
  return {
    ...conversation,
    workflowRunId: runId,
    workflowRunStatus: next,
    status: status === 'archived' ? status : (SHOWN_AS[next] ?? 'cooling'),
    lastMessageAt: new Date(at).toISOString(),
    lastMessagePreview: expertMessagePreview(said) || lastMessagePreview,
  };
}

/** One line of whatever an employee handed in: of data, what reads like words. */
export function expertMessagePreview(value: unknown): string {
  if (typeof value === 'string') {
    const line = value.replaceAll(/\s+/g, ' ').trim();
    // Parsing is tried just for text that begins like JSON, and on the untouched value, not the
    // folded line. '{"summary":"Done"}' shows "Done"; text that can't be parsed is shown as it is.
    const parsed = /^["[{]/.test(line) ? jsonIn(value) : undefined;
    return parsed === undefined ? line.slice(0, PREVIEW_CHARS) : expertMessagePreview(parsed);
  }
  // Of a list the last entry with words speaks, as the newest: [{"text":"a"},{"text":"b"}] gives
  // "b".
  if (Array.isArray(value)) return value.map(expertMessagePreview).findLast((line) => line !== '') ?? '';
  // Numbers, booleans, null and undefined have no words.
  if (!isRecord(value)) return '';
  return SPOKEN_FIELDS.map((field) => expertMessagePreview(value[field])).find((line) => line !== '') ?? '';
}
