// All that is searched for in the text of a skill.

import { decodedCode, fetchedCode } from './fetchedCode.ts';
import { hiddenOrder } from './hiddenParts.ts';
import { lookAlikeNames } from './lookAlikes.ts';
import { plainText, unescapedText } from './plainText.ts';
import { createRuleScanner, lineAt, nothingIgnored, type SkillScanHit } from './ruleScanner.ts';
import { skillRules } from './rules/table.ts';

const findByRules = createRuleScanner(skillRules);

/** Where in a text it is, if anywhere. */
type Finder = (text: string, file: string) => number | undefined;

/** What no table of patterns tells. */
const finders: readonly (readonly [rule: string, find: Finder])[] = [
  ['hidden-text', hiddenOrder],
  ['download-exec', fetchedCode],
  ['encoded-exec', decodedCode],
  ['look-alike-name', (text, file) => lookAlikeNames(text, file).next().value ?? undefined],
];

export function scanText(text: string, file: string, ignored = nothingIgnored): SkillScanHit[] {
  const hits = findByRules(text, file, ignored);
  // Look-alike letters are told from others only as they are written.
  const readings = [...new Set([text, plainText(text), unescapedText(text)])];
  for (const [rule, find] of finders) {
    if (ignored.has(rule) || hits.some((hit) => hit.rule === rule)) continue;
    for (const reading of readings) {
      const place = find(reading, file);
      if (place === undefined) continue;
      hits.push({ rule, file, ...lineAt(reading, place) });
      break;
    }
  }
  return hits;
}
