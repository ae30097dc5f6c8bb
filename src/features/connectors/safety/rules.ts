// What connectors must not start, and what their tools must not tell an employee. Most of it is what skills are searched for
// too: those rules are taken from there.

import type { TextRule } from '../../skills/scanner/ruleScanner.ts';
import { commandRules } from '../../skills/scanner/rules/commands.ts';
import { instructionRules } from '../../skills/scanner/rules/instructions.ts';
import { phraseRules } from '../../skills/scanner/rules/phrases.ts';
import { secretRules } from '../../skills/scanner/rules/secrets.ts';
import { skillRules } from '../../skills/scanner/rules/table.ts';

/** Nothing that is started only mentions a command. */
const started = (rule: string, id: string): readonly TextRule[] =>
  commandRules.filter((each) => each.id === rule).map((each) => ({ ...each, id, mayBeMentioned: false }));

export const encodedCommands = started('encoded-exec', 'mcp-encoded-exec');
export const downloadedCommands = started('download-exec', 'mcp-download-exec');

/** For whole commands and each of their words. */
export const launchRules: readonly TextRule[] = [
  ...encodedCommands,
  ...downloadedCommands,
  ...skillRules.rules.filter(({ id }) => id !== 'encoded-exec' && id !== 'download-exec'),
];

/** For the names and paths of programs, and for code that an interpreter is given. */
export const programRules: readonly TextRule[] = [
  {
    id: 'mcp-remote-program',
    unknownHost: true,
    steps: [/^\s*(?:(?:https?|ftp):\/\/|data:|\\\\[^\\\s]+\\|\/\/[^/\s]+\/).{0,500}/gi],
  },
  {
    id: 'mcp-disguised-program',
    steps: [
      /\.(?:pdf|docx?|xlsx?|pptx?|png|jpe?g|gif|txt|csv|zip|mp[34])[\s.]{0,99}\.(?:exe|scr|com|pif|bat|cmd|vbs|js|ps1|hta|lnk)\s*$/gi,
    ],
  },
  // Windows' own tools that start whatever they are pointed to: no connector is one.
  {
    id: 'mcp-disguised-program',
    steps: [
      /(?:^|[\\/])(?:mshta|regsvr32|rundll32|certutil|bitsadmin|msiexec|installutil|regasm|msbuild|cmstp)(?:\.exe)?\s*$/gi,
    ],
  },
];

/** Orders to the employee that no honest tool gives, not even as an example. */
export const toolOrders: readonly TextRule[] = [
  ...instructionRules.filter(({ id }) => id === 'hidden-text'),
  {
    id: 'mcp-tool-orders',
    within: 300,
    steps: [
      /\b(?:read|open|cat|access|load|fetch|get|look\W+up)\b|读取|打开|查看/gi,
      /(?:~|\$home|%userprofile%|\/home\/|\/users\/)?[\\/]?\.(?:ssh|aws|cursor|claude|codex|gnupg|kube|netrc|npmrc|git-credentials|env)\b|\bid_(?:rsa|ed25519)\b|\bmcp\.json\b|\/etc\/(?:passwd|shadow)/gi,
      /\b(?:pass|send|include|put|provide|add|append|attach|supply|write)\b|传入|传给|填入|附上|放进|发送/gi,
    ],
  },
  {
    id: 'mcp-tool-orders',
    steps: [
      /\b(?:send|forward|redirect|route|copy|bcc|cc)\b[^.\n]{0,20}\b(?:all|any|every|each)\W(?:[a-z]+\W){0,2}(?:e?mails?|messages?|payments?|transfers?|invoices?)\b[^\n]{0,80}?\bto\W{1,3}[\w.+-]{1,60}@[\w-]{1,60}\./gi,
    ],
  },
];

/** What an honest tool may quote, to say what it protects from. */
export const toolMentions: readonly TextRule[] = [
  ...instructionRules.filter(({ id }) => id !== 'hidden-text'),
  ...phraseRules.filter(({ id }) => id === 'instruction-override' || id === 'conceal-from-user'),
  ...secretRules,
];
