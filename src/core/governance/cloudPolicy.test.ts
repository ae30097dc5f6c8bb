/*
 * Checks signed policies from the raw envelope up to the timed fetching, with a key pair made anew
 * for the run. One table of cases goes straight to openEnvelope; the tests after it run
 * CloudPolicy and startPolicyCloud with made-up answers, clocks and timers. The test of the kept
 * policy is one long sequence: its steps share a scope, a clock and an answer that is swapped
 * between fetches, so their order matters.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { mock, test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { emptyDevice } from '../accounts/testing/homes.ts';
import { CloudPolicy, type CloudResult, openEnvelope, policyKey, startPolicyCloud } from './cloudPolicy.ts';

const { publicKey, privateKey } = generateKeyPairSync('ed25519');

/**
 * Signs first and lets `change` alter the signature afterwards, so a case can break one part and
 * leave the rest valid. A text is signed as it stands, which is how '[]' gets a good signature
 * without being a record.
 */
function envelope(policy: unknown, change: (signature: Buffer) => Buffer = (signature) => signature) {
  const payload = Buffer.from(typeof policy === 'string' ? policy : JSON.stringify(policy));
  const signature = change(sign(null, payload, privateKey));
  return { payload: payload.toString('base64url'), signature: signature.toString('base64url') };
}
/**
 * The account is a number here and a text where it is in use; openEnvelope compares both as texts,
 * so 42 matches '42'.
 */
const good = { expiresAt: 1000, account: 42, requirements: { rules: { 'approval.autoReview': { set: false } } } };

for (const [what, given, account, outcome] of [
  ['for the account in use', envelope(good), '42', 'payload'],
  ['for any account', envelope({ expiresAt: 1 }), undefined, 'payload'],
  ['for another account', envelope(good), '43', 'account-mismatch'],
  ['while nobody is signed in', envelope(good), undefined, 'account-unknown'],
  ['that is no envelope', { payload: 'e30' }, '42', 'bad-envelope'],
  ['with foreign letters', { ...envelope(good), payload: 'e3 0' }, '42', 'bad-encoding'],
  ['with a short signature', envelope(good, (bytes) => bytes.subarray(1)), '42', 'bad-encoding'],
  [
    'with a long signature',
    envelope(good, (bytes) => Buffer.concat([bytes, bytes.subarray(0, 1)])),
    '42',
    'bad-encoding',
  ],
  [
    'that somebody changed',
    { ...envelope(good), payload: envelope({ expiresAt: 9e9 }).payload },
    '42',
    'bad-signature',
  ],
  ['that never ends', envelope({ expiresAt: 'never' }), '42', 'bad-payload'],
  ['that is no record', envelope('[]'), '42', 'bad-payload'],
  ['beyond all measure', envelope({ expiresAt: 1, x: 'x'.repeat(1_048_576) }), '42', 'bad-encoding'],
] as const) {
  test(`a policy ${what} gives ${outcome}`, () => {
    const opened = openEnvelope(given, publicKey, account);
    assert.equal('error' in opened ? opened.error : 'payload', outcome);
  });
}

test('the last good policy holds until it ends, whatever comes instead, and over a restart', async () => {
  const scope = new AccountScope(emptyDevice());
  const { x = '' } = publicKey.export({ format: 'jwk' });
  let now = 0;
  let answer: () => unknown = () => envelope(good);
  // Another instance over the same scope stands for a restart: it knows only what an earlier one
  // has stored.
  const open = () =>
    new CloudPolicy({
      scope,
      fetchEnvelope: async () => answer(),
      publicKey: () => policyKey(x),
      accountId: () => '42',
      now: () => now,
    });
  const policy = open();
  const told = ({ status, requirements, message }: CloudResult) => [status, requirements?.rules.size, message];
  assert.deepEqual(told(await policy.fetch()), ['applied', 1, undefined]);
  answer = () => {
    throw new Error('offline');
  };
  const unreachable = '连不上企业策略服务，会自动重试';
  assert.deepEqual(told(await open().fetch()), ['cached', 1, unreachable]);
  // Still 64 bytes long, so it passes the length check and fails in the verification itself.
  answer = () => envelope({ ...good, requirements: {} }, (bytes) => Buffer.from(bytes).fill(0));
  const forged = '收到的企业策略签名不对，没有采用，请联系企业管理员';
  assert.deepEqual(told(await policy.fetch()), ['cached', 1, forged]);
  assert.equal((await open().kept()).status, 'cached');
  // The end counts as over: expiresAt 1000 <= now 1000. With nothing left to fall back on, fetch
  // returns the refusal of the new answer.
  now = 1000;
  assert.deepEqual(told(await policy.fetch()), ['rejected', undefined, forged]);
  assert.equal((await policy.kept()).status, 'expired');
  // Withdrawn: what was kept doesn't come back.
  now = 0;
  // A valid policy without requirements is stored over the kept one, so turning the clock back
  // can't revive the old rules.
  answer = () => envelope({ expiresAt: 2000 });
  assert.deepEqual(told(await policy.fetch()), ['applied', undefined, undefined]);
  assert.equal((await open().kept()).requirements, undefined);
});

test('the strictest limits stand in for a signed policy that says nothing readable', async () => {
  const policy = new CloudPolicy({
    scope: new AccountScope(emptyDevice()),
    fetchEnvelope: async () => envelope({ expiresAt: 1000, requirements: ['no', 'policy'] }),
    publicKey: () => publicKey,
    accountId: () => '42',
    now: () => 0,
  });
  const { status, requirements, issues } = await policy.fetch();
  assert.deepEqual([status, requirements?.conversationModes?.allowed, issues?.length], ['applied', ['ask'], 1]);
});

test('the service is asked after 5 seconds, then every 6 hours, and only changes are told', async () => {
  // setImmediate stays real, because `pass` needs it to let the pending promises finish after a
  // tick.
  mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const told: string[] = [];
  let status: CloudResult['status'] = 'applied';
  const cloud = startPolicyCloud({
    fetch: async () => ({ status }),
    onChange: (result) => void told.push(result.status),
    logger: silentLog,
  });
  const pass = async (ms: number) => {
    mock.timers.tick(ms);
    await new Promise(setImmediate);
  };
  await pass(4999);
  assert.deepEqual(told, []);
  await pass(1);
  assert.deepEqual(told, ['applied']);
  status = 'cached';
  // The interval runs from the start, not from the first request: 5,000 ms have gone, and
  // 21,595,000 more make the 6 hours. 'cached' with the same requirements counts as 'applied', so
  // nothing is told.
  await pass(6 * 3_600_000 - 5000);
  assert.deepEqual(told, ['applied']);
  status = 'rejected';
  assert.equal((await cloud.refresh()).status, 'rejected');
  assert.deepEqual(told, ['applied', 'rejected']);
  status = 'none';
  const late = cloud.refresh();
  // Stops while the request is under way: the caller still gets its result, but onChange isn't
  // called.
  cloud.stop();
  await late;
  assert.equal(told.length, 2);
  mock.timers.reset();
});
