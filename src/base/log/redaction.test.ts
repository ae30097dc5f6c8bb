import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../testing/workedTime.ts';
import { findSecretSpans, isSecretKeyName, redactSecrets, redactValue } from './redaction.ts';

// Made up, and put together here so that no scanner takes them for real ones.
const random = 'q7Zr2LmX9vKp4TnB8wYc1HdF6sJg3RaE5uQoVi';
const upper = random.toUpperCase();
const openAi = `sk-${'proj-'}${random}`;
const jwt = `eyJhbGciOiJIUzI1NiJ9.${'eyJzdWIiOiI0MiJ9'}.${random}`;
const pem = `-----BEGIN RSA ${'PRIVATE'} KEY-----\nMIIEow${random}\n${random}\n-----END RSA ${'PRIVATE'} KEY-----`;

const cases: readonly (readonly [what: string, text: string, masked: string])[] = [
  [
    'a private key',
    `key file:\n${pem}\ndone`,
    'key file:\n-----BEGIN PRIVATE KEY----- *** -----END PRIVATE KEY-----\ndone',
  ],
  ['a private key cut off', pem.slice(0, 60), '-----BEGIN PRIVATE KEY----- *** -----END PRIVATE KEY-----'],
  ['a bearer header', `Authorization: Bearer ${random}`, 'Authorization: Bearer ***'],
  ['a basic header', 'authorization: basic dXNlcjpwYXNz', 'authorization: basic ***'],
  ['a header without a scheme', `"Authorization": "${random}"`, '"Authorization": "***"'],
  ['cookies', 'Set-Cookie: sid=abc123; Path=/; HttpOnly\r\nDate: now', 'Set-Cookie: ***\r\nDate: now'],
  [
    'an address with a password',
    'GET https://ann:s3cret@files.example/a?b=1',
    'GET https://ann:***@files.example/a?b=1',
  ],
  ['an address without a user', 'redis://:hunter22@10.0.0.5:6379/0', 'redis://:***@10.0.0.5:6379/0'],
  ['a password with an "@"', 'mysql://root:P@ssw0rd@db/a?to=b@c.example', 'mysql://root:***@db/a?to=b@c.example'],
  ['query parameters', '/v1?page=2&api_key=abcdef123&sig=a1b2c3d4#top', '/v1?page=2&api_key=***&sig=***#top'],
  ['a model key', `using ${openAi} now`, 'using sk-*** now'],
  ['another model key', `sk-${'ant-'}api03-${random}`, 'sk-***'],
  ['a Google key', `AIza${random}`, 'AIza***'],
  ['a GitHub token', `ghp_${random}`, 'gh*_***'],
  ['a fine-grained GitHub token', `github_pat_11ABC_${random}`, 'github_pat_***'],
  ['a GitLab token', `glpat-${random}`, 'glpat-***'],
  ['a Slack token', `xoxb-1234567890-${random}`, 'xox*-***'],
  ['an AWS key id', `ASIA${upper.slice(0, 16)}`, 'AKIA***'],
  ['a Hugging Face token', `hf_${random}`, 'hf_***'],
  ['a registry token', `npm_${random}`, 'npm_***'],
  ['an OAuth client secret', `GOCSPX-${random}`, 'GOCSPX-***'],
  ['a Context7 key', `ctx7sk-${random}`, 'ctx7sk-***'],
  ['a JSON Web Token', `got ${jwt}.`, 'got eyJ***.'],
  ['our own variables', `QUORVANE_SECRET_MAIL = "abc"`, 'QUORVANE_SECRET_MAIL = "***"'],
  [
    'environment variables',
    `OPENAI_API_KEY='${random}' DB_PASSWORD=abcdef PORT=808080`,
    "OPENAI_API_KEY='***' DB_PASSWORD=*** PORT=808080",
  ],
  ['pairs in JSON', `{"client_secret":"${random}","page":1}`, '{"client_secret":"***","page":1}'],
  [
    'pairs in JSON inside another text',
    JSON.stringify({ body: JSON.stringify({ api_key: random, page: 1 }) }),
    JSON.stringify({ body: JSON.stringify({ api_key: '***', page: 1 }) }),
  ],
  ['pairs in prose', 'db_password: hunter22, user: ann', 'db_password: ***, user: ann'],
  ['a quoted value as a whole', `password: "Hunter2,${random}!", b: 1`, 'password: "***", b: 1'],
  ['a quoted value with quotes', `{"secretAccessKey":"a\\"${random}"}`, '{"secretAccessKey":"***"}'],
  ['a line of a configuration', `aws_secret_access_key = ${random}`, 'aws_secret_access_key = ***'],
  ['a variable in a command', `export DB_PASS=${random} && ls`, 'export DB_PASS=*** && ls'],
  ['an option of a command', `db --user ann --password ${random} -v`, 'db --user ann --password *** -v'],
  ['an option in quotes', `db --api-key "a ${random}"`, 'db --api-key ***'],
  ['a password for ssh', `sshpass -p ${random} ssh host`, 'sshpass -p *** ssh host'],
  ['a password for a database', `mysqldump -u root -p${random} shop`, 'mysqldump -u root -p*** shop'],
  ['a password for another one', `PGPASSWORD=${random} psql -h db`, 'PGPASSWORD=*** psql -h db'],
  ['a password for a cache', `redis-cli -h db -a ${random} ping`, 'redis-cli -h db -a *** ping'],
  ['a password for a registry', `docker login -u ann -p ${random}`, 'docker login -u ann -p ***'],
  ["a token in the user's place", `git clone https://${random}@git.example/a`, 'git clone https://***@git.example/a'],
  ['a user with a password', `curl --user admin:${random} -s`, 'curl --user admin:*** -s'],
  ['the same in short', `curl -u 'admin:${random}' -s`, "curl -u 'admin:***' -s"],
  [
    'words that only sound secret',
    'Basic settings saved. Token refreshed, max_tokens=100000',
    'Basic settings saved. Token refreshed, max_tokens=100000',
  ],
  [
    'options that only sound secret',
    'docker run --user 1000:1000 -u C:\\a.py -u https://a.example --password-file x; mysql -p shop; mkdir -p mysql-backup',
    'docker run --user 1000:1000 -u C:\\a.py -u https://a.example --password-file x; mysql -p shop; mkdir -p mysql-backup',
  ],
  [
    'ordinary text',
    '第 3 步完成：写入 12 个文件 (https://example.com/a:b)',
    '第 3 步完成：写入 12 个文件 (https://example.com/a:b)',
  ],
];

for (const [what, text, masked] of cases) {
  test(`masks ${what}`, () => {
    assert.equal(redactSecrets(text), masked);
    // Whoever marks or cuts the spans must be as safe as whoever masks.
    const spans = findSecretSpans(text);
    const cut = spans.reduceRight((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), text);
    assert.equal(spans.length > 0, text !== masked);
    assert.equal(redactSecrets(cut).includes(random.slice(8, 24)), false);
  });
}

test('tells names of secrets from names of counters', () => {
  const secret = [
    'apiKey',
    'x-api-key',
    'openaiApiKey',
    'Authorization',
    'refresh_token',
    'Set-Cookie',
    'db_password',
    'credentials',
    'secretAccessKey',
    'dbPass',
  ];
  const open = ['max_tokens', 'token_count', 'maxToken', 'tokens', 'author', 'bypass', 'publicKey', 'keyboard'];
  assert.deepEqual([...secret, ...open].filter(isSecretKeyName), secret);
});

test('copies records without their secrets, however they are nested', () => {
  const shared = { apiKey: random, password: '', token: false, note: `Bearer ${random}` };
  const loop: Record<string, unknown> = { first: shared, second: [shared] };
  loop.self = loop;
  const masked = { apiKey: '***', password: '', token: false, note: 'Bearer ***' };
  assert.deepEqual(redactValue(loop), { first: masked, second: [masked], self: '[circular]' });
  assert.deepEqual(redactValue({ [openAi]: 1 }), { 'sk-***': 1 });
  assert.deepEqual(
    redactValue({ at: new Date(0), address: new URL('https://a:secret1@b.example/'), cause: new TypeError(openAi) }),
    {
      at: '1970-01-01T00:00:00.000Z',
      address: 'https://a:***@b.example/',
      cause: { name: 'TypeError', message: 'sk-***' },
    },
  );
});

for (const piece of [
  'password="',
  '--a-',
  ' -u a',
  'cookie:',
  'QUORVANE_SECRET_',
  'http://a:b@',
  'eyJaaaaaa',
  'mysql ',
  'docker login ',
]) {
  test(`a long text full of "${piece}" keeps nobody waiting`, () => {
    const start = workedTime();
    redactSecrets(piece.repeat(300_000 / piece.length));
    assert.ok(workedTime() - start < 2000);
  });
}
