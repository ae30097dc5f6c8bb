// Connectors that don't start are left alone for a while, by all agents: people would wait for them again and again. The
// desktop shows why, and takes a connector off the list when its settings change.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, number, record, text } from '../../src/base/loose.ts';
import { CONNECTOR_FILES, type ParkedConnectors } from '../contract.ts';

type Parked = ParkedConnectors['servers'][string];
export type Failure = Pick<Parked, 'kind' | 'reason' | 'error_type'> & {
  /** Another try would end the same way. */
  readonly isCertain: boolean;
};

const TRIES = 3;
const FIRST_PAUSE_S = 5 * 60;
const LONGEST_PAUSE_S = 6 * 60 * 60;
const MAX_REASON = 500;

const secondsNow = () => Date.now() / 1000;

/** Why, while it is left alone. */
export function parkedReason(home: string, id: string): string | undefined {
  const parked = record(readParked(home)[id]);
  return number(parked.until) > secondsNow() ? text(parked.reason, 'It failed again and again') : undefined;
}

/** The first failures only count. */
export function noteFailure(home: string, id: string, { isCertain, reason, ...failure }: Failure): void {
  const servers = readParked(home);
  const count = number(record(servers[id]).count) + 1;
  const rounds = isCertain ? count - 1 : count - TRIES;
  const pause = rounds < 0 ? 0 : Math.min(FIRST_PAUSE_S * 2 ** rounds, LONGEST_PAUSE_S);
  const parked = { ...failure, reason: reason.slice(0, MAX_REASON), count, until: secondsNow() + pause };
  writeParked(home, { ...servers, [id]: parked });
}

export function noteStart(home: string, id: string): void {
  const { [id]: parked, ...others } = readParked(home);
  if (parked) writeParked(home, others);
}

function readParked(home: string): ParkedConnectors['servers'] {
  try {
    const stored = jsonIn(readFileSync(join(home, CONNECTOR_FILES.parked), 'utf8'));
    return record(record(stored).servers) as ParkedConnectors['servers'];
  } catch {
    return {}; // none has failed yet
  }
}

function writeParked(home: string, servers: ParkedConnectors['servers']): void {
  try {
    writeJsonAtomic(join(home, CONNECTOR_FILES.parked), { version: 1, servers } satisfies ParkedConnectors);
  } catch (error) {
    console.error(`Can't note which connectors failed: ${error}`);
  }
}
