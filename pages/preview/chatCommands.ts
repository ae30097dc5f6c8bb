// What can be done with a chat beside talking, over the chats of the scripted main process.

import type { ChatStatus, Goal, GoalAnswer } from '../../src/bridge/requests/chatCommands.ts';
import type { Conversation, Utterance } from '../bridge.ts';
import { employees, lastWords } from './script.ts';

/**
 * Answers requests about a chat from memory: forking it, cutting turns off, keeping a goal,
 * running a command and a few fixed reports. The caller lends its chats and its ways of adding,
 * noting, pushing and waiting, and the utterance arrays in that map are edited in place, so a fork
 * or rollback shows wherever the same arrays are read. Goals live apart, in a map made anew with
 * each call of the factory, and their changes go through one helper that stores, announces and
 * returns them.
 */
interface Surroundings {
  readonly chats: ReadonlyMap<string, { readonly conversation: Conversation; readonly utterances: Utterance[] }>;
  readonly addChat: (employee: { readonly id: string; readonly name: string }, title: string) => Conversation;
  readonly note: (id: string, content: string, kind: string, data: object) => void;
  readonly push: (name: string, payload: unknown) => void;
  readonly wait: (ms: number) => Promise<unknown>;
}

export function scriptedChatCommands({ addChat, chats, note, push, wait }: Surroundings) {
  const goals = new Map<string, Goal>();
  // Called without a goal it deletes the entry. The event then carries an undefined goal while the
  // returned answer carries null, so a reader of both has to treat the two alike.
  const answer = (conversationId: string, goal?: Goal): GoalAnswer => {
    if (goal) goals.set(conversationId, goal);
    else goals.delete(conversationId);
    push('runtime-event', { conversationId, kind: 'goal-updated', goal });
    return { conversationId, goal: goal ?? null };
  };
  // A turn begins at an utterance of kind 'trigger'; whatever follows belongs to that turn until
  // the next trigger.
  const starts = (utterances: readonly Utterance[]) => utterances.filter(({ kind }) => kind === 'trigger');
  return {
    fork: async ({ conversationId, utteranceId }: { conversationId: string; utteranceId?: string }) => {
      const { conversation, utterances = [] } = chats.get(conversationId) ?? {};
      // Gives -1 when utteranceId is left out or is not in this chat; the copy below then takes
      // the whole chat.
      const end = utterances.findIndex(({ id }) => id === utteranceId);
      const [employee = { id: '', name: '' }] = employees;
      // A chat titled "Prices" gets a branch titled "Prices (2)".
      const branch = addChat(employee, `${conversation?.title} (2)`);
      // The utterance with the given id stays out of the branch: if it is at index 4, indexes 0 to
      // 3 are copied. The array is new but the utterance objects are shared, so editing one in
      // place would show in both chats. This relies on addChat having put the branch into the
      // chats map.
      chats.get(branch.id)?.utterances.push(...utterances.slice(0, end < 0 ? undefined : end));
      push('created', branch);
      note(conversationId, `→ ${branch.title}`, 'forked-to', { conversationId: branch.id });
      return branch;
    },
    rollback: async (id: string, turns: number) => {
      const { utterances = [] } = chats.get(id) ?? {};
      // Counts turns from the end. With triggers at indexes 0, 4 and 8, two turns give the one at
      // index 4. When the chat has fewer turns than asked for, this is undefined and nothing is
      // cut.
      const first = starts(utterances).at(-turns);
      // Removes the trigger and everything after it, in place, because the map's array itself has
      // to shrink; a filtered copy would leave the chat as it was.
      if (first) utterances.splice(utterances.indexOf(first));
      note(id, lastWords.rolledBack, 'rollback', { turns });
      return { ok: true, turns, changedFiles: [] };
    },
    lineage: async (conversationId: string) => ({ conversationId, forks: [], rollbacks: [] }),
    getGoal: async (conversationId: string) => ({ conversationId, goal: goals.get(conversationId) ?? null }),
    // Replaces an earlier goal of the chat completely, its subgoals included.
    setGoal: async ({ conversationId, objective }: { conversationId: string; objective: string }) =>
      answer(conversationId, {
        objective,
        status: 'active',
        subgoals: [],
        turnsUsed: 3,
        maxTurns: 20,
        tokensUsed: 0,
        timeUsedSeconds: 0,
        updatedAt: 0,
      }),
    controlGoal: async (request: { conversationId: string; action: string; text?: string }) => {
      const { action, conversationId, text = '' } = request;
      const goal = goals.get(conversationId);
      // Without a goal there is nothing to control, so each action ends like 'clear': entry
      // deleted, event pushed, null returned.
      if (!goal || action === 'clear') return answer(conversationId);
      // Builds a new list, so the goal objects already handed out keep their old subgoals.
      const subgoals = action === 'add-subgoal' ? [...goal.subgoals, { text, done: false }] : goal.subgoals;
      // Every action that gets here except 'pause' makes the goal active, so adding a subgoal also
      // wakes a paused goal.
      return answer(conversationId, { ...goal, subgoals, status: action === 'pause' ? 'paused' : 'active' });
    },
    status: async (conversationId: string): Promise<Partial<ChatStatus>> => ({
      conversationId,
      model: 'practice-1',
      mode: { conversationId, mode: 'craft', allowed: ['ask', 'plan', 'craft', 'expert'], source: 'default' },
      workingDirectory: '/home/ann/Documents/Quorvane',
      usage: { sessionTokens: 48_210 },
      context: { usedTokens: 52_000, windowTokens: 128_000 },
      projectConfig: { hooksCount: 0, paths: ['/home/ann/Documents/Quorvane/.quorvane/config.json'], issues: [] },
    }),
    // The 52000 matches the usedTokens that status reports; change both together.
    compact: async () => ({ ok: true, message: '52000 → 9000 tokens' }),
    recap: async () => {
      await wait(600);
      return { ok: true, summary: lastWords.recap };
    },
    exportMarkdown: async (_id: string, { target }: { target?: string }) =>
      target === 'clipboard' ? { ok: true, copied: true } : { ok: true, path: '/home/ann/chat.md' },
    runCommand: async ({ conversationId, command }: { conversationId: string; command: string }) => {
      await wait(300);
      const output = ' M report.md\n?? notes.txt\n';
      // A command starting with "false" shows the failing case: exit code 1 and ok false, with the
      // same output as a success.
      const exitCode = command.startsWith('false') ? 1 : 0;
      note(conversationId, `!${command}`, 'user-command', { command, output, exitCode });
      return { ok: exitCode === 0, exitCode, output };
    },
    gitDiff: async () => ({
      ok: true,
      isRepository: true,
      truncated: false,
      files: [
        {
          path: 'report.md',
          diff: 'diff --git a/report.md b/report.md\n--- a/report.md\n+++ b/report.md\n@@ -1,2 +1,2 @@\n # Q3\n-Draft\n+Final\n',
          added: 1,
          removed: 1,
          binary: false,
        },
        { path: 'logo.png', diff: '', added: 0, removed: 0, binary: true, untracked: true },
      ],
    }),
  };
}
