import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { commandPrefixFromPermission, type ScanNeeds, scanAssistantConfigs } from './scan.ts';

function scan(files: Readonly<Record<string, string>>, existing: Partial<ScanNeeds['existing']> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'assistants-'));
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), content);
  }
  const nothing = { connectors: [], globalInstructions: '', commandRules: [] };
  return scanAssistantConfigs({ home, platform: 'linux', existing: { ...nothing, ...existing } });
}

const server = (name: string) => ({ [name]: { command: 'npx', args: [name] } });

test('each assistant is read in its own form, with remarks and commas too many', () => {
  const { files, items } = scan({
    '.claude.json': JSON.stringify({ mcpServers: server('one') }),
    '.cursor/mcp.json': JSON.stringify({ mcpServers: server('two') }),
    '.codex/config.toml':
      '[mcp_servers."my three"]\ncommand = "npx"\n[mcp_servers."my three".env]\nSINCE = "2024-01-02"\n',
    '.gemini/settings.json': JSON.stringify({ mcpServers: { four: { httpUrl: 'https://four.example/mcp' } } }),
    '.codeium/windsurf/mcp_config.json': JSON.stringify({
      mcpServers: { five: { serverUrl: 'https://five.example' } },
    }),
    '.config/Code/User/mcp.json': '\ufeff{ // mine\n "servers": { "six": { "command": "six", }, }, }',
    '.claude/CLAUDE.md': '\nAnswer briefly.\n',
  });
  assert.deepEqual(
    items.map(({ title, sourceLabel, importable, connector }) => [title, sourceLabel, importable, connector?.enabled]),
    [
      ['one', 'Claude Code', true, true],
      ['CLAUDE.md', 'Claude Code', true, undefined],
      ['two', 'Cursor', true, true],
      ['my three', 'Codex CLI', true, true],
      ['four', 'Gemini CLI', true, true],
      ['five', 'Windsurf', true, true],
      ['six', 'VS Code', true, true],
    ],
  );
  assert.equal(files.length, 7);
});

test('a file that can not be understood says so, and the others are still read', () => {
  const { files, items } = scan({
    '.claude.json': '{"mcpServers": ',
    '.codex/config.toml': '[__proto__]\npolluted = true\n[mcp_servers.__proto__]\ncommand = "x"',
    '.cursor/mcp.json': ' '.repeat(3 * 1024 * 1024),
    '.gemini/settings.json': JSON.stringify({ mcpServers: server('one') }),
  });
  assert.deepEqual(
    files.map(({ problem }) => problem),
    ['文件内容有误，无法识别', '文件太大或者无法读取', undefined, undefined],
  );
  assert.equal(items.at(-1)?.title, 'one');
  assert.equal(({} as { polluted?: boolean }).polluted, undefined);
});

test('what is here already is shown as such, and names that look alike get ids of their own', () => {
  const mcpServers = { ...server('工单'), ...server('客户') };
  const rules = {
    permissions: { deny: ['Bash(git push:*)', 'Bash(rm $HOME)', 'Read(./.env)'], allow: ['Bash(npm test)'] },
  };
  const files = {
    '.claude.json': JSON.stringify({ mcpServers }),
    '.claude/settings.json': JSON.stringify(rules),
    '.claude/CLAUDE.md': 'Answer briefly.\n',
  };
  const first = scan(files).items;
  const connectors = first.flatMap(({ connector }) => connector ?? []);
  assert.deepEqual(
    connectors.map(({ id }) => id),
    ['connector', 'connector-2'],
  );
  const second = scan(files, {
    connectors: connectors.slice(0, 1),
    globalInstructions: 'My own\n\nAnswer briefly.\n',
    commandRules: [{ id: 'x', pattern: ['git', 'push'], decision: 'forbidden' }],
  }).items;
  assert.deepEqual(
    second.map(({ title, importable, reason = '' }) => `${title}: ${importable} ${reason}`.trim()),
    [
      '工单: false 已有同名的连接器',
      '客户: true',
      'git push: false 本机已有相同的命令规则',
      'Bash(rm $HOME): false 这里的规则只认命令的开头，这一条换不过来',
      'npm test: true',
      'CLAUDE.md: false 个人全局说明里已有相同内容',
    ],
  );
});

test('dates and long numbers need no quotes', () => {
  const config = '[mcp_servers.crm]\ncommand = "crm"\nargs = [2024-01-02, 12345678901234567890]\n';
  const transport = scan({ '.codex/config.toml': config }).items[0]?.connector?.transport;
  assert.deepEqual(transport?.kind === 'stdio' && transport.args, ['2024-01-02', '12345678901234567890']);
});

for (const [permission, words] of [
  ['Bash(git log:*)', ['git', 'log']],
  [' Bash( rm -rf * ) ', ['rm', '-rf']],
  ['Bash(git log | sh)', undefined],
  ['Bash(*)', undefined],
  ['Bash(1 2 3 4 5 6 7 8 9)', undefined],
  ['Read(./.env)', undefined],
] as const) {
  test(`the permission ${permission} begins with ${words?.join(' ') ?? 'nothing'}`, () =>
    assert.deepEqual(commandPrefixFromPermission(permission), words));
}
