// Runs the panel over a draft, round by round, in the background. Each session has at most one run. Once a session is
// deleted, or another account has come, its run writes nothing more and tells nobody.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import type {
  Opinion,
  PromptStudioEvent,
  PromptStudioSession,
  Sections,
  StudioRole,
  StudioRound,
} from '../../../bridge/requests/promptStudio.ts';
import {
  currentSections,
  momentAfter,
  NOTE_ROUND_MERGE,
  NOTE_SEED,
  sectionLabel,
  sectionsEqual,
  seedSections,
  withVersion,
} from './draft.ts';
import {
  buildHostPrompt,
  buildRolePrompt,
  type CatalogEntry,
  expertPersona,
  expertToRoleSpec,
  fixedRoles,
  hostRole,
  lostExpertPersona,
  personaOf,
  pickExperts,
} from './panel.ts';
import {
  collectQuestions,
  type HostOutput,
  mergeOpinionsFallback,
  parseHostOutput,
  parseRoleOutput,
} from './replies.ts';
import type { PromptStudioStore } from './sessions.ts';

const MAX_TITLE = 40;
const MAX_ROUNDS = 5;
/**
 * Used when the wanted number is missing or isn't a finite number.
 */
const USUAL_ROUNDS = 3;

export interface StudioCall {
  readonly role: StudioRole;
  readonly systemPrompt: string;
  readonly prompt: string;
  readonly signal: AbortSignal;
}

/**
 * Of the store only `save` is needed: the runner gets its sessions handed in and never reads or
 * deletes one itself.
 */
export interface RunnerNeeds {
  readonly store: Pick<PromptStudioStore, 'save'>;
  readonly llm: (call: StudioCall) => Promise<string>;
  readonly tell: (event: PromptStudioEvent) => void;
  readonly catalog: () => readonly CatalogEntry[];
  readonly now?: () => number;
}

export interface StartOptions {
  readonly answers?: readonly { readonly questionId: string; readonly answer: string }[];
  /** One more round, also beyond the limit. */
  readonly force?: boolean;
}

/**
 * The condition is applied to each member of the union in turn. A plain Omit over the union would
 * keep only the fields they all share and lose `message` or `round`.
 */
type EventOf<Type> = Type extends PromptStudioEvent ? Omit<Type, 'id' | 'session'> : never;

/** What runs; `session` is always the newest. */
interface Run {
  /**
   * Replaced by a new object at each change and never altered in place, so a state already handed
   * out by start or in an event stays as it was.
   */
  session: PromptStudioSession;
  readonly controller: AbortController;
  /** Its session was deleted, or belongs to another account. */
  isSilent: boolean;
}

/**
 * Number.isFinite doesn't convert, so the text "4" gives 3 like a missing value. Numbers are
 * rounded and then held to the range: 2.6 gives 3, 0 gives 1 and 9 gives 5.
 */
export const clampRounds = (wanted: unknown): number =>
  Number.isFinite(wanted) ? Math.min(Math.max(Math.round(Number(wanted)), 1), MAX_ROUNDS) : USUAL_ROUNDS;

export const busyError = (): CodedError => new CodedError('STUDIO_BUSY', t('这个会话正在打磨中，请等本轮结束'));

/**
 * `start` enters a Run into the map and leaves #loop going in the background. #loop calls #round
 * until one says stop or the budget is used up, and #end takes the Run out again. Every change
 * goes into `run.session` first; #touch then saves it and #fire tells of it.
 */
export class PromptStudioRunner {
  readonly #needs: RunnerNeeds;
  readonly #now: () => number;
  /**
   * An entry here is what makes a session count as running; it stays until #end removes it, even
   * after a cancel.
   */
  readonly #runs = new Map<string, Run>();
  /** By the ids of the employees. */
  readonly #personas = new Map<string, string>();

  constructor(needs: RunnerNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  isRunning(id: string): boolean {
    return this.#runs.has(id);
  }

  /** Asks no model. */
  createSession(request: string, maxRounds?: unknown): PromptStudioSession {
    const goal = request.trim();
    const experts = pickExperts(goal, this.#needs.catalog());
    // Kept from the start, so that a run needn't look the expert up in the catalogue again.
    for (const expert of experts) this.#personas.set(expert.id, expertPersona(expert));
    const now = this.#now();
    const empty: PromptStudioSession = {
      id: `ps-${randomUUID()}`,
      goal,
      title: headOf(goal.replace(/\s+/g, ' '), MAX_TITLE) || t('提示词打磨'),
      roles: [...fixedRoles(), ...experts.map(expertToRoleSpec), hostRole()],
      versions: [],
      currentVersionId: '',
      rounds: [],
      questions: [],
      maxRounds: clampRounds(maxRounds),
      status: 'idle',
      createdAt: now,
      updatedAt: now,
    };
    // The first version is the request itself, so a later revert can always name the user's own
    // words as its source.
    const session = withVersion(empty, { sections: seedSections(goal), by: 'seed', note: t(NOTE_SEED) }, now);
    this.#needs.store.save(session);
    return session;
  }

  /** Gives the session as it is now; the rounds follow. */
  start(session: PromptStudioSession, { answers = [], force = false }: StartOptions = {}): PromptStudioSession {
    // No await lies between this check and the entry into the map, so two starts for one session
    // can't both get through.
    if (this.isRunning(session.id)) throw busyError();
    const answeredAt = this.#now();
    // An answer given now is trimmed and replaces an earlier one. An open question without an
    // answer gets an empty one and thereby counts as passed over; a question settled before keeps
    // its answer and time.
    const questions = session.questions.map((question) => {
      const given = answers.find(({ questionId }) => questionId === question.id);
      if (!given && question.answer !== undefined) return question;
      return { ...question, answer: given?.answer.trim() ?? '', answeredAt };
    });
    // Cancelled and failed rounds count as used too. With a limit of 3 and one round behind it,
    // the run may do 2 more; with none left, or with `force`, it does exactly one.
    const left = session.maxRounds - session.rounds.length;
    const run: Run = {
      session: { ...session, questions, status: 'running' },
      controller: new AbortController(),
      isSilent: false,
    };
    this.#runs.set(session.id, run);
    this.#touch(run);
    // Has to be read before #loop is called: that runs synchronously up to its first await and has
    // by then already added a round to `run.session`.
    const started = run.session;
    void this.#loop(run, force || left < 1 ? 1 : left);
    return started;
  }

  /** Whether there was a run. */
  cancel(id: string): boolean {
    // The abort is only a signal. The run stays in the map until #loop has wound it up, so a start
    // straight after a cancel is still refused as busy.
    const run = this.#runs.get(id);
    run?.controller.abort();
    return run !== undefined;
  }

  /** Before the session is deleted. */
  cancelForDelete(id: string): void {
    const run = this.#runs.get(id);
    // Set before the abort, so that everything the abort sets off already finds the run silent.
    if (run) run.isSilent = true;
    this.cancel(id);
  }

  /** Another account comes. */
  cancelAllSilent(): void {
    for (const id of this.#runs.keys()) this.cancelForDelete(id);
    // Dropped personas are built again from the catalogue when #systemPromptFor next needs them.
    this.#personas.clear();
  }

  /** A run that the end of the application has cut off counts as cancelled. */
  reconcile(session: PromptStudioSession): PromptStudioSession {
    // The status comes from the saved file, the map from this process. Only a session that claims
    // to run while nothing runs it is settled.
    if (session.status !== 'running' || this.isRunning(session.id)) return session;
    const now = this.#now();
    const rounds = session.rounds.map((round) => (round.status === 'running' ? cancelled(round, now) : round));
    const settled: PromptStudioSession = { ...session, rounds, status: 'idle', updatedAt: momentAfter(session, now) };
    this.#needs.store.save(settled);
    return settled;
  }

  async #loop(run: Run, budget: number): Promise<void> {
    try {
      for (let round = 0; round < budget; round++) if ((await this.#round(run)) === 'stop') break;
    } catch (error) {
      const finishedAt = this.#now();
      // A round that was already marked done or cancelled keeps its status.
      this.#changeRound(run, (round) =>
        round.status === 'running' ? { ...round, status: 'failed', finishedAt } : round,
      );
      this.#end(run, { type: 'error', message: userFacingError(error) });
      return;
    }
    // A cancelled run ends here as well, so its `cancelled` event is followed by `done`.
    this.#end(run, { type: run.session.status === 'waiting_user' ? 'waiting-user' : 'done' });
  }

  /** Whoever hears of it may start the next run at once. */
  #end(run: Run, event: EventOf<PromptStudioEvent>): void {
    // `waiting_user` has to survive the end of the run; only a status still at running falls back
    // to idle.
    if (run.session.status === 'running') run.session = { ...run.session, status: 'idle' };
    // Saved before the event goes out, so whoever reacts to it finds the final state in the store.
    this.#touch(run);
    this.#runs.delete(run.session.id);
    this.#fire(run, event);
  }

  async #round(run: Run): Promise<'continue' | 'stop'> {
    const { signal } = run.controller;
    // Taken once per round: all speakers rewrite this same draft, and the merged result is
    // compared with it at the end.
    const before = currentSections(run.session);
    const speakers = run.session.roles.filter(({ kind }) => kind !== 'host');
    // The 0 covers a session without rounds, where Math.max would give minus infinity. The first
    // round gets 1, and after rounds 1 and 2 comes 3.
    const index = Math.max(0, ...run.session.rounds.map((round) => round.index)) + 1;
    // Everybody has an entry from the beginning, because #changeOpinion only alters entries it
    // finds and adds none.
    const opinions = speakers.map(
      (role): Opinion => ({ role, status: 'pending', suggestions: [], revised: {}, questions: [] }),
    );
    run.session = { ...run.session, rounds: [...run.session.rounds, { index, status: 'running', opinions }] };
    const failures: unknown[] = [];
    // One after the other on purpose of the prompt: each role is shown the opinions given earlier
    // in the round.
    for (const role of speakers) {
      // Catches a cancel that arrives between two calls, for example from a listener of the
      // progress event.
      if (signal.aborted) return this.#cancelled(run);
      this.#changeOpinion(run, role, { status: 'running' });
      this.#progress(run);
      try {
        const prompt = buildRolePrompt({
          session: run.session,
          round: index,
          sections: before,
          opinions: opinionsOf(run),
        });
        const reply = await this.#callWithRetry({ role, systemPrompt: this.#systemPromptFor(role), prompt, signal });
        this.#changeOpinion(run, role, { status: 'done', ...parseRoleOutput(reply) });
      } catch (error) {
        // An aborted call is no failure of the role. Its opinion is left at running, which
        // `cancelled` then turns into skipped.
        if (signal.aborted) return this.#cancelled(run);
        failures.push(error);
        this.#changeOpinion(run, role, { status: 'failed', error: userFacingError(error) });
      }
      this.#progress(run);
    }
    // Nobody could be reached: the host can't be either, and a draft that is no better is no result.
    if (failures.length === speakers.length) throw failures[0];

    const merged = await this.#merge(run, index, before);
    // #merge swallows the host's errors, an abort among them, and falls back to the opinions.
    // Without this check a cancelled round would still be written as a new version.
    if (signal.aborted) return this.#cancelled(run);
    const { sections, summary, changes } = merged;
    const at = this.#now();
    const note = t(NOTE_ROUND_MERGE, { p0: index });
    // Takes in the questions of all earlier rounds, including those the user passed over, so that
    // none is put a second time.
    const asked = run.session.questions.map(({ text }) => text);
    // The round is part of the id, which keeps ids apart across rounds: the first question of
    // round 2 is q2-1.
    const questions = collectQuestions([merged], undefined, asked).map((text, n) => ({
      id: `q${index}-${n + 1}`,
      text,
    }));
    // Recorded even when the merge changed nothing, so the last round of a settled draft has a
    // version too.
    run.session = withVersion(run.session, { sections, by: 'host', note, round: index }, at);
    // New questions are appended, as the earlier ones hold the answers for the next prompts. The
    // status set here is what #loop and #end later go by.
    run.session = {
      ...run.session,
      questions: [...run.session.questions, ...questions],
      ...(questions.length > 0 && { status: 'waiting_user' }),
    };
    this.#changeRound(run, (round) => ({ ...round, status: 'done', summary, changes, finishedAt: at }));
    this.#progress(run);
    // Once nobody finds anything to change, another round would find nothing either.
    return questions.length > 0 || sectionsEqual(before, sections) ? 'stop' : 'continue';
  }

  async #merge(run: Run, round: number, before: Sections): Promise<HostOutput> {
    const opinions = opinionsOf(run);
    // The role is needed for the call even if the session's own list holds no host.
    const role = run.session.roles.find(({ kind }) => kind === 'host') ?? hostRole();
    const prompt = buildHostPrompt({ session: run.session, round, sections: before, opinions });
    const call = { role, systemPrompt: personaOf('host'), prompt, signal: run.controller.signal };
    const reply = await this.#callWithRetry(call).catch(() => ''); // the opinions are there: they are merged without a host
    const merged = parseHostOutput(reply, before);
    if (merged) return merged;
    // Reached when the host failed twice or when its reply held no sections.
    const { sections, taken } = mergeOpinionsFallback(opinions, before);
    const changes = taken.map(({ section, role: p1 }) =>
      t('「{p0}」采用 {p1} 的改写', { p0: sectionLabel(section), p1 }),
    );
    // The questions are passed on raw; #round removes repetitions and cuts them to the limit, just
    // as with the host's own.
    return { sections, summary: '', changes, questions: opinions.flatMap(({ questions }) => questions) };
  }

  async #callWithRetry(call: StudioCall): Promise<string> {
    // The wait ends with the signal even if the model's promise never settles. Each call of `ask`
    // sends a fresh request.
    const ask = () => untilAborted(this.#needs.llm(call), call.signal);
    try {
      // The await is needed here: with a bare return the rejection would go past this catch, and
      // there would be no second attempt.
      return await ask();
    } catch (error) {
      // After a cancel nobody is asked again. Any other error gets one more attempt, whose failure
      // goes to the caller.
      if (call.signal.aborted) throw error;
      return ask();
    }
  }

  /**
   * Experts are looked up among the kept personas, then in the catalogue. One found in neither
   * gets a persona made from its name alone, so an old session can still run after its expert has
   * gone.
   */
  #systemPromptFor({ kind, name, roleId = '' }: StudioRole): string {
    if (kind !== 'expert') return personaOf(kind);
    const known = this.#personas.get(roleId);
    if (known) return known;
    const expert = this.#needs.catalog().find(({ id }) => id === roleId);
    const persona = expert ? expertPersona(expert) : lostExpertPersona(name);
    this.#personas.set(roleId, persona);
    return persona;
  }

  /**
   * Closes the round but not the run: the Run stays in the map until #loop, having got the stop,
   * calls #end.
   */
  #cancelled(run: Run): 'stop' {
    const now = this.#now();
    this.#changeRound(run, (round) => cancelled(round, now));
    run.session = { ...run.session, status: 'idle' };
    this.#touch(run);
    this.#fire(run, { type: 'cancelled', round: run.session.rounds.at(-1)?.index ?? 0 });
    return 'stop';
  }

  #changeRound(run: Run, change: (round: StudioRound) => StudioRound): void {
    // Only the last round is ever open, so the change goes there and earlier rounds stay as they
    // are.
    const rounds = run.session.rounds.map((round, place, all) => (place === all.length - 1 ? change(round) : round));
    run.session = { ...run.session, rounds };
  }

  #changeOpinion(run: Run, role: StudioRole, changes: Partial<Opinion>): void {
    this.#changeRound(run, (round) => ({
      ...round,
      opinions: round.opinions.map((opinion) => (opinion.role.id === role.id ? { ...opinion, ...changes } : opinion)),
    }));
  }

  #progress(run: Run): void {
    this.#touch(run);
    this.#fire(run, { type: 'progress' });
  }

  #touch(run: Run): void {
    // A silent run goes on changing its own state in memory, but from here on none of it reaches
    // the store.
    if (run.isSilent) return;
    // The time moves forward from the session's last one even if the clock stands or goes back, so
    // states can be ordered by it. Callers touch before they fire, and the event therefore carries
    // the very state that was saved.
    run.session = { ...run.session, updatedAt: momentAfter(run.session, this.#now()) };
    this.#needs.store.save(run.session);
  }

  #fire(run: Run, event: EventOf<PromptStudioEvent>): void {
    if (run.isSilent) return;
    try {
      this.#needs.tell({ ...event, id: run.session.id, session: run.session } as PromptStudioEvent);
    } catch {
      // The window may be closing; whoever opens the next one reads the session.
    }
  }
}

/**
 * Relies on the round in progress being the last one.
 */
const opinionsOf = ({ session }: Run): readonly Opinion[] => session.rounds.at(-1)?.opinions ?? [];

const isOpen = ({ status }: Opinion) => status === 'pending' || status === 'running';
/**
 * Finished and failed opinions are kept; only those still open become skipped. Serves a cancel as
 * well as the clean-up of an interrupted session.
 */
const cancelled = (round: StudioRound, finishedAt: number): StudioRound => ({
  ...round,
  status: 'cancelled',
  finishedAt,
  opinions: round.opinions.map((opinion) => (isOpen(opinion) ? { ...opinion, status: 'skipped' } : opinion)),
});
