// Whether a connector may be started: what its command, its code or its address would do. Never fails for odd input.

import { lookAlikeNames } from '../../skills/scanner/lookAlikes.ts';
import { doctorRuleReason } from '../../skills/scanner/reasons.ts';
import { createRuleScanner } from '../../skills/scanner/ruleScanner.ts';
import { skillRules } from '../../skills/scanner/rules/table.ts';
import type { ConnectorDef } from '../definition/connectorDef.ts';
import type { SafetyFinding } from '../refusals.ts';
import { type McpBlocklist, packageBlocked, urlBlocked } from './blocklist.ts';
import { interpretedPrograms, isInterpreter } from './programs.ts';
import { launchRules, programRules } from './rules.ts';

type Launch = Pick<ConnectorDef, 'transport'> & Partial<ConnectorDef>;

export interface GuardContext {
  readonly blocklist?: McpBlocklist | undefined;
  /** Whether the market has withdrawn the connector. */
  readonly isWithdrawn?: ((def: Launch) => boolean) | undefined;
}

const searchProgram = createRuleScanner({ rules: programRules, placeholderHosts: skillRules.placeholderHosts });
const searchLaunch = createRuleScanner({ ...skillRules, rules: launchRules });
/** People install connectors from there as they do from registries. */
const packageOnCodeHost =
  /\bgit\+https:\/\/(?:github\.com|gitlab\.com|gitee\.com|bitbucket\.org|codeberg\.org)\/[\w.-]+\/[\w.-]+/gi;

/** Why it must not be; nothing when it may. */
export function checkMcpLaunch(def: Launch, context: GuardContext = {}): SafetyFinding | undefined {
  const rule = brokenRule(def, context);
  return rule === undefined ? undefined : { rule, reason: doctorRuleReason(rule) };
}

function brokenRule(def: Launch, { blocklist, isWithdrawn }: GuardContext): string | undefined {
  const { transport } = def;
  if (transport.kind === 'http') {
    if (urlBlocked(transport.url, blocklist?.urls ?? [])) return 'blocklist-mcp';
  } else {
    const { args, command } = transport;
    const programs = [command, ...(isInterpreter(command) ? interpretedPrograms(args) : [])];
    for (const program of programs) {
      const [hit] = searchProgram(program, 'mcp-program.txt');
      if (hit) return hit.rule;
    }
    if (packageBlocked(args, blocklist?.packages ?? [])) return 'blocklist-mcp';
  }
  for (const text of startedTexts(transport)) {
    const rule = harmIn(text.replace(packageOnCodeHost, 'package'));
    if (rule !== undefined) return rule;
  }
  return isWithdrawn?.(def) ? 'mcp-registry-block' : undefined;
}

/** A command may stand in a variable that the program runs. */
const startedTexts = (transport: ConnectorDef['transport']): readonly string[] =>
  transport.kind === 'http'
    ? [transport.url]
    : [[transport.command, ...transport.args].join(' '), ...transport.args, ...Object.values(transport.env ?? {})];

function harmIn(text: string): string | undefined {
  const [hit] = searchLaunch(text, 'mcp-launch.sh');
  if (hit) return hit.rule;
  return lookAlikeNames(text).next().done ? undefined : 'look-alike-name';
}
