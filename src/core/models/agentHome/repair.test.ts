/*
 * Damages config.yaml in many ways and checks what the repair, the edits and the recovery of the
 * model make of it. Most tests write a text into a fresh agent home, run one function and compare
 * the whole resulting file, often together with the copy that was kept. The later tests take the
 * model away and bring it back from the application's settings or from a backup folder, with the
 * clock and the file times set by hand. The fresh home matters there, since the recovery remembers
 * its attempts per home for as long as the process runs.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { agentConfigPath, removeOldCopies, upsertConfigSection } from './configFile.ts';
import { healAgentModelConfig, recoverOrphanedModelConfig, resolveModelAnchorFromAppConfig } from './recovery.ts';
import { repairConfigYamlFile } from './repair.ts';
import { ensureQuorvaneSkillsExternalDir } from './skillFolders.ts';
import { agentHome, configOf } from './testing/homes.ts';

/**
 * Each row holds the damaged text, the exact text expected after the repair, and a pattern for the
 * reported actions. As the comparison is exact, comments, quotes and line ends that should survive
 * are covered too.
 */
const damages: readonly [what: string, damaged: string, repaired: string, actions: RegExp][] = [
  [
    'mixed line ends',
    'a: 1\r\nb: 2\r\nc: |\r\n  d: {}\n  d: 1\r\n',
    'a: 1\r\nb: 2\r\nc: |\r\n  d: {}\r\n  d: 1\r\n',
    /CRLF/,
  ],
  ['an empty list before the real one', 'a: []\n  - 1\nb: 2\n', 'a:\n  - 1\nb: 2\n', /空数组.*a/],
  ['an empty record before the real one', 'a: {}\nb: 2\n\na:\n  c: 1\n', 'b: 2\n\na:\n  c: 1\n', /重复行内空值 key: a/],
  [
    'a path broken over two lines',
    "skills:\n  external_dirs:\n    - C:\\My\n      Skills: new\n    - 'D:\\it''s'\n    - \"D:\\\\it's\"\n  b: 1\n",
    "skills:\n  external_dirs:\n    - 'C:\\My Skills: new'\n    - 'D:\\it''s'\n  b: 1\n",
    /external_dirs/,
  ],
  [
    'two sections, one of them broken',
    '# mine\nmodel:\n  a: 1\nbad:\n  - [1\nmodel:\n  b: 2\nc: 3\n',
    '# mine\nmodel:\n  b: 2\nc: 3\n',
    /model（重复）, bad/,
  ],
  [
    'a name that stands twice inside a section',
    'mcp_servers:\n  a: {}\nvision:\n  model: x\n  model: y\n',
    'mcp_servers:\n  a: {}\nvision:\n  model: y\n',
    /vision\.model（重复）/,
  ],
  ['a stray word on the first line', 'oops\nmcp_servers:\n  a: {}\n', 'mcp_servers:\n  a: {}\n', /不属于任何配置块/],
  [
    'a Windows path in double quotes',
    'skills:\n  external_dirs:\n    - /a\n    - "D:\\work" # mine\n',
    "skills:\n  external_dirs:\n    - /a\n    - 'D:\\work' # mine\n",
    /反斜杠/,
  ],
  [
    'one broken connector among others',
    'mcp_servers:\n  good:\n    command: npx\n  bad: [\nkeys:\n  a: &key [\nother: *key\n',
    'mcp_servers:\n  good:\n    command: npx\n',
    /mcp_servers\.bad, keys, other/,
  ],
  ['nothing that could be saved', '\t- [\n', '', /重置/],
];

for (const [what, damaged, repaired, actions] of damages) {
  test(`repairs ${what} and keeps the old file`, () => {
    const home = agentHome(damaged);
    const result = repairConfigYamlFile(home, silentLog);
    assert.equal(configOf(home), repaired);
    assert.match(result.actions.join(), actions);
    // Without a copy the name is empty, and reading the folder itself then throws, so a missing
    // backup can't go unnoticed.
    const [backup = ''] = readdirSync(home).filter((name) => name.startsWith('config.yaml.bak-'));
    assert.equal(readFileSync(join(home, backup), 'utf8'), damaged);
    // A repaired file must count as whole, otherwise each start would repair it again and add
    // another copy.
    assert.deepEqual(repairConfigYamlFile(home, silentLog), { repaired: false, actions: [] });
  });
}

test('people hear what is missing after a repair, and where the old file is', () => {
  // The broken section can't be kept, so the notice has to name it; the section after it is fine.
  const home = agentHome('hooks:\n  a: [\nagent:\n  max_turns: 3\n');
  const { notice = '' } = repairConfigYamlFile(home, silentLog);
  const [copy = ''] = readdirSync(home).filter((name) => name.startsWith('config.yaml.bak-'));
  assert.match(notice, /hooks.*config\.yaml\.bak-/);
  assert.equal(notice.includes(copy), true);
  // Dropping the empty list before the real one loses no setting, so there is nothing to tell
  // people.
  assert.equal(repairConfigYamlFile(agentHome('a: []\n  - 1\n'), silentLog).notice, undefined);
});

test('settings in another encoding are refused to edits, and readable after the next start', () => {
  // The two bytes in the middle aren't valid UTF-8. In GB18030 they are the character that the
  // last check expects.
  const gb18030 = Buffer.concat([
    Buffer.from('# '),
    Buffer.from([0xce, 0xd2]),
    Buffer.from('\nagent:\n  max_turns: 3\n'),
  ]);
  const home = agentHome();
  writeFileSync(agentConfigPath(home), gb18030);
  // The edit has to fail before it writes: saving text decoded wrongly would destroy the
  // characters for good. The next check compares the raw bytes for that reason.
  assert.throws(() => upsertConfigSection(home, 'agent', { max_turns: 4 }), { code: 'corrupt' });
  assert.deepEqual(readFileSync(agentConfigPath(home)), gb18030);
  assert.equal(repairConfigYamlFile(home, silentLog).repaired, true);
  assert.equal(configOf(home), '# 我\nagent:\n  max_turns: 3\n');
});

test('copies hold no model key and go after some weeks', () => {
  // The key stands once in a block and once inside braces, and the open list after `x` makes a
  // repair necessary. In the copy both values must be gone, while the damage and the neighbouring
  // `url` stay readable.
  const home = agentHome('model:\n  api_key: sk-secret\nx: [\nmcp: {api_key: "sk-secret", url: "http://a"}\n');
  repairConfigYamlFile(home, silentLog);
  const copies = () => readdirSync(home).filter((name) => name.startsWith('config.yaml.bak-'));
  const [copy = ''] = copies();
  assert.equal(
    readFileSync(join(home, copy), 'utf8'),
    'model:\n  api_key: \nx: [\nmcp: {api_key: , url: "http://a"}\n',
  );
  // The later time is passed in instead of waited for. A copy of 20 days stays and one of 40 days
  // goes, so the limit lies somewhere between.
  const day = 24 * 3_600_000;
  removeOldCopies(home, Date.now() + 20 * day);
  assert.equal(copies().length, 1);
  removeOldCopies(home, Date.now() + 40 * day);
  assert.equal(copies().length, 0);
});

// In the first case the value stands on the line after `api_key`, so emptying that line alone
// wouldn't be enough. In the second each letter is followed by a zero byte, so a search through
// the bytes as UTF-8 text wouldn't find the name.
for (const [what, text] of [
  ['on a line of its own', Buffer.from('model:\n  api_key: >-\n    sk-secret\nx: [\n')],
  ['in the encoding of some editors', Buffer.from('\uFEFFmodel:\n  api_key: sk-secret\n', 'utf16le')],
] as const) {
  test(`copies hold no model key ${what}`, () => {
    const home = agentHome('');
    writeFileSync(agentConfigPath(home), text);
    repairConfigYamlFile(home, silentLog);
    const [copy = ''] = readdirSync(home).filter((name) => name.startsWith('config.yaml.bak-'));
    // Latin-1 turns each byte into one character, and without the zero bytes UTF-16 reads like
    // plain text. One pair of checks thus serves both encodings.
    const kept = readFileSync(join(home, copy), 'latin1').replaceAll('\0', '');
    assert.match(kept, /model:\n {2}api_key:/);
    assert.doesNotMatch(kept, /secret/);
    // The settings in use must keep the key; it is taken out of the copy alone.
    assert.match(configOf(home), /secret/);
  });
}

test('skill folders are added once, also to a file that has to be mended first', () => {
  // The path is broken over two lines. Joined, it contains a colon and a space, so it needs quotes
  // to stay a text and not become a record.
  const home = agentHome('skills:\n  external_dirs:\n    - /my\n      skills: new\n');
  assert.deepEqual(ensureQuorvaneSkillsExternalDir(home, '/more'), { changed: true });
  // Another spelling of the folder just added: it resolves to /more, so nothing may be written.
  assert.deepEqual(ensureQuorvaneSkillsExternalDir(home, '/other/../more/'), { changed: false });
  assert.equal(configOf(home), "skills:\n  external_dirs:\n    - '/my skills: new'\n    - /more\n");
  assert.equal(readdirSync(join(home, 'backups')).length, 1);
  // This damage isn't mended on the way; the caller gets a flag instead of an exception.
  writeFileSync(agentConfigPath(home), 'a: [');
  assert.deepEqual(ensureQuorvaneSkillsExternalDir(home, '/x'), { changed: false, unparseable: true });
});

const appConfig: AppConfig = {
  brain: { profiles: { default: { provider: 'Anthropic', model: 'claude', baseUrl: 'https://api.example' } } },
  workerApiKeys: { anthropic: 'sk-1' },
};
/**
 * Has no key, yet it must count as a working model: the tests below rely on it being left alone,
 * and on backups that hold it being accepted.
 */
const complete = 'model:\n  default: mine\n  provider: custom\n  base_url: http://127.0.0.1:1\n';

test('a lost model comes back from the application’s settings, tried at most every 30 seconds', () => {
  const home = agentHome('agent:\n  a: 1\n');
  let clock = 0;
  const heal = (settings: AppConfig) => healAgentModelConfig(settings, home, silentLog, () => clock);
  // An attempt without success counts as well. It was made at 0, so at 29,999 even settings that
  // would do are turned away, and at 30,000 the wait is over.
  assert.equal(heal({}), false);
  clock = 29_999;
  assert.equal(heal(appConfig), false);
  clock = 30_000;
  assert.equal(heal(appConfig), true);
  // The provider is written "Anthropic" but its key is filed under "anthropic", so the model comes
  // back only if the name is put in lower case first.
  assert.match(
    configOf(home),
    /^model:\n {2}default: claude\n {2}provider: custom\n[\s\S]*api_mode: anthropic_messages\n/,
  );
  writeFileSync(agentConfigPath(home), complete);
  // Late enough for another attempt, so the refusal comes from the working model and not from the
  // wait.
  clock = 60_000;
  assert.equal(heal(appConfig), false);
  assert.equal(configOf(home), complete);
});

test('a local model needs no key, another one finds it in the agent’s own file', () => {
  const home = agentHome();
  const keyFor = (provider: string) => {
    const profile = { provider, model: 'm', baseUrl: 'http://127.0.0.1:1' };
    return resolveModelAnchorFromAppConfig({ brain: { profiles: { default: profile } } }, home)?.apiKey;
  };
  assert.equal(keyFor('ollama'), 'local-no-key');
  // Without a key there is no anchor at all, not one with an empty key.
  assert.equal(keyFor('zhipu'), undefined);
  writeFileSync(join(home, '.env'), 'ZHIPUAI_API_KEY=sk-2\n');
  assert.equal(keyFor('zhipu'), 'sk-2');
});

test('a lost model comes back from the newest backup of the same account', () => {
  const deviceRoot = agentHome();
  // `time` is in seconds, as `utimesSync` takes it. It decides which backup is the newest,
  // whatever the number in the folder's name.
  const backUp = (folder: string, account: string, model: string, time: number) => {
    const path = join(deviceRoot, folder, account, 'quorvane-agent', 'config.yaml');
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, complete.replace('mine', model));
    utimesSync(path, time, time);
  };
  backUp('accounts.bak-1', 'me', 'newer', 2000);
  backUp('accounts-archive-2', 'me', 'older', 1000);
  // The newest of the three, but of another account: it must not be chosen.
  backUp('accounts.bak-3', 'other', 'not mine', 3000);
  // The file can't be empty here, because the recovery leaves a home without settings alone.
  const home = agentHome('# kept\nproviders:\n  x: {}\n');
  assert.equal(recoverOrphanedModelConfig(home, deviceRoot, 'me', silentLog), true);
  // The backup has no providers, so those of the home stay, as does the comment; just the model is
  // added.
  assert.equal(configOf(home), `# kept\nproviders:\n  x: {}\n${complete.replace('mine', 'newer')}`);
  // The model works again, so a second run must not replace it.
  assert.equal(recoverOrphanedModelConfig(home, deviceRoot, 'me', silentLog), false);
  assert.equal(readFileSync(`${agentConfigPath(home)}.pre-recover-bak`, 'utf8'), '# kept\nproviders:\n  x: {}\n');
});
