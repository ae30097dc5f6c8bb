// All that is searched for in the text of a skill.

import { lookAlikeNames } from './lookAlikes.ts';
import { unescapedText } from './plainText.ts';
import { createRuleScanner, lineAt, type SkillScanHit } from './ruleScanner.ts';
import { skillRules } from './rules/table.ts';

const findByRules = createRuleScanner(skillRules);

export function scanText(text: string, file: string): SkillScanHit[] {
  const hits = findByRules(text, file);
  // Look-alike letters are told from others only as they are written.
  for (const reading of [text, unescapedText(text)]) {
    const [place] = lookAlikeNames(reading);
    if (place !== undefined) return [...hits, { rule: 'look-alike-name', file, ...lineAt(reading, place) }];
  }
  return hits;
}
