// The prompt studio behind the preview: a panel that needs a moment for each word, one question, and templates in memory.

import type {
  DraftVersion,
  Opinion,
  PromptStudioSession,
  PromptTemplate,
  Sections,
  StudioRole,
} from '../../src/bridge/requests/promptStudio.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Plays a prompt studio in memory: a session gathers versions of a draft and rounds of opinions on
 * it. Each write goes through `change`, which swaps the stored session for a new object.
 * `runRound` answers at once and leaves the work to `polish`, which lets the panel speak one after
 * the other and reports by `studio` events. A cancel only leaves a mark in `stopped`, which
 * `polish` picks up after its next wait.
 */
const SPEECH_MS = 100;
const names = { analyst: 'Requirements analyst', engineer: 'Prompt engineer', qa: 'Quality reviewer' } as const;
const panel = Object.entries(names).map(([id, name]) => ({ id, kind: id, name, icon: '' }) as StudioRole);
const advice = 'Say how long it may be, and who is going to read it.';
const question = 'Who is going to read it?';
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export function scriptedPrompts({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  const sessions = new Map<string, PromptStudioSession>();
  let templates: readonly PromptTemplate[] = [];
  const stopped = new Set<string>();

  // `changes` win over what is stored. Spreading an absent session adds nothing, which is how
  // `create` can use the same call to store its first one.
  function change(id: string, changes: Partial<PromptStudioSession>): PromptStudioSession {
    const session = { ...(sessions.get(id) as PromptStudioSession), ...changes, updatedAt: Date.now() };
    sessions.set(id, session);
    return session;
  }
  function addVersion(id: string, by: DraftVersion['by'], note: string, sections: Partial<Sections>) {
    const { versions } = sessions.get(id) as PromptStudioSession;
    const empty = { goal: '', background: '', constraints: '', deliverables: '', acceptance: '' };
    const index = versions.length + 1;
    // Sections that aren't given are carried over from the latest version. The seed makes v1 with
    // the goal alone; the first round then makes v2 with that goal, its constraints and its
    // acceptance.
    const all = { ...(versions.at(-1)?.sections ?? empty), ...sections };
    const version: DraftVersion = { id: `v${index}`, index, by, note, at: Date.now(), sections: all };
    return change(id, { versions: [...versions, version], currentVersionId: version.id });
  }

  async function polish(id: string): Promise<void> {
    // The rounds before this one are taken once. Each step below writes them plus the current
    // round, so the running round is replaced and not added again.
    const rounds = sessions.get(id)?.rounds ?? [];
    const opinions = panel.map(
      (role): Opinion => ({ role, status: 'pending', suggestions: [], revised: {}, questions: [] }),
    );
    const index = rounds.length + 1;
    const tell = (type: string) => push('studio', { id, type, session: sessions.get(id) });
    for (const [place, opinion] of opinions.entries()) {
      opinions[place] = { ...opinion, status: 'running' };
      change(id, { rounds: [...rounds, { index, status: 'running', opinions: [...opinions] }] });
      tell('progress');
      await wait(SPEECH_MS);
      // `delete` tells whether the mark was there and clears it in the same step, so the mark
      // doesn't stop the next round too. A cancelled round adds no version, and its current
      // speaker stays `running`.
      if (stopped.delete(id)) {
        change(id, { status: 'idle', rounds: [...rounds, { index, status: 'cancelled', opinions: [...opinions] }] });
        return tell('done');
      }
      opinions[place] = { ...opinion, status: 'done', suggestions: [{ section: 'constraints', text: advice }] };
    }
    // The version is stored before the round is closed, and nothing is told in between: the last
    // event carries both.
    addVersion(id, 'host', `Round ${index}`, { constraints: 'At most one page.', acceptance: 'Nothing is made up.' });
    const isFirst = index === 1;
    change(id, {
      rounds: [...rounds, { index, status: 'done', opinions, summary: 'It says how long it may be.' }],
      ...(isFirst ? { status: 'waiting_user', questions: [{ id: 'q1', text: question }] } : { status: 'idle' }),
    });
    tell(isFirst ? 'waiting-user' : 'done');
  }

  return {
    create: async ({ goal }: { goal: string }) => {
      const id = `ps-${sessions.size + 1}`;
      const now = Date.now();
      const lists = { roles: panel, versions: [], rounds: [], questions: [] };
      // The session has to be stored before `addVersion`, which reads its list of versions.
      change(id, {
        id,
        goal,
        title: goal,
        ...lists,
        currentVersionId: '',
        maxRounds: 3,
        status: 'idle',
        createdAt: now,
      });
      return addVersion(id, 'seed', 'In your words', { goal });
    },
    get: async (id: string) => sessions.get(id) ?? null,
    // In the list, rounds and versions are counts and not the arrays that `get` returns.
    list: async () =>
      [...sessions.values()].map((session) => ({
        ...session,
        rounds: session.rounds.length,
        versions: session.versions.length,
      })),
    runRound: async ({ id }: { id: string }) => {
      const questions = (sessions.get(id)?.questions ?? []).map((one) => ({ ...one, answer: one.answer ?? '' }));
      const started = change(id, { status: 'running', questions });
      // The timer lets the caller have the started session before the first progress event comes.
      setTimeout(() => void polish(id));
      return started;
    },
    edit: async ({ id, sections }: { id: string; sections: Partial<Sections> }) =>
      addVersion(id, 'user', 'Changed by hand', sections),
    revert: async (id: string, versionId: string) => {
      const version = sessions.get(id)?.versions.find((one) => one.id === versionId);
      // Going back adds a version and drops none: with three versions, a return to v1 makes v4. A
      // stored version has all five sections, so nothing of the latest one shines through.
      return addVersion(id, 'revert', `Back to version ${version?.index}`, version?.sections ?? {});
    },
    cancel: async (id: string) => ({ ok: Boolean(stopped.add(id)) }),
    remove: async (id: string) => ({ ok: sessions.delete(id) }),
    onEvent: hear('studio'),
    templates: async () => templates,
    saveTemplate: async (given: PromptTemplate) => {
      const saved = {
        ...given,
        id: given.id ?? `template-${templates.length + 1}`,
        createdAt: 0,
        updatedAt: Date.now(),
      };
      // A template with a known id replaces the old one; either way the saved one moves to the
      // front.
      templates = [saved, ...templates.filter(({ id }) => id !== saved.id)];
      return saved;
    },
    deleteTemplate: async (id: string) => {
      templates = templates.filter((one) => one.id !== id);
      return { ok: true };
    },
  };
}
