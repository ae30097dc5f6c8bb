// Two runs beside each other: which steps got other input, gave other results or other numbers, and what they took.

import { isDeepStrictEqual } from 'node:util';
import { inCny, type RunTrace, type TracedAttempt, type TracedNode } from '../../../core/telemetry/traces/runTrace.ts';
import { durationOf, isWork, tokensOf } from './figures.ts';

type RunHead = Pick<RunTrace, 'runId' | 'status' | 'startedAt'>;

export interface RunComparison {
  readonly a: RunHead;
  readonly b: RunHead;
  readonly sameWorkflow: boolean;
  /** In the order of run a; those that it lacks come last. */
  readonly nodes: readonly ComparedNode[];
  /**
   * Ids of steps that the other run lacks. They stand in `nodes` too, with `inA` or `inB` false.
   */
  readonly onlyInA: readonly string[];
  readonly onlyInB: readonly string[];
  /**
   * Taken from the runs' own totals, not added up from `nodes`, so the two need not agree:
   * durations of steps that ran side by side add up there, but not in the length of a run.
   */
  readonly totals: Both<'tokens'> & Both<'cost'> & Both<'duration'>;
}

type Both<Name extends string> = { readonly [Field in `${Name}${'A' | 'B'}`]: number };

export interface ComparedNode extends Both<'tokens'>, Both<'cost'>, Both<'duration'> {
  readonly nodeId: string;
  readonly name: string;
  readonly inA: boolean;
  readonly inB: boolean;
  /**
   * Of the last attempt; left out when the run has none at this step.
   */
  readonly statusA?: TracedAttempt['status'];
  readonly statusB?: TracedAttempt['status'];
  /** Names of variables. */
  readonly inputChanged: readonly string[];
  /**
   * False when one of the runs lacks the step, as `inputChanged` is empty then.
   */
  readonly outputChanged: boolean;
  /**
   * In the order of the output and with repetitions, cut off after `MAX_NUMBERS`.
   */
  readonly numbersOnlyA: readonly number[];
  readonly numbersOnlyB: readonly number[];
}

const MAX_NUMBERS = 20;

/** What all attempts at a step took together. */
export function sumNode(node: TracedNode | undefined) {
  const sum = { tokens: 0, cost: 0, duration: 0 };
  for (const attempt of node?.attempts ?? []) {
    // Defaults are filled in from left to right, so the duration can build on `completedAt`.
    // Started at 1000 and completed at 4000 without a `durationMs` gives 3000; without a
    // completion either, the attempt adds 0.
    const { costCny = 0, startedAt, completedAt = startedAt, durationMs = completedAt - startedAt } = attempt;
    sum.tokens += tokensOf(attempt);
    sum.cost += costCny;
    sum.duration += durationMs;
  }
  return { ...sum, cost: inCny(sum.cost) };
}

export function compareRunTraces(a: RunTrace, b: RunTrace): RunComparison {
  // The merged object serves for its keys alone: each id once, whichever run has it.
  const ids = Object.keys({ ...a.nodes, ...b.nodes }).filter((id) => {
    const node = a.nodes[id] ?? b.nodes[id];
    return node && isWork(node);
  });
  // The start of the last attempt counts, so a step that was done again moves back. Steps without
  // an attempt in a get Infinity; subtracting two of those would give NaN, which is why the sort
  // below compares with < and > instead.
  const placeInA = (id: string) => a.nodes[id]?.attempts.at(-1)?.startedAt ?? Infinity;
  const ordered = ids.toSorted((one, other) =>
    placeInA(one) < placeInA(other) ? -1 : Number(placeInA(one) > placeInA(other)),
  );
  return {
    a: headOf(a),
    b: headOf(b),
    sameWorkflow: a.workflowId === b.workflowId,
    nodes: ordered.map((id) => compareNode(id, a.nodes[id], b.nodes[id])),
    onlyInA: ids.filter((id) => !b.nodes[id]),
    onlyInB: ids.filter((id) => !a.nodes[id]),
    totals: {
      ...{ tokensA: tokensOf(a.totals), tokensB: tokensOf(b.totals) },
      ...{ costA: a.totals.costCny, costB: b.totals.costCny },
      ...{ durationA: durationOf(a) ?? 0, durationB: durationOf(b) ?? 0 },
    },
  };
}

const headOf = ({ runId, status, startedAt }: RunTrace): RunHead => ({ runId, status, startedAt });

/**
 * Status, input and output are those of the last attempts, while tokens, cost and duration cover
 * all attempts.
 */
function compareNode(nodeId: string, a: TracedNode | undefined, b: TracedNode | undefined): ComparedNode {
  const [lastA, lastB] = [a?.attempts.at(-1), b?.attempts.at(-1)];
  const [sumA, sumB] = [sumNode(a), sumNode(b)];
  // A missing output counts as an empty text, so the two don't differ from each other.
  const [outputA, outputB] = [lastA?.output ?? '', lastB?.output ?? ''];
  const [numbersA, numbersB] = [numbersIn(outputA), numbersIn(outputB)];
  return {
    nodeId,
    name: a?.name ?? b?.name ?? nodeId,
    inA: a !== undefined,
    inB: b !== undefined,
    ...(lastA && { statusA: lastA.status }),
    ...(lastB && { statusB: lastB.status }),
    inputChanged: a && b ? changedNames(lastA?.variables, lastB?.variables) : [],
    outputChanged: a !== undefined && b !== undefined && !isDeepStrictEqual(outputA, outputB),
    numbersOnlyA: without(numbersA, numbersB).slice(0, MAX_NUMBERS),
    numbersOnlyB: without(numbersB, numbersA).slice(0, MAX_NUMBERS),
    ...{ tokensA: sumA.tokens, tokensB: sumB.tokens, costA: sumA.cost, costB: sumB.cost },
    ...{ durationA: sumA.duration, durationB: sumB.duration },
  };
}

/**
 * A variable that just one side has counts as changed, unless its value there is undefined.
 */
const changedNames = (a: TracedAttempt['variables'] = {}, b: TracedAttempt['variables'] = {}): string[] =>
  Object.keys({ ...a, ...b })
    .filter((name) => !isDeepStrictEqual(a[name], b[name]))
    .sort();

/** Numbers as they are written for people, with commas between thousands. */
function numbersIn(output: unknown): number[] {
  const written = typeof output === 'string' ? output : (JSON.stringify(output) ?? '');
  // Digits inside a word, as in "v2", don't count, and a hyphen after a digit or letter is no
  // minus: "2024-05" gives 2024 and 5, "-1,234.50" gives -1234.5.
  const found = written.match(/(?<!\w)-?\d+(?:,\d{3})*(?:\.\d+)?/g) ?? [];
  return found.map((number) => Number(number.replaceAll(',', '')));
}

/** Each number as often as it stands more often here than there. */
function without(here: readonly number[], there: readonly number[]): number[] {
  // How many of each number are still to be paired off. With 5, 5, 7 here and one 5 there, the
  // first 5 uses up the count and drops out; the second 5 and the 7 stay.
  const left = new Map<number, number>();
  for (const number of there) left.set(number, (left.get(number) ?? 0) + 1);
  return here.filter((number) => {
    const count = left.get(number) ?? 0;
    left.set(number, count - 1);
    return count <= 0;
  });
}
