// What the user adds to a running turn. An agent that says that it takes such texts gets them at once; from an older one we
// wait a little for its receipt. Each text is answered once.

import { CODES } from '../../../../agent/contract.ts';
import { text } from '../../../base/loose.ts';
import type { Frame } from '../protocol/frames.ts';
import { normalizeSteerText } from '../protocol/warnings.ts';
import type { SteerOutcome } from '../session.ts';

const RECEIPT_MS = 5000;
const FIRST_VERSION = [0, 1, 0];
const refusals: readonly unknown[] = [CODES.steerNotApplied, CODES.steerNoActiveTurn];

/** Nothing when the agent doesn't let on. */
export function steerSupportFromReady({ caps, agent_version }: Frame): boolean | undefined {
  const declared = Object(caps).steer;
  if (typeof declared === 'boolean') return declared;
  const version = /^v?(\d{1,6})\.(\d{1,6})\.(\d{1,6})(?!\d)/.exec(text(agent_version))?.slice(1).map(Number);
  if (!version) return undefined;
  const place = version.findIndex((part, index) => part !== FIRST_VERSION[index]);
  return place < 0 || (version[place] ?? 0) > (FIRST_VERSION[place] ?? 0);
}

interface Waiting {
  readonly text: string;
  readonly settle: (outcome: SteerOutcome) => void;
}

export class Steering {
  readonly #write: (type: 'steer' | 'unsteer', text: string) => boolean;
  readonly #waiting = new Set<Waiting>();

  constructor(write: (type: 'steer' | 'unsteer', text: string) => boolean) {
    this.#write = write;
  }

  async steer(given: string, isSupported: boolean | undefined): Promise<SteerOutcome> {
    const steered = normalizeSteerText(given);
    if (steered === '') return 'failed';
    if (isSupported === false) return 'unsupported';
    if (isSupported) return this.#write('steer', steered) ? 'delivered' : 'failed';
    return this.#ask('steer', steered);
  }

  /** False when the agent has read the text, or doesn't say. */
  async takeBack(given: string): Promise<boolean> {
    const outcome = await this.#ask('unsteer', normalizeSteerText(given));
    return outcome === 'no-active-turn' || outcome === 'failed';
  }

  #ask(type: 'steer' | 'unsteer', steered: string): Promise<SteerOutcome> {
    const { promise, resolve } = Promise.withResolvers<SteerOutcome>();
    const timer = setTimeout(() => waiting.settle('unsupported'), RECEIPT_MS);
    const waiting: Waiting = {
      text: steered,
      settle: (outcome) => {
        clearTimeout(timer);
        this.#waiting.delete(waiting);
        resolve(outcome);
      },
    };
    this.#waiting.add(waiting);
    if (!this.#write(type, steered)) waiting.settle('failed');
    return promise;
  }

  /** Finds the receipts among the agent's frames. */
  hear(frame: Frame): void {
    if (this.#waiting.size === 0) return;
    if (frame.type === 'steerApplied') this.#settle(frame.text, 'merged');
    if (frame.type === 'warning' && refusals.includes(frame.code)) this.#settle(frame.text, 'no-active-turn');
    if (frame.type !== 'steerRequeued') return;
    // Several texts may come back as one, each on lines of its own.
    const requeued = `\n${text(frame.text)}\n`;
    for (const waiting of this.#waiting) if (requeued.includes(`\n${waiting.text}\n`)) waiting.settle('delivered');
  }

  endTurn(): void {
    for (const waiting of this.#waiting) waiting.settle('no-active-turn');
  }

  /** Older agents don't repeat the text; then the oldest is meant. */
  #settle(named: unknown, outcome: SteerOutcome): void {
    const receipt = normalizeSteerText(named);
    const [oldest] = this.#waiting;
    const waiting = receipt ? [...this.#waiting].find((one) => one.text === receipt) : oldest;
    waiting?.settle(outcome);
  }
}
