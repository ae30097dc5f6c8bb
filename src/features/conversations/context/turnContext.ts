// Gathers for an agent's session what each of its turns carries beside the message. A piece of the surroundings that can't
// be had is left out; the rules of a turn never are: without them it fails.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, number, present, record, text } from '../../../base/loose.ts';
import { getLocale } from '../../../base/texts/translate.ts';
import type { CompanyRules } from '../../../core/accounts/companyRules.ts';
import type { TurnOptions } from '../../../core/engines/protocol/turnFields.ts';
import type { TurnAssembly, TurnContext } from '../../../core/engines/turnAssembly.ts';
import type { Lineage } from '../lineage.ts';
import type { OutputCaps } from '../settings/outputCap.ts';
import type { ResolveTurnRuntimeOptions, TurnRuntimeOptions } from '../settings/turnOptions.ts';
import type { ComingTurns } from './comingTurns.ts';
import type { ConversationHooks } from './hooks.ts';
import type { HeldBackFile, Instructions } from './instructions.ts';
import { buildLayer2Tail, buildTurnContextSections, type Surroundings } from './sections.ts';

/** What a client with a person before it can answer. */
const INTERACTIVE_CLIENT_CAPABILITIES = ['clarify', 'elicitation', 'goal_turns'];

/**
 * Each need is narrowed to the one method used here, so a plain object with that method will do in
 * its place.
 */
export interface TurnContextNeeds {
  readonly resolveTurnRuntimeOptions: ResolveTurnRuntimeOptions;
  readonly comingTurns: Pick<ComingTurns, 'turnFields'>;
  readonly instructions: Pick<Instructions, 'readProjectInstructions'>;
  readonly hooks: Pick<ConversationHooks, 'sessionStartContext'>;
  readonly lineage: Pick<Lineage, 'isWorktreeEnabled'>;
  readonly outputCaps: Pick<OutputCaps, 'outputCapFor'>;
  /** Told before each turn that goes without them. */
  readonly onInstructionsHeldBack?: (conversationId: string, files: readonly HeldBackFile[]) => void;
  readonly company: Pick<CompanyRules, 'decisionOn'>;
  readonly log: Log;
  /**
   * The clock; the system time is used when it is left out.
   */
  readonly now?: () => Date;
}

/**
 * Keeps nothing between calls: options, surroundings and limits are gathered anew for each turn,
 * so a changed setting or instruction file counts from the next one. Both forms of the
 * surroundings come from surroundingsOf and thus start from the same values.
 */
export function conversationTurnContext(needs: TurnContextNeeds): TurnContext {
  const { resolveTurnRuntimeOptions, comingTurns, instructions, hooks, lineage, outputCaps, log } = needs;

  // Turns a failed read into undefined and a warning in the log. It catches only what is thrown
  // while read runs; the rejection of a returned promise would slip through, so readers have to be
  // synchronous.
  const orNothing = <Piece>(read: () => Piece): Piece | undefined => {
    try {
      return read();
    } catch (error) {
      log.warn('conversations', `A turn goes without a piece of its context: ${messageOf(error)}`);
      return undefined;
    }
  };

  // Project instructions are looked for only when the turn has a working directory. The locale is
  // that of the replies if one is set, else that of the interface.
  const surroundingsOf = (
    { conversationId = '', workingDirectory, responseLocale }: TurnAssembly,
    { mode, modeDirective }: TurnRuntimeOptions,
  ): Surroundings => ({
    now: needs.now?.() ?? new Date(),
    mode,
    modeDirective,
    workingDirectory,
    locale: responseLocale ?? getLocale(),
    responseLocale,
    projectInstructions: workingDirectory
      ? orNothing(() => instructions.readProjectInstructions(workingDirectory))
      : undefined,
    enterpriseInstructions: orNothing(() => text(needs.company.decisionOn('instructions').value)) ?? '',
    sessionStartContext: hooks.sessionStartContext(conversationId),
  });

  return {
    buildTurnFields(turn) {
      // Not wrapped in orNothing: a turn whose options can't be resolved fails here, before
      // anything else is gathered.
      const options = resolveTurnRuntimeOptions(turn);
      // For a plain completion this stays undefined, and with it the held-back files and the
      // context sections below. The options and limits still apply.
      const surroundings = turn.plainCompletion ? undefined : surroundingsOf(turn, options);
      const heldBack = surroundings?.projectInstructions?.heldBack ?? [];
      // A turn without a conversation id has nobody to report to, so its held-back files go
      // untold.
      if (turn.conversationId && heldBack.length > 0) needs.onInstructionsHeldBack?.(turn.conversationId, heldBack);
      // Later entries win, so the order is a ranking: runtime options, then what was settled for
      // the coming turn, then the caller's limits, then the three fields set here. With
      // maxIterations 30 in the options and 40 from governance, the turn gets 40.
      return present<TurnOptions>({
        ...options,
        ...comingTurns.turnFields(turn.sessionId, turn.conversationId),
        ...governanceOf(turn),
        maxOutputTokens: outputCaps.outputCapFor(turn.sessionId, turn.model),
        contextSections: surroundings && buildTurnContextSections(surroundings),
        clientCapabilities: turn.interactive ? INTERACTIVE_CLIENT_CAPABILITIES : undefined,
      });
    },

    buildLayer2Tail(turn, granularity) {
      // Returns before the options are resolved and any instructions are read, as none of it would
      // be used.
      if (turn.plainCompletion) return '';
      return buildLayer2Tail(surroundingsOf(turn, resolveTurnRuntimeOptions(turn)), granularity);
    },

    isWorktreeEnabled: (conversationId) => lineage.isWorktreeEnabled(conversationId),
  };
}

/** The limits that the caller sets for each turn anew. */
function governanceOf({ governanceFields, extraWritableRoots = [] }: TurnAssembly): TurnOptions {
  // The function is optional, but if it is there and throws, the error passes through and the turn
  // fails. Catching it here would let a turn start without its limits.
  const fields = record(governanceFields?.());
  // Trimming serves only the test for blanks; entries that stay are passed on unchanged. Thus
  // ['/data', ' '] becomes ['/data'].
  const texts = (value: unknown) => list(value).filter((entry) => text(entry).trim() !== '') as string[];
  // A limit of 0 becomes undefined and so counts as not set, not as "none allowed". For
  // externalActions, any value but 'ask' is dropped.
  return present({
    maxIterations: number(fields.maxIterations) || undefined,
    maxToolCalls: number(fields.maxToolCalls) || undefined,
    preferredTools: texts(fields.preferredTools),
    externalActions: fields.externalActions === 'ask' ? 'ask' : undefined,
    writableRoots: [...extraWritableRoots, ...texts(fields.extraWritableRoots)],
  });
}
