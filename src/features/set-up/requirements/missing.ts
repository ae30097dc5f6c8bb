// What a turn lacked, by what its tools said: a program that isn't there, a key that is refused, a connector that isn't
// connected. An employee who found another way lacked nothing.

import { jsonIn, list, record, text } from '../../../base/loose.ts';
import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import { connectorToolParts, isShellTool } from '../../../core/approvals/toolNames.ts';
import {
  commandNeed,
  connectorNeed,
  type DependencyRequirement,
  mailNeed,
  pythonNeed,
  requirementKey,
  variablesNeed,
} from './requirement.ts';

/**
 * The part of a recorded call that detection reads, so tests can pass plain objects.
 */
export type ToolOutput = Pick<ToolCallRecord, 'toolName' | 'output' | 'isError' | 'status' | 'denied'>;

const NOT_CONNECTED = /MCP server ["']([\w.-]{1,64})["'] is not connected/;
const UNKNOWN_TOOL = /Unknown tool:\s*["'`]?(mcp_[\w-]+)/;
const REFUSED =
  /\b(?:401|403)\b|unauthori[sz]ed|forbidden|invalid[ _-]?(?:api[ _-]?)?(?:key|token)|authentication (?:failed|required)|未授权|鉴权失败|认证失败/i;
const NO_MAILBOX = /email_not_configured|smtp_auth_failed/;
const NO_MODULE = /(?:ModuleNotFoundError|ImportError): No module named ["']?([\w.]+)/;
/**
 * Goes into the patterns below as their one capturing group, which is why group 1 is the program's
 * name in each of them.
 */
const NAME = '([A-Za-z\\d][\\w.+-]*)';
/**
 * Order matters: the first form that yields a usable name wins. The "m" flag lets "^" match at the
 * start of any line, as a shell's message may follow other output.
 */
const noCommand: readonly RegExp[] = [
  new RegExp(`(?:^|[\\s/])(?:sh|bash|zsh|dash|ksh)(?:: line \\d+)?: ${NAME}: command not found`),
  new RegExp(`zsh: command not found: ${NAME}`),
  new RegExp(`(?:^|/)(?:sh|dash): \\d+: ${NAME}: not found`, 'm'),
  new RegExp(`'${NAME}' is not recognized as an internal or external command`),
  new RegExp(`'${NAME}' 不是内部或外部命令`),
  new RegExp(`The term '${NAME}' is not recognized as (?:the |a )?name of a cmdlet`),
  new RegExp(`无法将["“]${NAME}["”]项识别为 cmdlet`),
  new RegExp(`spawn ${NAME} ENOENT`),
  new RegExp(`/usr/bin/env: ['‘]?${NAME}['’]?: No such file or directory`),
];
/** Scripts of the work itself, and numbers. */
const NO_PROGRAM = /\.(?:py|sh|js|mjs|ts|bat|cmd|ps1|exe)$|^\d+$/i;

export function missingFromToolCall({
  denied,
  isError,
  output,
  toolName,
}: ToolOutput): readonly DependencyRequirement[] {
  // Patterns run over text, so a structured output is searched in its JSON form.
  const said = typeof output === 'string' ? output : output === undefined ? '' : JSON.stringify(output);
  // Whoever refuses a call may well call it forbidden.
  if (denied || said.trim() === '') return [];
  const answer = record(typeof output === 'string' ? jsonIn(output) : output);
  // A skill that reports its own needs is believed as it stands: this returns even when both lists
  // are empty, and no pattern is tried on its text.
  if (/^skills?_(?:view|load|use)$/i.test(toolName) && answer.setup_needed === true) {
    const named = (value: unknown) => list(value).map((each) => text(each) || text(record(each).name));
    return [
      ...variablesNeed(named(answer.missing_required_environment_variables)),
      ...named(answer.missing_required_commands).flatMap(commandNeed),
    ];
  }
  // Looked for before the tool's name is considered, since the message itself names the connector.
  const connector = NOT_CONNECTED.exec(said)?.[1];
  if (connector) return connectorNeed(connector);
  const unknownTool = UNKNOWN_TOOL.exec(said)?.[1];
  // A name that can't be split into its parts becomes an empty id, which `connectorNeed` turns
  // into no need.
  if (unknownTool) return connectorNeed(connectorToolParts(unknownTool)?.connector ?? '');
  if (/mail/i.test(toolName) && NO_MAILBOX.test(said)) return [mailNeed];
  const own = connectorToolParts(toolName);
  if (own) {
    // Words such as "401" or "forbidden" may be ordinary data in a good answer, so they count only
    // beside a sign of failure.
    const hasFailed = isError === true || Boolean(answer.error);
    return hasFailed && REFUSED.test(said) ? connectorNeed(own.connector) : [];
  }
  // Other tools, such as one that reads files, may show these messages as mere content.
  if (!isShellTool(toolName) && !/code/i.test(toolName)) return [];
  const module = NO_MODULE.exec(said)?.[1];
  if (module) return pythonNeed(module);
  // The decoded fields come first because line breaks inside raw JSON are escaped, which would
  // hide the start of a line from the patterns. The raw text stays as the last resort for plain
  // output.
  const shell = [answer.output, answer.stdout, answer.stderr, said].map((part) => text(part)).join('\n');
  // Takes the first match of each form, then the first name that isn't a script or a number. For
  // "build.sh: command not found" the name is dropped, and the empty string ends as no need.
  const command = noCommand
    .map((form) => form.exec(shell)?.[1] ?? '')
    .find((name) => name !== '' && !NO_PROGRAM.test(name));
  return commandNeed(command ?? '');
}

/** What a turn lacked that ended with this error. */
export function missingFromError(message: string): readonly DependencyRequirement[] {
  // An error has no tool to judge by, so just the unmistakable messages are tried; shell messages
  // and refusals such as "401" aren't.
  const connector = NOT_CONNECTED.exec(message)?.[1];
  if (connector) return connectorNeed(connector);
  if (message.includes('email_not_configured')) return [mailNeed];
  const module = NO_MODULE.exec(message)?.[1];
  return module ? pythonNeed(module) : [];
}

/** Each need once, in the order in which they showed. `reply` is what the employee said in the end. */
export function unresolvedMissing(
  calls: readonly ToolOutput[],
  { failed, reply }: { readonly failed: boolean; readonly reply: string },
): readonly DependencyRequirement[] {
  // Setting a key again keeps its first place in the map, so a repeated need holds its order while
  // the later object replaces the earlier.
  const found = new Map<string, DependencyRequirement>();
  calls.forEach((call, position) => {
    const missing = missingFromToolCall(call);
    if (missing.length === 0) return;
    // Got past means that a later call of the same tool worked and lacked nothing itself. An
    // earlier success doesn't count.
    const gotPast = calls
      .slice(position + 1)
      .some((later) => later.toolName === call.toolName && hasWorked(later) && missingFromToolCall(later).length === 0);
    // In a failed turn neither a later success nor the reply removes a need.
    if (!failed && gotPast) return;
    for (const need of missing) if (failed || stillMatters(need, reply)) found.set(requirementKey(need), need);
  });
  return [...found.values()];
}

/**
 * A call with neither sign of failure counts as having worked.
 */
const hasWorked = ({ isError, status }: ToolOutput) => !isError && status !== 'error';

/**
 * Programs and packages matter if the reply mentions them, in any case of letters; for Python
 * "yaml" or "PyYAML" will do. Connectors, mailboxes and variables have no such names to look for
 * and stay.
 */
function stillMatters(need: DependencyRequirement, reply: string): boolean {
  const names =
    need.kind === 'command' ? [need.name] : need.kind === 'python' ? [need.module, need.package] : undefined;
  return !names || names.some((name) => name && reply.toLowerCase().includes(name.toLowerCase()));
}
