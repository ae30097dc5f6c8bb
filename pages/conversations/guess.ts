// Leads what people write before they have chosen anybody to whoever takes it up, or to the place that they mean. Unless that
// is the general assistant they read where it went, and one click undoes a wrong guess. What they wrote is never lost.

import { shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { RouteTarget, SmartRoute } from '../../src/bridge/requests/intentRoutes.ts';
import { chatAddress, places } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { succeeds, tell } from '../notices.ts';
import { canOpen, openPlace, router } from '../place.ts';
import { DRAFT_PLACE, forgetDraft, form, isWriting } from '../workflows/draft.ts';
import { startChatWith, startGroup } from './conversations.ts';
import { employees } from './employees.ts';

export interface Guess {
  /** Where it led. */
  readonly address: string;
  /** The same for people. */
  readonly text: string;
  readonly otherwise?: { readonly name: string; readonly take: () => Promise<void> };
}

export const guess = shallowRef<Guess>();

/** Guesses that people undid, since the last one that stood. */
let wrong = 0;

const general = () => employees.value[0]?.id ?? '';
const nameOf = (employeeId = '') => employees.value.find(({ id }) => id === employeeId)?.name ?? employeeId;

/**
 * `onSaid` is called once the words have gone where the window goes next. Until then they belong in their box, also when this
 * fails.
 */
export async function lead(content: string, onSaid: () => void): Promise<void> {
  const rollbacks = wrong;
  wrong = 0;
  guess.value = undefined;
  const route = await routeOf(content, rollbacks);
  const { kind, target } = route;
  const otherwise = (name: string, chatId?: string) => ({ name, take: () => undo(content, route, rollbacks, chatId) });
  if (kind === 'page' || kind === 'solution' || (kind === 'task' && target && canOpen(target.path))) {
    const address = kind === 'task' ? DRAFT_PLACE : (target?.path ?? '');
    if (kind === 'task') {
      // A finished one would stand before the form.
      if (!isWriting.value) forgetDraft();
      form.putBack(content);
    }
    if (kind === 'task' || target?.bare) onSaid();
    openPlace(address);
    const text = kind === 'task' ? t('这句话放进了新任务的目标里。') : t('已打开「{name}」。', { name: target?.name });
    guess.value = { address, text, otherwise: otherwise(t('在对话里问')) };
    return;
  }
  const chatId = await begin(route.members, content, route.taskName, onSaid);
  const note = noteOn(route, content, chatId);
  const toGeneral = otherwise(t('改由{name}回答', { name: nameOf(general()) }), chatId);
  if (note) guess.value = { address: chatAddress(chatId), otherwise: toGeneral, ...note };
}

async function routeOf(userInput: string, rollbacks: number): Promise<SmartRoute> {
  const accepts = ['single', 'task', 'page', 'solution'] as const;
  const enterable = places.map(({ address }) => address).filter(canOpen);
  try {
    return await quorvane.intentRouteSmart({ userInput, accepts, enterable, ...(rollbacks > 0 && { rollbacks }) });
  } catch {
    // Anybody is better than nobody.
    return { kind: 'single', members: [], reason: '', decidedBy: 'fallback' };
  }
}

/** Nothing when it went where everything goes. */
function noteOn(
  { kind, members, target, nearTask }: SmartRoute,
  content: string,
  chatId: string,
): (Partial<Guess> & Pick<Guess, 'text'>) | undefined {
  if (kind === 'task') return { text: t('{names}一起来做。', { names: members.map(nameOf).join(t('、')) }) };
  if (members.length > 0 && members[0] !== general())
    return { text: t('这件事交给了{name}。', { name: nameOf(members[0]) }) };
  if (target) return { text: repeatedWork(target), otherwise: undefined };
  return nearTask && { text: t('这件事也可以几个人一起做。'), otherwise: together(chatId, content) };
}

const repeatedWork = ({ path, name }: RouteTarget) =>
  canOpen(path)
    ? t('建好以后，可以在「{name}」里查看和修改。', { name })
    : t('定时任务还不能用：这次会做一遍，以后不会自动重复。');

async function undo(content: string, { decisionId }: SmartRoute, rollbacks: number, chatId?: string): Promise<void> {
  await begin([general()], content);
  if (!chatId && form.text.value === content) form.text.value = '';
  wrong = rollbacks + 1;
  // It is only kept to learn from.
  if (decisionId) quorvane.intentRouteOverride(decisionId, `single:${general()}`).catch(() => {});
  if (chatId) await leave(chatId);
}

/** A model that may think for longer says who they are. */
const together = (chatId: string, content: string) => ({
  name: t('请几个人一起做'),
  take: async () => {
    const { members, taskName } = await quorvane.intentRoute({ userInput: content });
    if (members.length < 2) return tell(t('这件事一个人就能做好。'));
    await begin(members, content, taskName);
    await leave(chatId);
  },
});

/** In a chat of its own, which opens. Questions about the application are answered at once. */
async function begin(members: readonly string[], content: string, name = '', onSaid = () => {}): Promise<string> {
  const id = members.length > 1 ? await startGroup(members, name) : await startChatWith(members[0] ?? general());
  await quorvane.conversation.sendMessage({ id, content, requestId: crypto.randomUUID(), usageAnswer: true });
  onSaid();
  await router.push(chatAddress(id));
  return id;
}

/** What somebody has answered there stays; a chat with the question alone goes. */
async function leave(chatId: string): Promise<void> {
  await succeeds(quorvane.control.cancel({ kind: 'conversation', conversationId: chatId }));
  const { utterances } = await quorvane.conversation.open(chatId);
  const isUnanswered = utterances.every(({ kind }) => kind !== 'node');
  const isOnlyQuestion = utterances.filter(({ speakerId }) => speakerId === 'user').length <= 1;
  if (isUnanswered && isOnlyQuestion) await quorvane.conversation.delete(chatId);
}
