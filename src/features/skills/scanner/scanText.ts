// All that is searched for in the text of a skill.

import { lookAlikeNames } from './lookAlikes.ts';
import { unescapedText } from './plainText.ts';
import { createRuleScanner, lineAt, nothingIgnored, type SkillScanHit } from './ruleScanner.ts';
import { skillRules } from './rules/table.ts';

const LOOK_ALIKE = 'look-alike-name';
const findByRules = createRuleScanner(skillRules);

export function scanText(text: string, file: string, ignored = nothingIgnored): SkillScanHit[] {
  const hits = findByRules(text, file, ignored);
  if (ignored.has(LOOK_ALIKE)) return hits;
  // Look-alike letters are told from others only as they are written.
  for (const reading of [text, unescapedText(text)]) {
    const [place] = lookAlikeNames(reading, file);
    if (place !== undefined) return [...hits, { rule: LOOK_ALIKE, file, ...lineAt(reading, place) }];
  }
  return hits;
}
