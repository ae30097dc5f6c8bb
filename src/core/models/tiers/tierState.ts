// Which model serves each tier, and the health checks that say so. Features ask `tierModel`; nothing it does can fail them.
// What a main account chose for the computers of its people stands above the choices made here.

import { isRecord, list, number, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { filled } from '../settings/modelSettings.ts';
import {
  autoAssignTiers,
  MODEL_TIERS,
  type ModelEvalRecord,
  type ModelTier,
  regressionDecision,
  type TierAssignment,
  type TierMapping,
  tierHealthWarning,
} from './rules.ts';

export interface ModelTierState {
  /**
   * The choices made on this computer, even while a team's mapping stands above them.
   */
  readonly mapping: TierMapping;
  readonly evals: readonly ModelEvalRecord[];
  readonly watch?: ModelWatch;
  /** Models are checked by themselves when something about them has changed. */
  readonly autoRegression: boolean;
}

/** What was in use at the last look. */
interface ModelWatch {
  /**
   * Sorted and without duplicates, as detectModelChange stores them.
   */
  readonly models: readonly string[];
  readonly agentVersion?: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface ModelTierNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  /** Whether this computer can call a model that the main account chose. */
  readonly isModelAvailable: (model: string) => boolean;
  readonly now?: () => number;
}

interface TeamTiers {
  /**
   * Nothing means that there is no team choice. An empty mapping is a choice too: then no tier has
   * a model.
   */
  readonly teamMapping: () => TierMapping | undefined;
  readonly onWrite: () => void;
}

interface TierStep {
  readonly id?: string;
  readonly name?: string;
  /**
   * Unknown types, because a step may hold anything; both values are tested before use.
   */
  readonly config?: { readonly model?: unknown; readonly modelTier?: unknown };
}

/** Of each model. */
const MAX_EVALS = 10;

export const isModelTier = (value: unknown): value is ModelTier => MODEL_TIERS.some((tier) => tier === value);

/**
 * Keeps the tier choices and health checks of an account. Changes follow one path: read the state,
 * build a changed copy, and hand it to writeModelTierState, which trims it, stores it and tells
 * the team side. What is stored is always the local mapping; the team's is laid over it only when
 * a model is looked up or shown.
 */
export class ModelTiers {
  readonly #file: AccountFile<ModelTierState>;
  readonly #isAvailable: (model: string) => boolean;
  readonly #now: () => number;
  /**
   * Stands in until configureModelTiers is called, so the methods work before that, with the local
   * choices.
   */
  #team: TeamTiers = { teamMapping: () => undefined, onWrite: () => {} };

  constructor({ scope, isModelAvailable, now = Date.now }: ModelTierNeeds) {
    this.#file = new AccountFile(scope, 'model-tiers.json', parseState);
    this.#isAvailable = isModelAvailable;
    this.#now = now;
  }

  /** `onWrite` hears of every change. */
  configureModelTiers(team: TeamTiers): void {
    this.#team = team;
  }

  readModelTierState(): ModelTierState {
    return this.#file.read();
  }

  /**
   * Returns the state as stored, with the surplus checks already gone, and not the one passed in.
   */
  writeModelTierState(state: ModelTierState): ModelTierState {
    const pruned = { ...state, evals: newestOfEach(state.evals) };
    this.#file.write(pruned);
    try {
      // Comes after the write, so a listener that reads the state finds the new one.
      this.#team.onWrite();
    } catch {
      // It tells others; what is written stays written.
    }
    return pruned;
  }

  /**
   * The primary if it can be used, else the fallback, else nothing; the caller then has to find a
   * model elsewhere.
   */
  tierModel(tier: ModelTier): string | undefined {
    const { a, usable } = this.tierAssignment(tier);
    return [a?.primary, a?.fallback].find((model) => model !== undefined && usable(model));
  }

  /** What to try once after a model of the tier has failed. */
  tierFallbackModel(tier: ModelTier, failed: string | undefined): string | undefined {
    const { a, usable } = this.tierAssignment(tier);
    // When the fallback is what just failed, for instance because tierModel had already chosen it,
    // there is nothing left to try.
    return a?.fallback && a.fallback !== failed && usable(a.fallback) ? a.fallback : undefined;
  }

  /**
   * Gives the assignment together with its test, because the test depends on where the assignment
   * came from. A local choice only has to be non-empty; a team's choice must also be callable on
   * this computer.
   */
  tierAssignment(tier: ModelTier): {
    readonly a: TierAssignment | undefined;
    readonly usable: (model: string) => boolean;
  } {
    const ofTeam = this.#teamMapping();
    if (!ofTeam) return { a: this.readModelTierState().mapping[tier], usable: (model) => model !== '' };
    // The two mappings aren't mixed: a tier that the team left out has no assignment, even if one
    // was made here.
    return { a: ofTeam[tier], usable: (model) => model !== '' && this.#isAvailableHere(model) };
  }

  effectiveTierMapping(): TierMapping {
    return this.#teamMapping() ?? this.readModelTierState().mapping;
  }

  isFromTeam(): boolean {
    return this.#teamMapping() !== undefined;
  }

  /** An empty model is taken away; absent fields stay. */
  setTierAssignment(tier: ModelTier, patch: Pick<TierAssignment, 'primary' | 'fallback' | 'pinned'>): ModelTierState {
    const state = this.readModelTierState();
    // present drops undefined fields, which would otherwise wipe stored ones. Primary and fallback
    // are taken out so that an empty one can be left off: stored a and b with a patch of fallback
    // '' leave just a. lastGood and pinned pass through in others.
    const { primary, fallback, ...others } = { ...state.mapping[tier], ...present(patch) };
    const assignment = {
      ...others,
      ...(primary && { primary }),
      ...(fallback && { fallback }),
      changedAt: this.#now(),
    };
    return this.writeModelTierState({ ...state, mapping: { ...state.mapping, [tier]: assignment } });
  }

  setAutoRegression(autoRegression: boolean): ModelTierState {
    return this.writeModelTierState({ ...this.readModelTierState(), autoRegression });
  }

  /** Tiers whose model got worse go back to the last good one; then the best models take those that nobody pinned. */
  applyEvalResults(records: readonly ModelEvalRecord[]) {
    const state = this.readModelTierState();
    // The new records join before anything is judged, so they count at once. With an empty list
    // the stored checks are simply judged again.
    const evals = [...state.evals, ...records];
    // A copy, so that the state just read stays as it was while tiers are changed in the loop.
    const mapping: Partial<Record<ModelTier, TierAssignment>> = { ...state.mapping };
    const reverted: { readonly tier: ModelTier; readonly to: string; readonly reason: string }[] = [];
    const warnings: string[] = [];
    for (const tier of MODEL_TIERS) {
      // Three outcomes: a revert, a "keep" with a reason, which becomes a warning, and a plain
      // "keep", which leaves no trace.
      const { action, to, reason = '' } = regressionDecision(tier, mapping[tier], evals);
      if (action === 'revert' && to) {
        mapping[tier] = { ...mapping[tier], primary: to, changedAt: this.#now() };
        reverted.push({ tier, to, reason });
      } else if (reason) warnings.push(reason);
    }
    // Must follow the loop. It records the new primary as lastGood, and the loop still needs the
    // old one to go back to.
    const assigned = autoAssignTiers(evals, mapping, undefined, this.#now);
    return { state: this.writeModelTierState({ ...state, evals, mapping: assigned }), reverted, warnings };
  }

  /** What is new since the last look, in one line for people; nothing at the first. */
  detectModelChange(current: { readonly models: readonly string[]; readonly agentVersion?: string }) {
    // The old look is split off, so the state written below carries only the new one.
    const { watch: before, ...state } = this.readModelTierState();
    // Empty names and duplicates go, so they can't show up as new models.
    const models = [...new Set(current.models.filter(Boolean))].sort();
    const watch = present<ModelWatch>({ models, agentVersion: current.agentVersion, at: this.#now() });
    // Written before the first look returns, since it is what the next one compares with.
    this.writeModelTierState({ ...state, watch });
    if (!before) return undefined;
    // Only additions are told: going from a, b to b, c reports c and says nothing of a.
    const added = models.filter((model) => !before.models.includes(model));
    const [from, to] = [before.agentVersion, current.agentVersion];
    // A version counts as changed only when both the old and the new one are known.
    const lines = [
      ...(added.length > 0 ? [t('新用上的模型：{p0}', { p0: added.join(', ') })] : []),
      ...(from && to && from !== to ? [t('agent 从 {p0} 升级到 {p1}', { p0: from, p1: to })] : []),
    ];
    return lines.length > 0 ? lines.join(t('；')) : undefined;
  }

  tierWarningsForWorkflow<Step extends TierStep>(
    nodes: readonly Step[],
    modelForNode: (node: Step) => string | undefined,
  ): readonly string[] {
    const { evals } = this.readModelTierState();
    const mapping = this.effectiveTierMapping();
    const warnings = nodes.flatMap((node) => {
      const tier = node.config?.modelTier;
      // Steps that name no valid tier are passed over, as there is nothing to measure them by.
      if (!isModelTier(tier)) return [];
      // The step's own model goes first, then the one that serves its tier, and modelForNode is
      // asked last.
      const model = text(node.config?.model) || this.tierModel(tier) || modelForNode(node);
      const warning = tierHealthWarning(tier, model, evals, mapping);
      return warning ? [t('「{p0}」{p1}', { p0: node.name || node.id || '', p1: warning })] : [];
    });
    // Two steps of the same name with the same trouble give one line.
    return [...new Set(warnings)];
  }

  /**
   * Asked anew on each use, so a change in the team's choice holds from the next call on.
   */
  #teamMapping(): TierMapping | undefined {
    try {
      return this.#team.teamMapping();
    } catch {
      return undefined; // then the choices made here hold
    }
  }

  /**
   * Used for a team's models only; local choices aren't tested this way.
   */
  #isAvailableHere(model: string): boolean {
    try {
      return this.#isAvailable(model);
    } catch {
      return true; // whether it answers, the call will show
    }
  }
}

/**
 * Counts per model, so one that is checked often can't push out the checks of another: of twelve
 * checks the two oldest go, and a model with two keeps both.
 */
const newestOfEach = (evals: readonly ModelEvalRecord[]): readonly ModelEvalRecord[] =>
  [...Map.groupBy(evals, ({ model }) => model).values()].flatMap((ofModel) =>
    ofModel.toSorted((one, other) => other.at - one.at).slice(0, MAX_EVALS),
  );

/**
 * Reads the stored value field by field and drops what doesn't fit instead of failing. Only the
 * known tiers are looked up, so other keys vanish at the next write. Without a valid watch the
 * next look counts as the first.
 */
function parseState(stored: unknown): ModelTierState {
  const { mapping, evals, watch, autoRegression } = record(stored);
  const assignments = MODEL_TIERS.flatMap((tier) => {
    const assignment = record(mapping)[tier];
    return isRecord(assignment) ? [[tier, parseAssignment(assignment)] as const] : [];
  });
  return {
    mapping: Object.fromEntries(assignments),
    evals: list(evals).map(parseEval),
    ...(isRecord(watch) && { watch: parseWatch(watch) }),
    autoRegression: autoRegression === true,
  };
}

/**
 * A field of the wrong type is lost alone; the rest of the assignment stays.
 */
const parseAssignment = ({ primary, fallback, lastGood, pinned, changedAt }: Readonly<Record<string, unknown>>) =>
  present<TierAssignment>({
    primary: filled(primary),
    fallback: filled(fallback),
    lastGood: filled(lastGood),
    pinned: typeof pinned === 'boolean' ? pinned : undefined,
    changedAt: typeof changedAt === 'number' ? changedAt : undefined,
  });

function parseEval(stored: unknown): ModelEvalRecord {
  const { model, at, scores, latencyMs, costPer1kTokens, reason } = record(stored);
  // A score that isn't a number is left out and not read as 0, so it counts as not measured and
  // doesn't pull down the mean of a tier.
  const numbers = Object.entries(record(scores)).filter(([, score]) => typeof score === 'number');
  return present<ModelEvalRecord>({
    model: text(model),
    at: number(at),
    scores: Object.fromEntries(numbers),
    latencyMs: typeof latencyMs === 'number' ? latencyMs : undefined,
    costPer1kTokens: typeof costPer1kTokens === 'number' ? costPer1kTokens : undefined,
    reason: filled(reason),
  });
}

/**
 * Names that come out empty are dropped, so the list compares with the one that detectModelChange
 * builds.
 */
const parseWatch = ({ models, agentVersion, at }: Readonly<Record<string, unknown>>) =>
  present<ModelWatch>({
    models: list(models)
      .map((model) => text(model))
      .filter(Boolean),
    agentVersion: filled(agentVersion),
    at: number(at),
  });
