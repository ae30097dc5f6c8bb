// What an employee is told with its task: what the step must not lose sight of, what other steps have found, and the skill that
// fits.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SkillFunnel } from '../../skills/funnel/funnel.ts';
import { buildSkillFunnelHint } from '../../skills/funnel/hint.ts';
import type { SkillRouter } from '../../skills/routing/router.ts';
import type { TurnBlock, TurnScope } from '../../workflow/turns/turnHooks.ts';
import { TASK_ANCHOR_BLOCK_ID } from '../goal/anchor.ts';
import type { ToolMemory } from './toolMemory.ts';

export interface TurnBlockNeeds {
  readonly skillRouter: Pick<SkillRouter, 'nodeSkillHintBlock'>;
  readonly skillFunnel: Pick<SkillFunnel, 'runSkillFunnel'>;
}

const PRIOR_RESULT_CHARS = 200;
const SKILL_PICKS = 2;

/**
 * The blocks keep a fixed order: anchor, earlier results, skill hint. Those with blank content are
 * dropped, so a missing anchor or a search without results adds nothing to the task. Errors of the
 * skill hint are caught in skillHint, but one from the tool memory rejects the whole call.
 */
export async function blocksFor(
  needs: TurnBlockNeeds,
  scope: TurnScope,
  memory: ToolMemory,
  anchor: string | undefined,
): Promise<readonly TurnBlock[]> {
  const blocks = [
    { id: TASK_ANCHOR_BLOCK_ID, content: anchor ?? '' },
    { id: 'run_results', content: priorResults(memory, scope) },
    { id: 'skill_hint', content: await skillHint(needs, scope) },
  ];
  return blocks.filter(({ content }) => content.trim() !== '');
}

function priorResults(memory: ToolMemory, { deliverable, goal, nodeId, nodeName }: TurnScope): string {
  // Name, goal and deliverable, one per line and without the empty ones, go to the memory together
  // with the step's own id.
  const known = memory.priorResults(nodeId, [nodeName, goal, deliverable].filter(Boolean).join('\n'));
  if (known.length === 0) return '';
  const lines = known.map(({ brief, file, summary, toolName }) => {
    // Runs of whitespace become one space before the cut, so each result stays on one line of the
    // list and indentation uses up none of the 200 characters.
    const told = headOf(summary.replaceAll(/\s+/g, ' '), PRIOR_RESULT_CHARS);
    return `- ${toolName} (${brief})${file ? ` → ${file}` : ''}：${told}`;
  });
  return [t('本次运行里其他步骤已经查到的结果，能用就直接用，不必重查：'), ...lines].join('\n');
}

/** A step goes on without a hint, too. */
async function skillHint(
  { skillFunnel, skillRouter }: TurnBlockNeeds,
  { deliverable = '', goal = '', nodeName, prompt, triggerMessage }: TurnScope,
): Promise<string> {
  const task = { nodeName, goal: prompt || goal, deliverable };
  try {
    const block = await skillRouter.nodeSkillHintBlock({ ...task, triggerMessage });
    if (block?.content.trim()) return block.content;
    // The funnel is asked only when the router gives no block or a blank one. Its query lacks
    // triggerMessage, which only the router gets.
    const query = Object.values(task).filter(Boolean).join('\n');
    return buildSkillFunnelHint(
      await skillFunnel.runSkillFunnel(query, { maxPick: SKILL_PICKS, skipMetaLibrary: true }),
    );
  } catch {
    return '';
  }
}
