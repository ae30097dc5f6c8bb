// The council that people have called: one at a time, from the question to the final answer. What it has said stays until
// the next one, also when a page that was watching is gone.

import { CodedError } from '../../base/codedError.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { Council } from '../../bridge/requests/council.ts';
import type { Sent } from '../../bridge/requests/index.ts';
import { ONESHOT_TIMEOUT_MS } from '../../core/models/calls/engineChat.ts';
import { modelsNamedIn } from '../../core/models/catalog/modelIds.ts';
import { type AttachmentRuntime, prepareZedevedAttachments, validateZedevedAttachments } from './attachments.ts';
import { type CouncilProgress, type CouncilResult, runZedeved } from './council.ts';
import { askChairman, type CouncilNeeds, seatsOfCluster, seatsOfModels, usableConnectors } from './members.ts';
import type { ZedevedAttachment } from './prompts.ts';

export interface CouncilSessionNeeds extends CouncilNeeds {
  readonly attachments: AttachmentRuntime;
  /**
   * Gets the whole state at each change, not the difference, and only from the council that is
   * still the running one.
   */
  readonly tell: (council: Council) => void;
}

type Request = Sent<'ZEDEVED_RUN'>;

/**
 * In UTF-16 units, counted after trimming; what lies beyond is cut off without an error.
 */
const MAX_QUESTION = 20_000;
/**
 * Applied before repeated models are merged, so five names with one repeated give four seats.
 */
const MAX_MODELS = 5;

/** Gives the function that ends the council without a word, for when its people are gone. */
export function registerCouncilHandlers({ handle }: Registrar, needs: CouncilSessionNeeds): () => void {
  // The last state shown, which ZEDEVED_GET returns; it outlives the run and is null before the
  // first council and after the end function.
  let council: Council | null = null;
  // Both the lock that allows one council at a time and the mark by which a run knows that it is
  // still the current one.
  let running: AbortController | undefined;

  // Rejects only for an empty question or a busy council. Later failures resolve with a state
  // whose stage is failed or cancelled.
  handle('ZEDEVED_RUN', async (request) => {
    const question = text(request.question).trim().slice(0, MAX_QUESTION);
    if (question === '') throw new CodedError('EMPTY_QUESTION', t('先写下想讨论的问题'));
    // Nothing is awaited between this check and the assignment of running, so two requests can't
    // both get through.
    if (running) throw new CodedError('COUNCIL_BUSY', t('上一场讨论还没有结束'));
    const controller = new AbortController();
    const { signal } = controller;
    running = controller;
    let current: Council = { question, stage: 'stage1', stage1: [], ranking: [], finalAnswer: '', notes: [] };
    // Each run keeps its own state in current and publishes it only while its controller is the
    // running one. A run that was ended still returns its state to whoever asked for it, but no
    // longer touches council or tells anyone.
    const show = (changes: Partial<Council>): Council => {
      current = { ...current, ...changes };
      if (running !== controller) return current;
      council = current;
      needs.tell(council);
      return council;
    };
    show({});
    try {
      const files = validateZedevedAttachments(request.attachments);
      const { attachments, notes } = await prepareZedevedAttachments(files, needs.attachments);
      // Preparing the files may take a while; a cancel in that time stops here, before any member
      // is asked.
      signal.throwIfAborted();
      const onProgress = (progress: CouncilProgress) => {
        // After a cancel the pending members report failures one by one; these are held back. The
        // notes about the files replace those of the progress, which are empty during the run.
        if (!signal.aborted) show({ ...progress, notes });
      };
      const result = await runOrchestratedZedeved(needs, { question, attachments, request, signal, onProgress });
      return show({ ...result, notes: [...notes, ...result.notes], stage: 'done' });
    } catch (error) {
      // The signal is tested first, since a cancel surfaces as an ordinary error. Answers already
      // shown stay, because show only merges the changes.
      return show(signal.aborted ? { stage: 'cancelled' } : { stage: 'failed', error: userFacingError(error) });
    } finally {
      // After the end function a new council may already hold running; an old run must not release
      // that one's lock.
      if (running === controller) running = undefined;
    }
  });
  handle('ZEDEVED_GET', () => council);
  handle('ZEDEVED_CANCEL', () => {
    // Only asks the run to stop. running stays set until the run has wound up, so a new council
    // started at once is still refused as busy.
    running?.abort();
    return { ok: running !== undefined };
  });
  return () => {
    running?.abort();
    // Cleared right away and not left to the run: when the run then winds up, show finds another
    // value here and leaves council at null.
    running = undefined;
    council = null;
  };
}

interface Question {
  readonly question: string;
  readonly attachments: readonly ZedevedAttachment[];
  readonly request: Pick<Request, 'connectorIds' | 'declineScopeId' | 'models'>;
  readonly onProgress: (progress: CouncilProgress) => void;
  readonly signal: AbortSignal;
}

/** With the models that are named, else with the machines of the cluster. */
export async function runOrchestratedZedeved(
  needs: CouncilNeeds,
  { question, attachments, request, onProgress, signal }: Question,
): Promise<CouncilResult> {
  // Filtered once for all seats and for the hint, so both name the same connectors.
  const connectorIds = usableConnectors(needs, request.connectorIds);
  // Any array counts as a choice of models, even an empty one; the cluster is used only when there
  // is no array.
  const seats = Array.isArray(request.models)
    ? seatsOfModels(needs, modelsNamedIn(request.models).slice(0, MAX_MODELS), connectorIds)
    : seatsOfCluster(needs, connectorIds);
  const byId = new Map(seats.map(({ member, ask }) => [member.id, ask]));
  const result = await runZedeved({
    userQuery: await withHint(needs, question, connectorIds, text(request.declineScopeId)),
    attachments,
    members: seats.map(({ member }) => member),
    // A member without a seat would yield an empty text, which the council treats as no answer.
    dispatchToMember: async (member, prompt, stage, until) => byId.get(member.id)?.(prompt, stage, until) ?? '',
    runChairman: (prompt, until) => askChairman(needs, prompt, until),
    onProgress,
    perMemberTimeoutMs: ONESHOT_TIMEOUT_MS,
    signal,
  });
  const { connectors } = needs;
  if (!connectors) return result;
  const shown = async (reply: string) => (await connectors.resolveReplyConnectorCards(reply)).text;
  // Only after the council is over are the texts converted for display. Failed members have no
  // response and pass through as they are.
  return {
    ...result,
    finalAnswer: await shown(result.finalAnswer),
    stage1: await Promise.all(
      result.stage1.map(async (answer) =>
        answer.status === 'ok' ? { ...answer, response: await shown(answer.response) } : answer,
      ),
    ),
  };
}

/** Which tools may help stands in front of the question. */
async function withHint(
  { connectors }: CouncilNeeds,
  question: string,
  enabledIds: readonly string[],
  scope: string,
): Promise<string> {
  if (!connectors) return question;
  try {
    // An empty scope means that nobody's refusals apply, so none are looked up.
    const declinedIds = scope ? connectors.getDeclinedConnectors(scope) : [];
    const { hint } = await connectors.routeMcpHintForTurn(question, { enabledIds, declinedIds, judge: false });
    return hint ? `${hint}\n\n${question}` : question;
  } catch {
    return question; // members can do without
  }
}
