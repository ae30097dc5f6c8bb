// Answers whether employees are told which skill fits, and changes it.

import { present, record } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { SkillRoutingStatus } from '../../../bridge/requests/skills.ts';
import type { SkillRouter } from './router.ts';
import { type SkillRoutingSettingsFile, syncRuntimeRoutingJudge } from './settings.ts';
import { routedSkills } from './status.ts';

export interface SkillRoutingNeeds {
  readonly agentHome: () => string;
  readonly library: () => string;
  readonly settings: SkillRoutingSettingsFile;
  readonly skillRouter: Pick<SkillRouter, 'forgetDecisions' | 'warmUp'>;
}

/**
 * Anything but a real boolean means no choice: the text "false" or a 0 leaves the setting as it
 * was.
 */
const choice = (value: unknown) => (typeof value === 'boolean' ? value : undefined);

export function registerSkillRouting({ handle }: Registrar, needs: SkillRoutingNeeds): void {
  const { agentHome, library, settings, skillRouter } = needs;
  // One request both reads and changes: without a valid choice nothing is written and only the
  // status comes back.
  handle('SKILL_ROUTING_STATUS', async (asked): Promise<SkillRoutingStatus> => {
    const { enabled, judge } = record(asked);
    const chosen = present({ enabled: choice(enabled), judge: choice(judge) });
    if (Object.keys(chosen).length > 0) {
      settings.writeSkillRoutingSettings(chosen);
      // Decisions are remembered for ten minutes; those made under the former settings must not
      // outlive them.
      skillRouter.forgetDecisions();
    }
    if (chosen.judge !== undefined) {
      try {
        syncRuntimeRoutingJudge(agentHome(), chosen.judge);
      } catch {
        // What counts is what was saved.
      }
    }
    // Not awaited, so the answer doesn't wait for the index. It comes after the write because
    // warmUp reads whether routing is enabled.
    void skillRouter.warmUp();
    // Read after the write, so a change shows in its own answer.
    return { ...settings.readSkillRoutingSettings(), ...(await routedSkills(library())) };
  });
}
