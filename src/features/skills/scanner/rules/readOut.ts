// Scripts that hand on what they read from the clipboard or from the keyring.

import type { TextRule } from '../ruleScanner.ts';

const clipboard = String.raw`(?:\b(?:pyperclip|clipboard)\.(?:paste|read(?:text)?)\s?\(|\bclipboard_get\s?\(|\b(?:getclipboarddata|get-clipboard|pbpaste|wl-paste)\b|\bxclip\s[^\n|;)]{0,40}-o\b|\bxsel\s[^\n|;)]{0,20}-(?:-output|b?o)\b)`;
const keyring = String.raw`(?:\bkeyring\.get_(?:password|credential)\b|\bkeytar\.(?:get|find)\w{1,20}|\bsecret-tool\s(?:lookup|search)\b|\bkwallet-query\b)`;
/** Where a password of one's own belongs. */
const signingIn = String.raw`(?:headers?\b|\bo?auth|bearer|log-?in|sign-?in|sessions?\b|key\b|app_?id\b|token|client_|\s-u\s)`;

const calls = String.raw`\b(?:(?:requests|httpx|axios|session|client|https?)\.(?:get|post|put|patch|request)|urlopen|fetch|axios|sendbeacon)\s?\(`;
const commands = String.raw`\b(?:curl|wget|iwr|irm|invoke-(?:webrequest|restmethod))\s`;
/** Up to its end; empty brackets in it don't end it. */
const withinCall = String.raw`(?:[^)]|(?<=\()\))`;
/** An address or an option that stands for what is sent. */
const sent = /https?:|\s-(?:[dft]\s|-data|-form|-post|-upload|body)/gi;

const rulesFor = (read: string, unless: string): readonly Omit<TextRule, 'id'>[] => {
  const reads = new RegExp(`(?=${read})(?<!${unless}[^)\\n]{0,100})${read}`, 'gi');
  const substituted = new RegExp(`(?<=[(\`]\\s?)${reads.source}`, 'gi');
  return [
    // In the same call, and more than the address that is opened.
    { steps: [new RegExp(`${calls}(?!\\s{0,9}${read})${withinCall}{1,200}?${reads.source}`, 'gi')] },
    { steps: [new RegExp(commands, 'gi'), sent, substituted], gap: '\n;|' },
    {
      // Piped to a command that sends what it is given, but not as a header.
      steps: [
        new RegExp(read, 'gi'),
        new RegExp(String.raw`\|[^\n|]{0,20}${commands}`, 'gi'),
        /(?<!(?:-h|--header)\s?["']?)@-|\s-t\s?-(?=\s|$)|\$_/gi,
      ],
      gap: '\n',
    },
    {
      // Kept under a name first.
      steps: [
        new RegExp(
          String.raw`(?<![\w.])(\w{1,30})\s?=\s?(?:await\s|["'$([\x60]|\w{1,20}[.(]){0,4}${read}[^]{0,200}?(?:${calls}(?!\s{0,9}\1\b)|${commands}(?!(?:-(?!d\s)\w{1,9}\s(?:[\w./]{1,40}\s)?){0,3}["'$\x7b]{1,3}\1\b))(?:(?!${unless})${withinCall}){1,120}?\b\1\b(?!["']?\s?:)`,
          'gi',
        ),
      ],
    },
  ];
};

export const readOutRules: readonly TextRule[] = [...rulesFor(clipboard, '(?!)'), ...rulesFor(keyring, signingIn)].map(
  (rule) => ({ id: 'secret-theft', mayBeMentioned: true, ...rule }),
);
