// A group of two employees whose discussion is summed up.

import type { Conversation, Employee, Utterance } from '../bridge.ts';
import { employees, in3 } from './script.ts';

/**
 * The two functions are handed in, so the group lands in whatever store of chats the caller keeps.
 */
interface Chats {
  readonly addChat: (employee: Employee, title: string, changes: Partial<Conversation>) => Conversation;
  readonly say: (id: string, said: Partial<Utterance> & Pick<Utterance, 'content'>) => unknown;
}

/**
 * Each language has exactly two views, one for each of the two members picked in addGroup. Add a
 * view in all three when the group grows.
 */
const words = in3(
  {
    question: '这份供货合同能签吗？',
    views: ['付款周期 90 天，会压住约 40 万元现金。', '第 4 条违约金没有上限，先改再签。'],
    summary: '## 决策与依据\n- 先不签：第 4 条要加上违约金上限\n\n## 待你定\n- 付款周期能否接受 90 天',
  },
  {
    question: 'May we sign this supply contract?',
    views: ['We are paid after 90 days, which ties up about 40,000.', 'Clause 4 has no upper limit. Change it first.'],
    summary:
      '## Decisions and reasons\n- Not yet: clause 4 needs a limit\n\n## For you to decide\n- Are 90 days acceptable?',
  },
  {
    question: 'هل نوقّع عقد التوريد هذا؟',
    views: ['الدفع بعد 90 يومًا يجمّد نحو 40 ألفًا.', 'البند 4 بلا حد أعلى للغرامة، عدّلوه أولًا.'],
    summary: '## القرارات وأسبابها\n- لا توقيع الآن: البند 4 يحتاج حدًا أعلى\n\n## القرار لك\n- هل نقبل 90 يومًا؟',
  },
);

/**
 * Opens the chat first, because the id that addChat returns ties the later messages to it. The
 * question, the views and the summary are said in the order in which they should be read.
 */
export function addGroup({ addChat, say }: Chats): void {
  // Indexes 2 and 3, so the list of employees must hold at least four for both views to be said.
  const members = employees.slice(2, 4);
  const changes = { kind: 'task', taskId: 'task-1', members: members.map(({ id }) => id) } as const;
  const { id } = addChat(members[0] as Employee, words.question, changes);
  say(id, { content: words.question });
  for (const [position, { id: speakerId, name }] of members.entries()) {
    // The position picks the view: the first member says views[0]. A member without a view would
    // say an empty text.
    say(id, { speakerId, speakerName: name, kind: 'node', content: words.views[position] ?? '' });
  }
  say(id, { speakerId: 'project_manager', speakerName: 'VelmaroPM', kind: 'pm-summary', content: words.summary });
}

/**
 * Kept outside any function, so a new name lasts as long as the module is loaded. The summary in
 * addGroup has its own fixed name.
 */
let displayName = 'VelmaroPM';
export const scriptedManager = {
  getName: async () => ({ displayName }),
  setName: async (name: string) => {
    displayName = name;
    return { displayName };
  },
};
