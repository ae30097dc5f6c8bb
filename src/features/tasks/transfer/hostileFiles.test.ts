/*
 * Feeds odd super task files to the reading code and checks what is refused, with which code, and
 * what is quietly dropped. Most cases start from `sound`, are gzipped and sealed with `keys`, and
 * go through `decodeSuperTaskFile`, so that a refusal is about the contents and not about the
 * seal. Others hand objects straight to `validateSuperTaskPackage`, or edited bytes to
 * `parseFile`. The shared constants are spread into new objects and not changed, so the tests
 * don't depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { decodeSuperTaskFile, normalizeExportPassword, parseFile, sealQvtaskPayload } from './sealedFile.ts';
import { validateSuperTaskPackage } from './validate.ts';

/**
 * Holds no password, which is why the case with connectors below is refused.
 */
const keys = { appKey: 'Quorvane/super-task-transfer/v1/0123456789abcdef0123456789abcdef' };

const start = { id: 'start', type: 'start', next: ['end'], config: {} };
const end = { id: 'end', type: 'end', next: [], config: {} };
const workflowDef = { name: 'x', description: '', version: 1, nodes: [start, end] };
const task = { key: 'k0', name: 'x', workflowDef, members: [] };
const sound = {
  ...{ kind: 'quorvane-super-task', version: 1, exportedAt: 1, appVersion: '1' },
  ...{ tasks: [task], refs: { connectors: [], roles: [] } },
};
/**
 * `nested(2)` is `{"a":{"a":1}}`: as many objects as `depth` says, around the number 1.
 */
const nested = (depth: number) => JSON.parse(`${'{"a":'.repeat(depth)}1${'}'.repeat(depth)}`);
const withConfig = (config: unknown) => ({
  ...sound,
  tasks: [{ ...task, workflowDef: { ...workflowDef, nodes: [{ ...start, config }, end] } }],
});
/**
 * `def` is spread last into the transport, so it adds to the defaults or replaces them: `{ env: {
 * A: 'x' } }` gives the `npx` connector an environment.
 */
const connector = (def: object, secrets: object = {}) => ({
  ...sound,
  connectors: [{ def: { id: 'crm', transport: { kind: 'stdio', command: 'npx', args: [], ...def } }, secrets }],
});

test('a sound package comes through unchanged', async () => {
  const file = await sealQvtaskPayload(gzipSync(JSON.stringify(sound)), keys);
  assert.deepEqual(await decodeSuperTaskFile(file, keys), sound);
});

// Text is sealed as it stands, anything else as JSON. The 65 MiB of spaces shrink to very little
// under gzip, so that case is about the unpacked size and not about the size of the file.
for (const [what, content, code, message] of [
  ['no package', '[]', 'invalid', /没有超级任务/],
  ['text that is no JSON', '{', 'corrupt', /已损坏/],
  ['a package that unpacks to too much', ' '.repeat(65 * 1024 * 1024), 'too_large', /解开后内容太大/],
  ['a task twice', { ...sound, tasks: [task, task] }, 'invalid', /不完整/],
  ['no tasks', { ...sound, tasks: [] }, 'invalid', /不完整/],
  [
    'an unknown kind of step',
    { ...sound, tasks: [{ ...task, workflowDef: { nodes: [{ ...start, type: 'shell' }] } }] },
    'invalid',
    /不完整/,
  ],
  [
    '100,000 steps',
    { ...sound, tasks: [{ ...task, workflowDef: { nodes: Array(100_000).fill(start) } }] },
    'invalid',
    /步骤太多/,
  ],
  ['settings that are nested too deep', withConfig(nested(25)), 'invalid', /嵌套太深/],
  ['connectors without a password', connector({}), 'invalid', /没设密码/],
  [
    'a connector with a line break in its key',
    connector({ env: { A: 'x\nB=y' } }),
    'invalid',
    /「crm」的配置项「A」不合法/,
  ],
  ['21 connectors', { ...sound, connectors: Array(21).fill({}) }, 'invalid', /连接器太多/],
] as const) {
  test(`refuses ${what}`, async () => {
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    const file = await sealQvtaskPayload(gzipSync(text), keys);
    // The expected object is compared field by field, and its regular expression is matched
    // against the message.
    await assert.rejects(decodeSuperTaskFile(file, keys), { name: 'SuperTaskTransferError', code, message });
  });
}

test('no name in a file changes what an object is', () => {
  // `JSON.parse` makes `__proto__` an ordinary field of its own. In an object literal it would set
  // the prototype instead, and the validation would have nothing to drop.
  const config = JSON.parse('{"goal":"x","__proto__":{"isAdmin":true},"constructor":1}');
  const [node] = validateSuperTaskPackage(withConfig(config)).tasks[0]?.workflowDef.nodes ?? [];
  assert.deepEqual(node?.config, { goal: 'x' });
  assert.equal(Object.getPrototypeOf(node?.config), Object.prototype);
});

const trigger = (kind: string, fields: object) => ({ id: 'a', kind, ...fields });
const query = { source: 'db:a', sql: 'SELECT 1\nFROM a', watermarkColumn: 'id' };
// An interval of 1 is raised to 5, 7.9 is cut to 7, and the unknown `mode` goes. `undefined`
// stands for a trigger that is dropped as a whole.
for (const [given, kept] of [
  [trigger('data_change', { ...query, intervalMin: 1 }), { ...query, intervalMin: 5 }],
  [trigger('data_change', { ...query, intervalMin: 7.9, mode: 'all' }), { ...query, intervalMin: 7 }],
  [trigger('data_change', { ...query, source: '' }), undefined],
  [trigger('cron', { misfirePolicy: 'skip' }), undefined],
  [trigger('shell', { command: 'rm' }), undefined],
] as const) {
  test(`of the trigger ${JSON.stringify(given)} ${kept ? 'only what is known' : 'nothing'} stays`, () => {
    const withTrigger = { ...sound, tasks: [{ ...task, workflowDef: { ...workflowDef, triggers: [given] } }] };
    const { triggers } = validateSuperTaskPackage(withTrigger).tasks[0]?.workflowDef ?? {};
    // With `kept` undefined this expects no `triggers` at all; an empty list would fail.
    assert.deepEqual(triggers, kept && [trigger(given.kind, kept)]);
  });
}

test('whatever is wrong with the first lines of a file is told apart', async () => {
  // In latin1 each byte is one character, so the text can be edited and turned back without
  // changing the other bytes.
  const file = (await sealQvtaskPayload(Buffer.from('x'), keys)).toString('latin1');
  const [, line = ''] = file.split('\n');
  const header = JSON.parse(line);
  const withHeader = (changed: string) => file.replace(line, changed);
  // Taken out to be put back last: the same values in another order must still count as tampered,
  // like one added space.
  const { iv, salt, ...others } = header;
  for (const [bytes, code] of [
    ['QVTASK2\n', 'unsupported_version'],
    ['QVTASK10\n', 'unsupported_version'],
    ['QVTASK\n', 'not_qvtask'],
    ['QVTASK1 \n', 'not_qvtask'],
    ['PK', 'not_qvtask'],
    ['QVTASK1\n', 'corrupt'],
    [withHeader(JSON.stringify({ ...header, v: 2 })), 'unsupported_version'],
    [withHeader(JSON.stringify({ ...header, v: '1' })), 'corrupt'],
    [withHeader(JSON.stringify({ ...header, salt: 'AAAA' })), 'corrupt'],
    [withHeader('x'.repeat(1025)), 'corrupt'],
    [withHeader(line.replace(',', ', ')), 'tampered'],
    [withHeader(JSON.stringify({ ...others, iv, salt })), 'tampered'],
    [file.slice(0, file.indexOf(line) + line.length + 1), 'corrupt'],
    ['x'.repeat(20 * 1024 * 1024 + 1), 'too_large'],
  ] as const) {
    // `parseFile` gets no key, so these refusals need none. The label is cut to 80 characters
    // because one input is over 20 MiB.
    assert.throws(() => parseFile(Buffer.from(bytes, 'latin1')), { code }, JSON.stringify(bytes.slice(0, 80)));
  }
});

test('the characters of a password are counted as people see them', () => {
  // An emoji like this has a `length` of 2. Five of them have a `length` of 10 and are still too
  // few, while six are enough; 128 characters pass and 129 don't.
  for (const password of ['😀'.repeat(6), 'x'.repeat(128)]) assert.equal(normalizeExportPassword(password), password);
  for (const password of ['😀'.repeat(5), 'x'.repeat(129), 123456]) {
    assert.throws(() => normalizeExportPassword(password), { code: 'bad_export_password' });
  }
});
