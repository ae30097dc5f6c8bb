// What the window can do about a sentence at the moment. Nothing leads where it can't go.

import { isRecord, list } from '../../../base/loose.ts';
import type { DestinationClass, SmartRouteQuestion } from '../../../bridge/requests/intentRoutes.ts';
import { isReleaseHiddenPath } from '../../../bridge/vocabulary/releaseHidden.ts';
import { type Destination, destinations } from './destinations.ts';

const CLASSES = ['single', 'task', 'page', 'solution'] as const satisfies readonly DestinationClass[];
/** For callers that name none: they know only employees and groups. */
const USUAL: readonly DestinationClass[] = ['single', 'task'];
const MAX_PATHS = 200;
const MAX_PATH_CHARS = 200;
const MAX_ROLLBACKS = 9;

export type SmartRouteOptions = Omit<SmartRouteQuestion, 'userInput'>;

export interface RouteGate {
  readonly classes: ReadonlySet<DestinationClass>;
  /** Of pages and solutions, those that can be entered. */
  readonly places: readonly Destination[];
}

/** What isn't as it should be is left out. */
export function parseSmartRouteOptions(payload: unknown): SmartRouteOptions {
  if (!isRecord(payload)) return {};
  const { accepts, enterable, rollbacks } = payload;
  const isPath = (path: unknown): path is string =>
    typeof path === 'string' && path.startsWith('/') && path.length <= MAX_PATH_CHARS;
  return {
    ...(Array.isArray(accepts) && { accepts: CLASSES.filter((one) => accepts.includes(one)) }),
    ...(Array.isArray(enterable) && { enterable: list(enterable).filter(isPath).slice(0, MAX_PATHS) }),
    ...(Number.isInteger(rollbacks) &&
      Number(rollbacks) > 0 && { rollbacks: Math.min(Number(rollbacks), MAX_ROLLBACKS) }),
  };
}

export function routeGate(
  { accepts = [], enterable = [] }: SmartRouteOptions = {},
  all: readonly Destination[] = destinations(),
): RouteGate {
  const accepted = new Set(accepts.length > 0 ? accepts : USUAL);
  const enterableNow = all.filter(
    ({ path, classId }) =>
      accepted.has(classId) && enterable.includes(path) && !isReleaseHiddenPath(path.split('?', 1)[0]),
  );
  const classes = new Set<DestinationClass>(['single']);
  if (accepted.has('task')) classes.add('task');
  for (const { classId } of enterableNow) classes.add(classId);
  return { classes, places: enterableNow };
}

/** As if all that the window asked for stood open. */
export const openGate = ({ accepts = [] }: SmartRouteOptions, { classes }: RouteGate = routeGate()): RouteGate => ({
  classes: new Set([...classes, ...accepts]),
  places: destinations().filter(({ classId }) => accepts.includes(classId)),
});
