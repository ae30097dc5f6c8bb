/*
 * Checks that an edit of YAML settings rewrites only what changed and leaves comments, blank
 * lines, indentation and line ends elsewhere as they were. A table gives a text, a change and the
 * exact text expected. One loop sends each entry through `patchAgentConfigText`, then reads the
 * result back and compares it with the same change made on plain data. The remaining tests cover
 * which texts `yamlProblem` turns down and that `parseSettings` hands out separate copies.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseSettings, patchAgentConfigText, type Settings, yamlProblem } from './yamlText.ts';

// biome-ignore lint/suspicious/noExplicitAny: the cases reach deep into plain data
type Change = (settings: any) => void;

const ours = `# My agent
model:
  default: "old"   # the cheap one
  # ours, don't touch
  headers: {a: 1}

# how long it may think
agent:
  max_turns: 500
  # run_budget_seconds: 60

toolsets:
- web # needed
- files
`;

/**
 * `change` runs twice, on separate copies of the settings, so it must do the same both times and
 * touch nothing but its argument.
 */
const cases: readonly [what: string, text: string, change: Change, expected: string][] = [
  [
    'a scalar, beside its comment',
    ours,
    (settings) => {
      settings.model.default = 'new';
    },
    ours.replace('"old"', 'new'),
  ],
  [
    'a new entry below settings that are switched off',
    ours,
    (settings) => {
      settings.agent.budget = 9;
      settings.cron = { wrap: false };
    },
    ours.replace('turns: 500\n', 'turns: 500\n  budget: 9\n').replace('- files\n', '- files\ncron:\n  wrap: false\n'),
  ],
  [
    'an entry that goes',
    ours,
    (settings) => {
      delete settings.agent;
    },
    ours.replace(/agent:\n.*\n.*\n/, ''),
  ],
  [
    'an item at the end of a list',
    ours,
    (settings) => settings.toolsets.push('yes'),
    ours.replace('- files\n', '- files\n- "yes"\n'),
  ],
  [
    'four blanks and no line end at the end',
    'agent:\n    max_turns: 3\n    tools:\n        a: 1',
    (settings) => {
      settings.agent.tools.b = { c: 2 };
      settings.providers = { x: { key_env: 'X' } };
    },
    'agent:\n    max_turns: 3\n    tools:\n        a: 1\n        b:\n            c: 2\nproviders:\n    x:\n        key_env: X\n',
  ],
  [
    'Windows line ends',
    'agent:\r\n  max_turns: 3\r\n\r\ncron: # later\r\n',
    (settings) => {
      settings.agent.list = ['a'];
      settings.cron = { wrap: 'no' };
    },
    'agent:\r\n  max_turns: 3\r\n  list:\r\n    - a\r\n\r\ncron: # later\r\n  wrap: "no"\r\n',
  ],
  [
    'values on one line',
    'agent: {max_turns: 3, deep: {a: [1]}} # short\nservers: {} # none yet\n',
    (settings) => {
      // Inside braces new values stay on one line, and `b, c` needs quotes because its comma would
      // split it into two items. The empty `{}` opens into a block instead and keeps its comment.
      settings.agent.deep.a = [1, 'b, c'];
      settings.agent.more = { d: null };
      settings.servers.app = { url: 'http://127.0.0.1:1' };
    },
    'agent: {max_turns: 3, deep: {a: [ 1, "b, c" ]}, more: { d: null }} # short\nservers: # none yet\n  app:\n    url: http://127.0.0.1:1\n',
  ],
  [
    'JSON',
    '{\n  "model": {"default":"a"},\n  "agent": 1\n}\n',
    (settings) => {
      settings.model.default = 'b';
      settings.agent = { x: true };
    },
    '{\n  "model": {"default": b},\n  "agent": { x: true }\n}\n',
  ],
  [
    'words that older readers take for yes, no and times',
    'a: yes\nb: 1:30\nc: 010\nd: off\n',
    (settings) => {
      // `on` gets quotes although the `yaml` package reads it as text by default; `~` can't do
      // without them, as it would come back as null.
      settings.d = 'on';
      settings.e = '~';
    },
    'a: yes\nb: 1:30\nc: 010\nd: "on"\ne: "~"\n',
  ],
  [
    'a value that others refer to',
    'keys:\n  a: &key old\n  b: *key\nmodel: &model\n  default: x\ncopy: *model\n',
    (settings) => {
      // `b` must go on saying `old`, so the first edit can't pass and `patchAgentConfigText` tries
      // again without aliases. That covers the whole text, which is why `copy` is written out too,
      // though its value stays the same.
      settings.keys.a = 'new';
    },
    'keys:\n  a: new\n  b: old\nmodel: &model\n  default: x\ncopy: { default: x }\n',
  ],
  [
    'an entry beside one that others refer to',
    'model: &model\n  default: x\ncopy: *model\nagent: 1\n',
    (settings) => {
      settings.agent = 2;
    },
    'model: &model\n  default: x\ncopy: *model\nagent: 2\n',
  ],
  [
    'texts of several lines',
    'soul: |\n  one\n\n  two\n\nfolded: >-\n  a\n  b\n',
    (settings) => {
      settings.soul = 'three';
      settings.folded = ['x'];
      settings.more = { hook: 'a\nb\n' };
    },
    'soul: three\n\nfolded:\n  - x\nmore:\n  hook: |\n    a\n    b\n',
  ],
  [
    'a new section behind a text that keeps its blank lines',
    'agent:\n  note: |+\n    hello\n\n',
    (settings) => {
      // `|+` makes the blank line part of `note`, so `more` has to come behind it; placed before,
      // `note` would lose a line end.
      settings.agent.more = 1;
      settings.providers = { x: 1 };
    },
    'agent:\n  note: |+\n    hello\n\n  more: 1\nproviders:\n  x: 1\n',
  ],
  [
    'a text of several lines deep inside',
    'a:\n  b:\n    c: old\n    d: 1\n',
    (settings) => {
      settings.a.b.c = 'one\ntwo';
    },
    'a:\n  b:\n    c: "one\\ntwo"\n    d: 1\n',
  ],
  [
    'one kind of value for another',
    'a: # why\n  b: 1\n  c:\n    - 1\nd: [1]\ne:\n',
    (settings) => {
      settings.a = 'text';
      settings.d = { f: 1 };
      settings.e = 5;
    },
    'a: text # why\nd:\n  f: 1\ne: 5\n',
  ],
  [
    'nothing but comments',
    '# nothing here yet',
    (settings) => {
      settings.a = { b: {} };
    },
    '# nothing here yet\na:\n  b: {}\n',
  ],
  [
    'a document with a head',
    '\uFEFF%YAML 1.2\n---\n# head\na: 1\n...\n',
    (settings) => {
      settings.b = 2;
    },
    '\uFEFF%YAML 1.2\n---\n# head\na: 1\nb: 2\n...\n',
  ],
  [
    'a byte-order mark right before the first entry',
    '\uFEFFa:\n  b: 1\n',
    (settings) => {
      settings.a.c = 2;
      settings.d = { e: 3 };
    },
    '\uFEFFa:\n  b: 1\n  c: 2\nd:\n  e: 3\n',
  ],
];

for (const [what, text, change, expected] of cases) {
  test(`changes only what it has to: ${what}`, () => {
    const edited = patchAgentConfigText(text, change);
    assert.equal(edited, expected);
    const wanted: Settings = parseSettings(text);
    change(wanted);
    assert.deepEqual(parseSettings(edited ?? ''), wanted);
    // A change that does nothing must give undefined, not the same text again. An expected text
    // that can't be read would throw here.
    assert.equal(
      patchAgentConfigText(expected, () => {}),
      undefined,
    );
  });
}

// Undefined marks a text that can hold settings: blanks or comments alone count as empty settings.
// `/./` takes any message, as long as there is one.
for (const [text, problem] of [
  ['  \n', undefined],
  ['# only a comment', undefined],
  ['a: 1\na: 2', /unique/],
  ['- a', /not a mapping/],
  ['just text', /not a mapping/],
  ['a: *nobody', /alias/i],
  ['a: [1', /./],
] as const) {
  test(`tells whether ${JSON.stringify(text)} can hold settings`, () => {
    if (problem) assert.match(yamlProblem(text) ?? '', problem);
    else assert.equal(yamlProblem(text), undefined);
  });
}

test('whoever changes what they read changes it for nobody else', () => {
  const text = 'list:\n  - a\n';
  // The first call leaves its result in `lastParsed`, and the second is answered from there for
  // the same text. Without the copies that `plain` makes, the pushed `b` would show up.
  (parseSettings(text).list as string[]).push('b');
  assert.deepEqual(parseSettings(text), { list: ['a'] });
});
