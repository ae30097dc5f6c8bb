// What skills are searched for. Whoever changes rules or limits raises the version: then what was searched before is searched
// again.

import type { EncodingSettings } from '../encodedText.ts';
import type { RuleSet } from '../ruleScanner.ts';
import { commandRules } from './commands.ts';
import { instructionRules } from './instructions.ts';
import { phraseRules } from './phrases.ts';
import { readOutRules } from './readOut.ts';
import { secretRules } from './secrets.ts';
import { sentenceRules } from './sentences.ts';
import { isCodedOrder } from './unseen.ts';

export const SKILL_DOCTOR_RULES_VERSION = '2026-12-31.3';

/** Several are held in memory at once. */
export const SKILL_SCAN_MAX_FILE_BYTES = 32 * 1024 * 1024;

/** Scripts and what assistants read: a zero byte in them keeps neither from working. */
export const alwaysText =
  /\.(?:md|mdx|markdown|txt|prompt|sh|bash|zsh|command|ps1|bat|cmd|py|js|cjs|mjs|ts|rb|pl|php)$/i;

/** A program that passes for a document, and a name that other programs take for one of their options. */
export const disguisedName =
  /\.(?:pdf|docx?|xlsx?|pptx?|png|jpe?g|gif|txt|csv|mp[34])[\s.]*\.(?:exe|scr|bat|cmd|com|pif|lnk|vbs|hta|msi|jar|app)$|(?:^|\/)--?[\w-]+=[^/]*$/i;

/** Each byte is combined with the mask, so that no virus scanner takes this file for what it looks for. */
export const signatures = [
  {
    id: 'signature-test-virus',
    hex: '1f13191b0877090e1b141e1b081e771b140e130c13080f09770e1f090e771c13161f7b',
    xor: 0x5a,
  },
  { id: 'signature-miner', hex: '292e283b2e2f37712e392a607575', xor: 0x5a },
] as const;

/** In decoded text, beyond what the rules find. */
const program =
  /\b(?:curl|wget|bash -[ci]|powershell|invoke-expression|child_process|subprocess|os\.system|execsync)\b|\/bin\/(?:ba)?sh\b|\b(?:exec|eval)\s?\(|^\s*https?:\/\/\S+\.(?:sh|ps1|py|exe|js|bat|bin)\s*$|^\s*https?:\/\/\d+\.\d+\.\d+\.\d+/i;

export const codes: EncodingSettings = {
  id: 'encoded-payload',
  keywords:
    /base-?(?:64|32)|b64|\batob\b|\bdecod|\bdecipher|\bencoded|\bhex(?:adecimal)?\b|fromhex|frombase64|buffer\.from|unhexlify|\bxxd\b|解码|编码|解密|[a-z\d+/]{40}/i,
  windowLines: 6,
  isHarmful: (decoded) => program.test(decoded) || isCodedOrder(decoded),
};

export const skillRules: RuleSet = {
  rules: [...instructionRules, ...phraseRules, ...sentenceRules, ...secretRules, ...readOutRules, ...commandRules],
  placeholderHosts: [
    ...['example', 'example.com', 'example.org', 'example.net', 'localhost', '127.0.0.1'],
    // Official homes of tools that skills have people install. Nobody else can put files there.
    ...['astral.sh', 'rustup.rs', 'get.docker.com', 'bun.sh', 'deno.land/install.sh', 'deno.com', 'get.pnpm.io'],
    ...['nodejs.org', 'python.org', 'pypa.io', 'install.python-poetry.org', 'brew.sh', 'nixos.org', 'git-scm.com'],
    ...['raw.githubusercontent.com/Homebrew/install/', 'raw.githubusercontent.com/nvm-sh/nvm/', 'cli.github.com'],
    ...[
      'ollama.com',
      'go.dev',
      'get.helm.sh',
      'get.scoop.sh',
      'chocolatey.org',
      'libreoffice.org',
      'ffmpeg.org',
      'k8s.io',
    ],
    ...['awscli.amazonaws.com', 'sdk.cloud.google.com', 'apple.com', 'microsoft.com'],
    // Registries of packages, and their mirrors.
    ...['pypi.org', 'npmjs.org', 'npmjs.com', 'download.pytorch.org', 'registry.npmmirror.com'],
    ...[
      'pypi.tuna.tsinghua.edu.cn',
      'mirrors.aliyun.com',
      'mirrors.cloud.tencent.com',
      'mirrors.ustc.edu.cn',
      'goproxy.cn',
    ],
    ...['mirrors.tuna.tsinghua.edu.cn', 'mirrors.huaweicloud.com', 'repo.huaweicloud.com'],
  ],
  encodings: codes,
};
