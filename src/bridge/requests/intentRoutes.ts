// Where something leads that people write before they have chosen anybody: to an employee, a group, a place.

export interface IntentRouteRequests {
  /** An employee or a group, after a model has thought about it for as long as it takes. */
  INTENT_ROUTE: { asks: { readonly userInput: string }; gets: IntentRoute };
  /** The same at once, and places too. */
  INTENT_ROUTE_SMART: { asks: SmartRouteQuestion; gets: SmartRoute };
  /** The guess was wrong. False when nobody knows of it any more. */
  INTENT_ROUTE_OVERRIDE: {
    asks: { readonly decisionId: string; readonly changedTo: string };
    gets: { readonly ok: boolean };
  };
}

/** One employee, several in a group, a place of the window, a solution's place. */
export type DestinationClass = 'single' | 'task' | 'page' | 'solution';

export interface SmartRouteQuestion {
  readonly userInput: string;
  /** What the window can do about it. */
  readonly accepts?: readonly DestinationClass[];
  /** The places that it can open now. */
  readonly enterable?: readonly string[];
  /** How many guesses in a row were wrong. */
  readonly rollbacks?: number;
}

export interface RouteTarget {
  /** A place's address. */
  readonly path: string;
  readonly name: string;
  /** It was only named: nothing is left to say there. */
  readonly bare?: true;
}

export interface IntentRoute {
  /** "ambiguous" is a model's word for not knowing. */
  readonly kind: DestinationClass | 'ambiguous';
  /** The employees' ids; none for places. */
  readonly members: readonly string[];
  /** For people; may be empty. */
  readonly reason: string;
  readonly taskName?: string;
  readonly departmentId?: string;
  /** Where it leads, or for employees the place where such work belongs. It may not be there yet. */
  readonly target?: RouteTarget;
}

export interface SmartRoute extends IntentRoute {
  readonly kind: DestinationClass;
  readonly decidedBy: 'rule' | 'semantic' | 'model' | 'fallback';
  /** One employee got it, but it may be work for several. */
  readonly nearTask?: true;
  /** By which `INTENT_ROUTE_OVERRIDE` knows it. */
  readonly decisionId?: string;
}
