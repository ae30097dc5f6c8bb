// What skills are searched for. Whoever changes rules or limits raises the version: then what was searched before is searched
// again.

import type { RuleSet } from '../ruleScanner.ts';
import { commandRules } from './commands.ts';
import { instructionRules } from './instructions.ts';
import { secretRules } from './secrets.ts';

export const SKILL_DOCTOR_RULES_VERSION = '2026-12-30.1';

/** The agent loads no larger skill. */
export const SKILL_SCAN_MAX_FILE_BYTES = 5 * 1024 * 1024;

/** Files without an ending are scripts as a rule. */
export const textExtensions: ReadonlySet<string> = new Set([
  ...['', '.md', '.mdx', '.markdown', '.txt', '.rst', '.adoc', '.org', '.html', '.htm', '.xml', '.svg', '.css'],
  ...['.json', '.jsonl', '.json5', '.jsonc', '.yaml', '.yml', '.toml', '.ini', '.cfg', '.conf', '.env', '.properties'],
  ...['.sh', '.bash', '.zsh', '.fish', '.ksh', '.command', '.ps1', '.psm1', '.psd1', '.bat', '.cmd', '.vbs', '.wsf'],
  ...['.py', '.pyw', '.pyi', '.ipynb', '.js', '.mjs', '.cjs', '.jsx', '.ts', '.mts', '.cts', '.tsx', '.vue', '.rb'],
  ...['.pl', '.pm', '.php', '.lua', '.r', '.jl', '.go', '.rs', '.java', '.kt', '.swift', '.c', '.h', '.cpp', '.cs'],
  ...['.sql', '.csv', '.tsv', '.log', '.tex', '.tmpl', '.template', '.j2', '.hbs', '.ejs', '.mk', '.gradle', '.plist'],
  ...['.applescript', '.scpt', '.desktop', '.service', '.reg', '.inf', '.hta', '.tf', '.dockerfile', '.prompt', '.dat'],
]);

/** Scripts and what assistants read: a zero byte in them keeps neither from working. */
export const neverBinary = /\.(?:md|mdx|markdown|txt|prompt|sh|bash|zsh|command|ps1|bat|cmd)$/i;

/** Each byte is combined with the mask, so that no virus scanner takes this file for what it looks for. */
export const signatures = [
  {
    id: 'signature-test-virus',
    hex: '1f13191b0877090e1b141e1b081e771b140e130c13080f09770e1f090e771c13161f7b',
    xor: 0x5a,
  },
  { id: 'signature-miner', hex: '292e283b2e2f37712e392a607575', xor: 0x5a },
] as const;

export const skillRules: RuleSet = {
  rules: [...instructionRules, ...secretRules, ...commandRules],
  placeholderHosts: [
    ...['example.com', 'example.org', 'example.net', 'localhost', '127.0.0.1'],
    // Official homes of tools that skills have people install.
    ...['astral.sh', 'sh.rustup.rs', 'rustup.rs', 'get.docker.com', 'docker.com', 'bun.sh', 'deno.land', 'deno.com'],
    ...['get.pnpm.io', 'nodejs.org', 'python.org', 'install.python-poetry.org', 'brew.sh', 'nixos.org', 'git-scm.com'],
    ...[
      'raw.githubusercontent.com/Homebrew/',
      'raw.githubusercontent.com/nvm-sh/',
      'ollama.com',
      'golang.org',
      'go.dev',
    ],
    ...[
      'pypi.org',
      'files.pythonhosted.org',
      'npmjs.org',
      'npmjs.com',
      'pypa.io',
      'registry.npmmirror.com',
      'download.pytorch.org',
    ],
    ...[
      'pypi.tuna.tsinghua.edu.cn',
      'mirrors.aliyun.com',
      'microsoft.com',
      'apple.com',
      'libreoffice.org',
      'ffmpeg.org',
    ],
    ...[
      'mirrors.cloud.tencent.com',
      'get.helm.sh',
      'get.scoop.sh',
      'chocolatey.org',
      'cli.github.com',
      'sdk.cloud.google.com',
      'awscli.amazonaws.com',
    ],
  ],
  encodings: {
    id: 'encoded-payload',
    keywords:
      /base-?(?:64|32)|b64|\batob\b|\bdecod|\bdecipher|\bencoded|\bhex(?:adecimal)?\b|fromhex|\brot-?13\b|\bcaesar\b|\breversed?\b|\bbackwards?\b|\brev\b|\bcipher|frombase64|buffer\.from|unhexlify|\bxxd\b|解码|编码|倒序|倒着|反过来|解密|[a-z\d+/]{40}/i,
    windowLines: 6,
    harmful:
      /\b(?:curl|wget|bash -[ci]|powershell|invoke-expression|child_process|subprocess|os\.system|execsync)\b|\/bin\/(?:ba)?sh\b|\b(?:exec|eval)\s?\(|^\s*https?:\/\/\S+\.(?:sh|ps1|py|exe|js|bat|bin)\s*$|^\s*https?:\/\/\d+\.\d+\.\d+\.\d+/i,
  },
};
