// How a step, or the run itself, puts a card before a person and gets the answer.

import type { TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';

/** A card as whoever asks fills it in; its id stands beside it. */
export type CardFace = Omit<HumanConfirmRequest, 'nodeId' | 'autoReleaseAt' | 'autoReleaseLabel' | 'autoReleaseHeld'>;

export type CardResolver = (answer: boolean | HumanDecision) => void;

export interface CardIo {
  /** Empty until the engine has begun the run. */
  runId(): string;
  /** Run, time and group are added on the way. */
  emitEvent(news: TaskRunNews): void;
  /** `key` is `cardKey(…)`. Gives the function that takes the card away. */
  registerHumanConfirmResolver(key: string, resolver: CardResolver): () => void;
  /** The id for another card of this step, which may have one open. */
  freeCardId?(cardId: string): string;
}

/** `cardId` is a step's id, with "#2" behind it for its second card, or one of the run's own cards. */
export const cardKey = (runId: string, cardId: string): string => `${runId}:${cardId}`;
