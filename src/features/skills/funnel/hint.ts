// The recommended skills as an employee reads them.

import { brandNames } from '../../../base/brand/current.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import type { SkillFunnelResult } from './funnel.ts';

/**
 * Turns the outcome of the funnel into the text block that goes to the employee. A direct hint
 * replaces the whole block; otherwise the picks are split into installed skills and those of the
 * market, and each group that isn't empty gets its list followed by its own guidance. Installed
 * skills are listed by name for opening them, the others by id first, because the request line
 * must repeat that id exactly.
 */
const SUMMARY_LENGTH = 120;
const LINE_LENGTH = 1000;

/** Empty when there is nothing to recommend. */
export function buildSkillFunnelHint({ directHint, picks }: Pick<SkillFunnelResult, 'directHint' | 'picks'>): string {
  // Returned as it stands, without the surrounding tags, and the picks aren't looked at.
  if (directHint) return directHint;
  if (picks.length === 0) return '';
  const product = brandNames().shortName;
  const installed = picks.filter(({ item }) => item.installed);
  const market = picks.filter(({ item }) => !item.installed);
  const lines = ['<skill_recommendations>'];
  if (installed.length > 0) {
    lines.push(
      `Relevant installed skills in ${product}:`,
      ...installed.map(({ item: { name, title, summary, skillPath }, matchedTrigger }) => {
        const place = skillPath ? ` | path: ${skillPath}` : '';
        const matched = matchedTrigger ? ` | matched: ${matchedTrigger}` : '';
        // The summary is shortened before the line is put together, so a long one can't push the
        // path and the matched trigger past the line limit.
        return plain(`- ${name} (${title}): ${summary.slice(0, SUMMARY_LENGTH)}${place}${matched}`);
      }),
      `Guidance for installed skills: When relevant, call \`skill_view("<name>")\` (or \`read_file\` on its path) first and follow its workflow. If \`skill_view\` reports \`setup_needed: true\` (missing env vars/commands), do NOT ask the user to paste API keys into chat — briefly explain what is missing and let ${product} show its secure setup form. Ignore if not applicable.`,
    );
  }
  if (market.length > 0) {
    lines.push(
      `Relevant skills available in ${product} Skill Marketplace (NOT yet installed):`,
      ...market.map(({ item: { id, name, summary } }) =>
        plain(`- ${id} (${name}) [available_in_marketplace_needs_install]: ${summary.slice(0, SUMMARY_LENGTH)}`),
      ),
      `Guidance for marketplace skills: Use built-in capabilities or installed skills if they already solve the task well. ONLY when a marketplace skill above is genuinely needed (or the user asks to install it), explain briefly why it helps and end your reply with a standalone line \`[[skill-request: <id>]]\` (exact id from above). ${product} will ask the user to confirm installation (with security scan) and continue automatically.`,
    );
  }
  return [...lines, '</skill_recommendations>'].join('\n');
}

/**
 * Both kinds of entry pass through here because they carry text from skill files or the market.
 * The fixed guidance doesn't.
 */
const plain = (line: string) => neutralLine(line, LINE_LENGTH);
