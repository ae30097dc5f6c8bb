// Who summarises the older part of a conversation: the model that the settings name for it, or else the chat's own.

import { record, text } from '../../src/base/loose.ts';
import type { FailureKind, Usage } from '../contract.ts';
import { mayReadConversation } from '../data/heldData.ts';
import { SUMMARY_INSTRUCTIONS } from '../memory/history.ts';
import { askModel } from '../model/ask.ts';
import { type Endpoint, endpointFor } from '../model/endpoint.ts';
import { ModelError } from '../model/failure.ts';
import type { Reply } from '../model/message.ts';
import { patientReply } from './patience.ts';
import type { RunningTurn } from './runningTurn.ts';

/** With these the chat's own model can't answer either: the history stays as it is until it can. */
const passing = new Set<FailureKind>([
  'network',
  'server_overloaded',
  'quota_exhausted',
  'unauthorized',
  'model_not_found',
]);

export class Summariser {
  readonly #turn: RunningTurn;
  readonly #own: Endpoint;
  readonly #other: Endpoint | undefined;
  readonly #count: (usage: Usage, model: string) => void;

  constructor(turn: RunningTurn, own: Endpoint, count: (usage: Usage, model: string) => void) {
    const { provider, model } = record(record(turn.home.config.auxiliary).compression);
    const wanted = { provider: provider === 'main' ? '' : text(provider), model: text(model) };
    const chosen = wanted.model ? endpointFor(wanted, turn.home) : undefined;
    this.#turn = turn;
    this.#own = own;
    this.#other = chosen?.model === own.model && chosen.baseUrl === own.baseUrl ? undefined : chosen;
    this.#count = count;
  }

  /** How much each of them reads at once. */
  get tokens(): number {
    return Math.min(this.#own.contextTokens, this.#other?.contextTokens ?? Number.POSITIVE_INFINITY);
  }

  /** Nothing when no model gives a whole summary: half of one would take the place of what was said. */
  readonly summarise = async (conversation: string): Promise<string> => {
    const { id, desk, employee, home } = this.#turn;
    const request = { system: SUMMARY_INSTRUCTIONS, messages: [{ role: 'user', content: conversation } as const] };
    const reader = { home: employee.home, variables: home.variables };
    const other = mayReadConversation(employee.session, reader, this.#other) ? this.#other : undefined;
    const listenTo = ({ model }: Endpoint) => ({ onText() {}, onSpent: (usage: Usage) => this.#count(usage, model) });
    const summary =
      other && (await this.#wholeOf(other, askModel(other, request, listenTo(other), desk.signal), () => false));
    if (summary) return summary;
    const own = this.#own;
    return this.#wholeOf(own, patientReply(own, request, desk, id, listenTo(own)), ({ kind }) => passing.has(kind));
  };

  async #wholeOf(
    { model }: Endpoint,
    asked: Promise<Reply>,
    isFatal: (failure: ModelError['failure']) => boolean,
  ): Promise<string> {
    try {
      const { content, ending, usage } = await asked;
      this.#count(usage, model);
      return ending === 'whole' ? content.trim() : '';
    } catch (error) {
      if (!(error instanceof ModelError) || isFatal(error.failure)) throw error;
      return '';
    }
  }
}
