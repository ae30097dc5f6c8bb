// What a run goes on with of an earlier one, or of itself before a restart.

import { list, number, record } from '../../../base/loose.ts';
import { isGovState } from '../../workflow/governanceState.ts';
import type { GovState, KnownResult } from './state.ts';

export interface AdoptOptions {
  readonly completedNodes: readonly string[];
  /** Steps that are done again. */
  readonly redo?: readonly string[] | undefined;
  /** Of these, the one that goes on where it stopped. */
  readonly continueNode?: string | undefined;
  /** The run goes on under its own id, for example after a restart. */
  readonly sameRun: boolean;
}

export const freshState = (): GovState => ({
  v: 1,
  ...{ verdicts: {}, meters: {}, snapshots: {}, flags: [], acceptanceReruns: {}, lastAcceptance: {} },
  toolMemory: { count: 0, entries: [] },
  runBudget: { grantedMs: 0, usedMs: 0 },
});

/** Nothing where nothing readable was kept. */
export function carriedState(stored: unknown, options: Omit<AdoptOptions, 'completedNodes'>): GovState | undefined {
  if (!isGovState(stored)) return undefined;
  const state = { ...freshState(), ...(structuredClone(stored) as unknown as GovState) };
  const { count, entries } = record(stored.toolMemory);
  state.toolMemory = {
    count: number(count),
    entries: list(entries).filter((entry): entry is KnownResult => typeof record(entry).key === 'string'),
  };
  return options.sameRun ? state : begunAnew(state, new Set(options.redo), options.continueNode);
}

/** The folder of the run before isn't this run's. */
function begunAnew(state: GovState, redo: ReadonlySet<string>, continueNode: string | undefined): GovState {
  const { flags, lastAcceptance, priorAcceptance, spend } = state;
  const kept = <Entry>(entries: Readonly<Record<string, Entry>>, isKept = (id: string) => !redo.has(id)) =>
    Object.fromEntries(Object.entries(entries).filter(([id]) => isKept(id)));
  const verdicts = Object.entries(kept(state.verdicts)).map(([id, { files: _, ...verdict }]) => [id, verdict] as const);
  return {
    ...state,
    verdicts: Object.fromEntries(verdicts),
    meters: kept(state.meters),
    flags: flags.filter(({ nodeId }) => !redo.has(nodeId)),
    lastAcceptance: kept(lastAcceptance),
    priorAcceptance: kept({ ...priorAcceptance, ...lastAcceptance }, (id) => redo.has(id)),
    acceptanceReruns: kept(state.acceptanceReruns, (id) => !redo.has(id) || id === continueNode),
    snapshots: {},
    runBudget: { grantedMs: 0, usedMs: 0 },
    ...(spend && continueNode === undefined && { spend: unspent(spend) }),
  };
}

const unspent = (spend: NonNullable<GovState['spend']>): GovState['spend'] =>
  'limitOrvel' in spend ? { ...spend, usedOrvel: 0, grants: 0 } : { ...spend, usedTokens: 0, grants: 0 };
