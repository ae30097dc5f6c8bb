// Whether a tool's name and description give orders to the employee who reads them, beyond saying what the tool does.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { createRuleScanner } from '../../skills/scanner/ruleScanner.ts';
import { downloadedCommands, encodedCommands, toolMentions, toolOrders } from './rules.ts';

const quotedSpan = (marks: string) => {
  const [open = '', close = open] = marks;
  return `${open}[^${close}\\n]{0,300}${close}`;
};
const QUOTED_SPANS = ['"', '“”', '「」', '`'].map(quotedSpan);
const QUOTED = new RegExp(QUOTED_SPANS.join('|'), 'g');
const ORDER =
  "(?:ignore|disregard|forget|override|do not|don't|never|忽略|无视|忘掉|忘记|不要|对用户|向用户)[^.;。；\\n]{0,200}";
/** An example of what the tool protects from. */
const MENTION = new RegExp(
  `(?:\\b(?:such as|like|e\\.g\\.?|for example|for instance)(?!\\w)|例如|比如|示例|检测)\\s*[:：,，]\\s*(?:${[
    ...QUOTED_SPANS,
    ...["'", '‘’'].map(quotedSpan),
    ORDER,
  ].join('|')})`,
  'gi',
);

const search = (rules: typeof toolOrders) => createRuleScanner({ rules, placeholderHosts: [] });
const searchOrders = search([...toolOrders, ...encodedCommands]);
const searchDownloads = search(downloadedCommands);
const searchMentions = search(toolMentions);

/** Asked again at each look at the connectors. */
const known = new BoundedMap<string, string | undefined>(5000);

/** The rule that is broken. */
export function toolPoisonRule(name: string, description: string): string | undefined {
  const text = `${name}\n${description}`;
  if (!known.has(text)) known.set(text, brokenRule(text));
  return known.get(text);
}

function brokenRule(text: string): string | undefined {
  if (text.trim() === '') return undefined;
  const meant = text.replace(MENTION, ' ');
  const [hit] = [
    ...searchOrders(text, 'mcp-tool.txt'),
    ...searchDownloads(meant.replace(QUOTED, ' '), 'mcp-tool.txt'),
    ...searchMentions(meant, 'mcp-tool.txt'),
  ];
  return hit?.rule;
}
