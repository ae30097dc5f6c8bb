// Every writer, on settings as people write them: it sets what it has to, and every other line stays.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { record } from '../../../base/loose.ts';
import {
  ensureQuorvaneVetoHookTimeout,
  removeQuorvaneConfigMcpServer,
  upsertBrowserCloudProviderLocal,
  upsertQuorvaneConfigMcpServer,
  vetoHookLimitSecondsOf,
  writeQuorvaneConfigTopLevelBlock,
} from './blocks.ts';
import { readQuorvaneConfigDocument } from './configFile.ts';
import { clearQuorvaneModelApiKey, clearQuorvaneProviderApiKey, upsertQuorvaneConfigModelDict } from './modelBlock.ts';
import { agentHome, configOf, writtenByPeople } from './testing/homes.ts';
import { ensureQuorvaneBaselineToolsets, reconcileQuorvaneDisabledToolsets } from './toolsets.ts';

/**
 * Gives no apiMode, so the cases below also show what is filled in: `chat_completions`. The
 * address lacks the closing slash that the prepared settings have.
 */
const model = { defaultName: 'new-model', provider: 'custom', baseUrl: 'https://api.example/v1', apiKey: 'sk-new' };

/**
 * One case for the loop below, which calls `write` twice on the same home: the first call has to
 * return true, the second false.
 */
interface Writer {
  readonly write: (home: string) => boolean;
  /** The lines that may go or change. */
  readonly changes: RegExp;
  /**
   * The one top-level section that may differ afterwards; all others are compared as a whole.
   */
  readonly section: string;
  /**
   * Compared name by name, so what is not listed here goes unchecked, and `undefined` demands that
   * the name is gone.
   */
  readonly expected: Readonly<Record<string, unknown>>;
}

const writers: Readonly<Record<string, Writer>> = {
  'another model': {
    // `temperature` is not part of the model passed in: the user's own 0.2 has to survive the
    // change.
    write: (home) => upsertQuorvaneConfigModelDict(home, model),
    changes: /default:|base_url:|api_key:/,
    section: 'model',
    expected: { default: 'new-model', api_key: 'sk-new', api_mode: 'chat_completions', temperature: 0.2 },
  },
  'a model without its key': {
    write: clearQuorvaneModelApiKey,
    changes: /api_key:/,
    section: 'model',
    expected: { default: 'old-model', api_key: '' },
  },
  'fewer toolsets switched off': {
    // Names are trimmed, made unique and sorted, so these three become `media`, `voice`. The file
    // has `web`, `voice`, which differs, and so it is written.
    write: (home) => reconcileQuorvaneDisabledToolsets(home, ['voice', ' media', 'voice']),
    changes: /disabled_toolsets|- web|- voice/,
    section: 'agent',
    expected: { disabled_toolsets: ['media', 'voice'], max_turns: 500, persona: 'calm' },
  },
  'no toolset switched off': {
    // An empty list deletes the name instead of leaving `[]`. The section itself stays, because
    // `max_turns` and `persona` are still in it.
    write: (home) => reconcileQuorvaneDisabledToolsets(home, []),
    changes: /disabled_toolsets|- web|- voice/,
    section: 'agent',
    expected: { disabled_toolsets: undefined, persona: 'calm' },
  },
  'our server beside the user’s': {
    // The pattern `/^$/` matches no line here, since even a blank one still carries its line end.
    // Nothing at all may go or change when something is only added.
    write: (home) => upsertQuorvaneConfigMcpServer(home, 'app-bridge', 'http://127.0.0.1:9', 'token'),
    changes: /^$/,
    section: 'mcp_servers',
    expected: {
      files: { command: 'npx', args: ['-y', 'files'] },
      'app-bridge': { url: 'http://127.0.0.1:9', headers: { Authorization: 'Bearer token' } },
    },
  },
  'a whole section': {
    // None of the prepared settings has `hooks`, so this one has to be added without touching a
    // line.
    write: (home) => writeQuorvaneConfigTopLevelBlock(home, 'hooks', { pre: [{ command: 'yes' }] }),
    changes: /^$/,
    section: 'hooks',
    expected: { pre: [{ command: 'yes' }] },
  },
};

// Four styles times six writers make 24 tests, each with a home of its own.
for (const [style, config] of Object.entries(writtenByPeople)) {
  for (const [what, { write, changes, section, expected }] of Object.entries(writers)) {
    test(`writes ${what} into settings with ${style}`, () => {
      const home = agentHome(config);
      // Has to be read before the write, as the measure for all that must not change.
      const others = readQuorvaneConfigDocument(home);
      assert.equal(write(home), true);
      const edited = configOf(home);
      // The split leaves each line its end, so a `\r\n` turned into `\n` counts as a lost line.
      // Lines with `*key` are let off because their anchor may go with the old model key; their
      // value is still compared below.
      const stays = config.split(/(?<=\n)/).filter((line) => !changes.test(line) && !line.includes('*key'));
      const left = new Set(edited.split(/(?<=\n)/));
      assert.deepEqual(
        stays.filter((line) => !left.has(line)),
        [],
      );
      const settings = readQuorvaneConfigDocument(home);
      const written = record(settings?.[section]);
      for (const [name, value] of Object.entries(expected)) assert.deepEqual(written[name], value, name);
      // Setting the section to 0 on both sides hides the edited part, and also evens out a section
      // that did not exist before, such as `hooks`.
      assert.deepEqual({ ...settings, [section]: 0 }, { ...others, [section]: 0 });
      // The same write again finds nothing to do and must say so.
      assert.equal(write(home), false);
    });
  }
}

// Without a `model` section the new one goes above even the leading comment. The model under
// `auxiliary.compression` changes from `old` to `new-model`, while its provider `main` stays. A
// context length of 1000.5 is written as 1000.
test('a new model section stands on top, and the summing-up model follows', () => {
  const home = agentHome('# mine\nauxiliary:\n  compression:\n    provider: main\n    model: old\n');
  upsertQuorvaneConfigModelDict(home, { ...model, apiMode: 'anthropic_messages', contextLength: 1000.5 });
  assert.equal(
    configOf(home),
    `model:
  default: new-model
  provider: custom
  base_url: https://api.example/v1
  api_key: sk-new
  api_mode: anthropic_messages
  context_length: 1000
# mine
auxiliary:
  compression:
    provider: main
    model: new-model
`,
  );
});

const written = `model:
  default: new-model
  provider: custom
  base_url: https://api.example/v1
  api_key: sk-new
  api_mode: chat_completions
`;
// The whole text is compared: `{}` goes but its line end stays, the byte-order mark remains the
// very first character, and a bare name gives way to a full section. In the last case `replace`
// changes only the first `model`, which is the key, not the one in `new-model`.
for (const [what, before, after] of [
  ['nothing but an empty record', '{}\n', `\n${written}`],
  ['a byte-order mark', '\uFEFFa: 1\n', `\uFEFF${written}a: 1\n`],
  ['only the name of a model', 'model: old\na: 1\n', `${written}a: 1\n`],
  ['a quoted name', '"model":\n  default: old\n', written.replace('model', '"model"')],
] as const) {
  test(`a model can be chosen in settings with ${what}`, () => {
    const home = agentHome(before);
    upsertQuorvaneConfigModelDict(home, model);
    assert.equal(configOf(home), after);
  });
}

// The two addresses differ only in capitals and a closing slash, so they count as one and `X-Team`
// stays, while the browser-like `User-Agent` and the empty `X-No` go. The second write has another
// address and takes all the headers away.
test('headers stay with their address; models that can think are declared once', () => {
  const home = agentHome(
    'model:\n  base_url: https://API.deepseek.com/v1/\n  extra_headers: {X-Team: a, User-Agent: Mozilla/5.0 (compatible; MediaClient/1.0), X-No: }\n',
  );
  const baseUrl = 'https://api.deepseek.com/v1';
  // Two spellings of one name, a blank and an unknown name: at most one entry may come of them.
  const otherModels = ['deepseek-reasoner', 'DeepSeek-Reasoner', ' ', 'unheard-of'];
  upsertQuorvaneConfigModelDict(home, { ...model, baseUrl, extraHeaders: { 'X-New': 'b' }, otherModels });
  const written = () => record(readQuorvaneConfigDocument(home)?.model);
  assert.deepEqual(written().extra_headers, { 'X-Team': 'a', 'X-New': 'b' });
  assert.ok(Object.keys(record(written().models)).length <= 1);
  upsertQuorvaneConfigModelDict(home, model);
  assert.equal(written().extra_headers, undefined);
});

// `dashscope` covers the entry named `qwen` and also `mine`, by its `key_env`. An entry left with
// nothing becomes `{}`, and `other` keeps its key.
test('a cleared key goes from every entry of its provider', () => {
  const home = agentHome(
    'providers:\n  qwen:\n    api_key: a\n  mine:\n    key_env: DASHSCOPE_API_KEY\n    api_key: b\n  other:\n    api_key: c\n',
  );
  assert.equal(clearQuorvaneProviderApiKey(home, 'dashscope'), true);
  assert.equal(
    configOf(home),
    'providers:\n  qwen: {}\n  mine:\n    key_env: DASHSCOPE_API_KEY\n  other:\n    api_key: c\n',
  );
});

test('our server goes together with an empty section', () => {
  const home = agentHome('a: 1\nmcp_servers: {}\n');
  upsertQuorvaneConfigMcpServer(home, 'app-bridge', 'http://127.0.0.1:9', 'token');
  assert.equal(removeQuorvaneConfigMcpServer(home, 'other'), false);
  assert.equal(removeQuorvaneConfigMcpServer(home, 'app-bridge'), true);
  assert.equal(configOf(home), 'a: 1\n');
});

test('missing toolsets join the list, however it is written', () => {
  // A single name counts as a list of one: `web` becomes `web`, `files`, `voice`. The empty file
  // gets them in the order given, hence the sorting before the comparison.
  for (const config of ['toolsets: [web, "files"]\n', 'toolsets:\n- web\n- files\n', 'toolsets: web\n', '']) {
    const home = agentHome(config);
    assert.equal(ensureQuorvaneBaselineToolsets(home, ['files', 'web', 'voice']), true);
    assert.deepEqual([readQuorvaneConfigDocument(home)?.toolsets].flat().sort(), ['files', 'voice', 'web']);
    assert.equal(ensureQuorvaneBaselineToolsets(home, ['voice']), false);
  }
});

// The line is added when the section is missing, is `{}` or is a block without `cloud_provider`. A
// provider already chosen, a section with only a comment and a filled inline record stay as they
// are.
for (const [text, changed] of [
  ['a: 1\n', true],
  ['browser: {}\n', true],
  ['browser:\n    headless: true\n', true],
  ['browser:\n  cloud_provider: hosted\n', false],
  ['browser: # later\n', false],
  ['browser: {headless: true}\n', false],
] as const) {
  test(`${changed ? 'shows' : 'leaves'} the browser with ${JSON.stringify(text)}`, () => {
    const edited = upsertBrowserCloudProviderLocal(text);
    assert.equal(edited.changed, changed);
    if (changed) assert.match(edited.content, /^browser:\n(.*\n)* +cloud_provider: local {2}# .+\n$/m);
    else assert.equal(edited.content, text);
  });
}

// Zero means no limit and a number in quotes counts. A missing, negative or non-numeric value
// falls back to 60.
for (const [limit, seconds] of [
  ['', 60],
  ['0', Number.POSITIVE_INFINITY],
  ['"90"', 90],
  ['-1', 60],
  ['true', 60],
] as const) {
  test(`a hook limit of ${limit || 'nothing'} means ${seconds} seconds and is only raised`, () => {
    const home = agentHome(`plugins:\n  hook_timeout_seconds: ${limit}\n  other: 1\n`);
    assert.equal(vetoHookLimitSecondsOf(readQuorvaneConfigDocument(home) ?? {}), seconds);
    assert.equal(ensureQuorvaneVetoHookTimeout(home, 59.5), false);
    // 59.5 lies below every limit here, so nothing was written before. 99.5 raises 60 and 90, but
    // not infinity.
    assert.equal(ensureQuorvaneVetoHookTimeout(home, 99.5), seconds < 100);
    assert.equal(record(readQuorvaneConfigDocument(home)?.plugins).other, 1);
  });
}
