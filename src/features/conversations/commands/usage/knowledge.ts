// What the application says about itself when somebody asks in a chat. Places are named as the window names them, so that the
// names lead there.

import { i18nKey, t, tIn } from '../../../../base/texts/translate.ts';
import { NEW_CHAT, placeAt, SUPER_TASKS_PLACE, USAGE_PLACE } from '../../../../bridge/vocabulary/places.ts';
import type { EntryId, UsageMatch } from './match.ts';

/** Grows with each change of an answer. */
export const USAGE_KNOWLEDGE_VERSION = 1;

const CHOICE = i18nKey(
  '一两句话能说清的事，在「{chat}」里直接说，马上有回复。要分几步完成、最后交出成果的工作，交给「{tasks}」：系统先列出步骤，再由 AI 员工一步步做完。',
);
const OFFICE = i18nKey(
  '日常办公就是和 AI 员工聊天：提问、写东西、处理文件，在「{chat}」里直接说就行。做好的文件会列在对话里。',
);
const NO_WORKBENCH = i18nKey('项目工作台还不能用。要分几步完成的工作，可以先交给「{tasks}」。');

const ANSWERS: Readonly<Record<EntryId, string>> = {
  'switch-mode': i18nKey(
    '不用切换：日常的事在「{chat}」里说，要分几步完成的工作在「{tasks}」里新建，两边可以同时进行。',
  ),
  'choose-mode': CHOICE,
  'office-vs-super-task': CHOICE,
  'super-task-vs-workbench': NO_WORKBENCH,
  'what-is-office': OFFICE,
  'what-is-super-task': i18nKey(
    '超级任务适合要分几步完成的工作，例如先调研、再写成报告。你说出目标，系统拆成步骤，交给合适的 AI 员工；需要你决定时会来问你。都在「{tasks}」里。',
  ),
  'start-super-task': i18nKey('打开「{tasks}」，新建任务，写下目标，也可以附上文件。步骤列好后，由你来开始。'),
  'super-task-results': i18nKey('在「{tasks}」里点开那个任务，结果和交付的文件都在那里。'),
  'super-task-cost': i18nKey(
    '每一步按用到的模型计费，步骤越多，花的钱和时间越多，从几分钟到几小时都有可能。实际用量在「{usage}」里，也可以在那里设预算。',
  ),
  'what-is-workbench': NO_WORKBENCH,
  'start-workbench': NO_WORKBENCH,
  'workbench-results': NO_WORKBENCH,
  'workbench-cost': NO_WORKBENCH,
};

const nameOf = (address: string) => t(placeAt(address)?.name ?? '');

export const usageAnswer = ({ entryId, lang }: UsageMatch): string =>
  tIn(lang, ANSWERS[entryId], {
    chat: nameOf(NEW_CHAT),
    tasks: nameOf(SUPER_TASKS_PLACE),
    usage: nameOf(USAGE_PLACE),
  });
