// Finds the skill that fits: for a turn of a chat, for a step of a workflow, and for whoever asks what could help.

import { resolveAgentPython } from '../../core/engines/launch/python.ts';
import { readDisabledSkills } from '../../core/models/agentHome/disabledSkills.ts';
import { findDirectHint } from '../../features/skills/funnel/directHint.ts';
import { SkillFunnel } from '../../features/skills/funnel/funnel.ts';
import { LiveIndex } from '../../features/skills/funnel/liveIndex.ts';
import { OwnSkills } from '../../features/skills/funnel/ownSkills.ts';
import type { MarketSkill } from '../../features/skills/funnel/pool.ts';
import { ShippedSkills } from '../../features/skills/funnel/shippedSkills.ts';
import { libraryFolder, ownSkillsFolder, type SkillLibrary } from '../../features/skills/library/installed.ts';
import type { RoutingEvents } from '../../features/skills/routing/events.ts';
import { registerSkillRouting } from '../../features/skills/routing/register.ts';
import { SkillRouter } from '../../features/skills/routing/router.ts';
import { SkillRoutingSettingsFile } from '../../features/skills/routing/settings.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** The start has enough to do. */
const WARM_UP_AFTER_MS = 5000;

export interface SkillFindingNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope'> {
  readonly agentHome: () => string;
  readonly skillLibrary: SkillLibrary;
  readonly skillEvents: RoutingEvents;
  /** What the market offered last: the same list until it was fetched again. */
  readonly marketSkills?: () => readonly MarketSkill[];
}

/**
 * One list for the whole module: a new `[]` at each call would break the promise that the list
 * stays the same until it is fetched again.
 */
const noMarket: readonly MarketSkill[] = [];

export function openSkillFinding(needs: SkillFindingNeeds) {
  const { agentHome, desktop, handlers, marketSkills, scope, skillEvents, skillLibrary } = needs;
  const { installation } = desktop;
  // A function, like the one below it: folder and disabled skills are worked out at each call, so
  // a change after the start is noticed.
  const library = () => libraryFolder(scope);
  const disabledSkills = () => readDisabledSkills(agentHome());
  const settings = new SkillRoutingSettingsFile(scope);
  const ownSkills = new OwnSkills(() => ownSkillsFolder(scope));
  const shippedSkills = new ShippedSkills({ installation, library, python: () => resolveAgentPython(installation) });
  // The router, the direct hint, the index and the funnel all get these same objects. Settings or
  // skills held by one of them are therefore not a second copy beside the others.
  const around = {
    library,
    settings,
    ownSkills,
    shippedSkills,
    disabledSkills,
    // Wrapped in an arrow function so that the method keeps its `this` when it is called through
    // `around`.
    exclusions: () => shippedSkills.exclusions(),
  };
  const skillRouter = new SkillRouter({
    ...around,
    events: skillEvents,
    // The disabled skills are read for each request, so one switched off a moment ago is already
    // left out. When nothing fits, the hint is an empty string, not undefined.
    buildSkillHint: async (request) => (await findDirectHint(around, request, new Set(disabledSkills())))?.hint ?? '',
  });
  const liveIndex = new LiveIndex({ ...around, skills: skillLibrary, marketSkills: marketSkills ?? (() => noMarket) });
  registerSkillRouting(handlers, { agentHome, library, settings, skillRouter });
  // Nobody waits for the warm-up, and `unref` keeps the pending timer from holding the process
  // open.
  setTimeout(() => void skillRouter.warmUp(), WARM_UP_AFTER_MS).unref();
  return {
    skillRouter,
    skillRoutingSettings: settings,
    skillFunnel: new SkillFunnel({ ...around, liveIndex }),
    // Empties the index that the funnel above was given; the router is not touched by it.
    clearSkillFunnelCache: () => liveIndex.clearSkillFunnelCache(),
  };
}
