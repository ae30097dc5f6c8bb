// What pages ask of the prompt studio.

import { CodedError } from '../../../base/codedError.ts';
import { list, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { PromptStudioSession } from '../../../bridge/requests/promptStudio.ts';
import { applyUserEdit, currentSections, normalizeSections, revertTo } from './draft.ts';
import { busyError, type PromptStudioRunner } from './runner.ts';
import type { PromptStudioStore } from './sessions.ts';

const MAX_GOAL = 20_000;

export interface StudioNeeds {
  readonly store: PromptStudioStore;
  readonly runner: PromptStudioRunner;
}

/**
 * Requests that change a draft go through `idle`, then a pure function of the draft, then
 * `changed`, which saves.
 */
export function registerPromptStudio({ handle }: Registrar, { store, runner }: StudioNeeds): void {
  // Throws for an unknown id, so the handlers below can count on a session. It has been through
  // the runner's `reconcile` first.
  const existing = (id: unknown): PromptStudioSession => {
    const session = store.get(text(id));
    if (!session) throw new CodedError('STUDIO_SESSION_NOT_FOUND', t('这份提示词已经不在了'));
    return runner.reconcile(session);
  };
  /** What a run is about to write over isn't changed by hand. */
  const idle = (id: unknown): PromptStudioSession => {
    if (runner.isRunning(text(id))) throw busyError();
    return existing(id);
  };
  // Compares by identity: an edit without any difference gives back the very same object, and then
  // nothing is saved.
  const changed = (before: PromptStudioSession, after: PromptStudioSession): PromptStudioSession => {
    if (after !== before) store.save(after);
    return after;
  };

  // The goal is trimmed before the check, so one of blanks only is refused as well. `maxRounds`
  // goes on to the runner as it came.
  handle('PROMPT_STUDIO_CREATE', ({ goal, maxRounds }) => {
    const request = text(goal).trim();
    if (request === '') throw new CodedError('EMPTY_GOAL', t('先写一句想让 AI 做什么'));
    return runner.createSession(headOf(request, MAX_GOAL), maxRounds);
  });
  // A session that is gone is answered with null here, where the other requests throw.
  handle('PROMPT_STUDIO_GET', ({ id }) => {
    const session = store.get(text(id));
    return session ? runner.reconcile(session) : null;
  });
  // A session may be stored as running though the runner has no such run. It is shown as idle, in
  // the answer only: the store isn't written.
  handle('PROMPT_STUDIO_LIST', () =>
    store
      .list()
      .map((one) => (one.status === 'running' && !runner.isRunning(one.id) ? { ...one, status: 'idle' } : one)),
  );
  // `idle` throws before `start` is reached when a run is under way. Only a literal true counts as
  // `force`.
  handle('PROMPT_STUDIO_RUN_ROUND', ({ id, answers, force }) =>
    runner.start(idle(id), {
      answers: list(answers)
        .map(record)
        .map(({ questionId, answer }) => ({ questionId: text(questionId), answer: text(answer) })),
      force: force === true,
    }),
  );
  handle('PROMPT_STUDIO_EDIT', ({ id, sections, note }) => {
    const session = idle(id);
    // The current sections are the base, so a page may send just those it changed.
    const edited = normalizeSections(record(sections), currentSections(session));
    return changed(session, applyUserEdit(session, edited, text(note), Date.now()));
  });
  handle('PROMPT_STUDIO_REVERT', ({ id, versionId }) => {
    const session = idle(id);
    const reverted = revertTo(session, text(versionId), Date.now());
    if (!reverted) throw new CodedError('VERSION_NOT_FOUND', t('找不到这个版本'));
    return changed(session, reverted);
  });
  handle('PROMPT_STUDIO_CANCEL', ({ id }) => ({ ok: runner.cancel(text(id)) }));
  handle('PROMPT_STUDIO_DELETE', ({ id }) => {
    // The runner is told first, while the session is still in the store.
    runner.cancelForDelete(text(id));
    return { ok: store.delete(text(id)) };
  });
}
