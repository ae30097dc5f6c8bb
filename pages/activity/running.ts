// What employees are doing at the moment, in whatever feature, in the order in which it began. The main process follows it.

import { computed, shallowRef } from 'vue';
import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type { ActivityEntry, ActivityPhase } from '../../src/bridge/requests/activity.ts';
import {
  APPROVALS_PLACE,
  COUNCIL_PLACE,
  chatAddress,
  KNOWLEDGE_PLACE,
  ownWorkflowAddress,
  SUPER_TASKS_PLACE,
} from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { conversationWith, noteTyping } from '../conversations/conversations.ts';
import { council, followCouncil, isDiscussing, isNews, readCouncil } from '../council/council.ts';
import { followReading, reading, stopReading } from '../knowledge/reading.ts';
import { partOf } from '../place.ts';
import { draft, draftPlace, followHandoffs, forgetDraft, form, leaveDraft } from '../workflows/draft.ts';

/** In the same words wherever running work is shown. */
export const PHASES: Readonly<Record<ActivityPhase, string>> = {
  working: i18nKey('执行中'),
  thinking: i18nKey('思考中'),
  waiting: i18nKey('等你确认'),
  done: i18nKey('已完成'),
  error: i18nKey('出错'),
};

export interface Work {
  readonly id: string;
  readonly name: string;
  readonly phase: ActivityPhase;
  /** Where people see it. */
  readonly address: string;
  /** Absent when there is nothing left to stop. */
  readonly stop?: () => Promise<unknown>;
}

const entries = shallowRef<readonly ActivityEntry[]>([]);
/** The agents' service does, and somebody was at work in it. */
const isRestarting = shallowRef(false);

export const runningWork = computed<readonly Work[]>(() => [
  ...entries.value.flatMap((entry) => workOf(entry) ?? []),
  ...discussion(),
  ...drafting(),
  ...studying(),
  ...restarting(),
]);

function discussion(): readonly Work[] {
  const { question: name, stage } = council.value ?? {};
  if (!name || !(isDiscussing.value || isNews.value)) return [];
  const work = { id: 'council', name, address: COUNCIL_PLACE };
  if (isDiscussing.value) return [{ ...work, phase: 'thinking', stop: () => quorvane.zedevedCancel() }];
  return [{ ...work, phase: stage === 'failed' ? 'error' : 'done' }];
}

/** It stays until somebody has looked at what came of it. */
function drafting(): readonly Work[] {
  if (!draft.value) return [];
  const { goal: name, state } = draft.value;
  const work = { id: 'draft', name, address: draftPlace.value };
  if (state === 'writing') return [{ ...work, phase: 'thinking', stop: leaveDraft }];
  return partOf('new') === 'goal' ? [] : [{ ...work, phase: state === 'done' ? 'done' : 'error' }];
}

const studying = (): readonly Work[] =>
  reading.value.size > 0
    ? [{ id: 'papers', name: t('阅读公司资料'), phase: 'working', address: KNOWLEDGE_PLACE, stop: stopReading }]
    : [];

/** Until it is there again, nobody answers. */
const restarting = (): readonly Work[] =>
  isRestarting.value
    ? [
        {
          id: 'agent-service',
          name: t('重新启动智能体服务'),
          phase: 'working',
          address: '/settings?section=operations',
        },
      ]
    : [];

/** What has no place in the window yet isn't shown. */
function workOf({ key: id, source, phase, name = '', ref }: ActivityEntry): Work | undefined {
  if (source === 'approval') return { id, name, phase, address: APPROVALS_PLACE };
  const { conversationId = '', runId = '', taskId, workflowId } = ref;
  if (source === 'wf' && workflowId) {
    const work = { id, name, phase, address: ownWorkflowAddress(workflowId, runId) };
    const stop = () => quorvane.workflowCancel(runId);
    return phase === 'done' || phase === 'error' ? work : { ...work, stop };
  }
  if (source === 'task' && taskId) {
    const work = { id, name, phase, address: `${SUPER_TASKS_PLACE}?task=${taskId}&run=${runId}` };
    const stop = () => quorvane.control.cancel({ kind: 'run', runId });
    return phase === 'done' || phase === 'error' ? work : { ...work, stop };
  }
  const conversation = source === 'conv' && conversationWith(conversationId);
  if (!conversation) return undefined;
  const work = { id, name: conversation.title, phase, address: chatAddress(conversationId) };
  if (phase === 'done' || phase === 'error') return work;
  return { ...work, stop: () => quorvane.control.cancel({ kind: 'conversation', conversationId }) };
}

/** Gives the function that ends it. */
export function followRunning(): () => void {
  const end = quorvane.agentService.onActivity(({ sessions }) => {
    entries.value = sessions;
  });
  const endRestarts = quorvane.agentService.onPhase(({ phase }) => {
    isRestarting.value = phase === 'draining' || (phase === 'restarting' && isRestarting.value);
  });
  const endCouncil = followCouncil();
  const endHandoffs = followHandoffs();
  const endReading = followReading();
  return () => {
    end();
    endRestarts();
    endCouncil();
    endHandoffs();
    endReading();
    forgetDraft();
    form.take();
    entries.value = [];
  };
}

/** What was under way before this page was there: of that it has heard nothing. */
export async function readRunning(): Promise<void> {
  const [{ sessions }] = await Promise.all([quorvane.agentService.activity(), readCouncil()]);
  entries.value = sessions;
  for (const { phase, ref } of sessions) {
    if (ref.conversationId && phase !== 'done' && phase !== 'error') noteTyping(ref.conversationId, true);
  }
}
