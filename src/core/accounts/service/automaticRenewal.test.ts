import assert from 'node:assert/strict';
import { beforeEach, mock, type TestContext, test } from 'node:test';
import { AutomaticRenewal } from './automaticRenewal.ts';

const SECOND = 1000;
const DAY = 86_400 * SECOND;

beforeEach(() => mock.method(console, 'warn', () => {}));

const tokenUntil = (time: number, issuedAt?: number) => {
  const claims = { exp: time / 1000, ...(issuedAt !== undefined && { iat: issuedAt / 1000 }) };
  return `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;
};

/** Renewals with the time that each came at; `renew` gives the new token, if any. */
function watched(t: TestContext, firstToken: string, renew: () => string | undefined = () => undefined) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  let token = firstToken;
  const renewals: number[] = [];
  const renewal = new AutomaticRenewal(
    () => token,
    async () => {
      renewals.push(Date.now());
      token = renew() ?? token;
    },
    Date.now,
  );
  renewal.arm();
  const pass = async (time: number, step = SECOND) => {
    for (let passed = 0; passed < time; passed += step) {
      t.mock.timers.tick(step);
      await new Promise(setImmediate);
    }
  };
  return { renewal, renewals, pass };
}

for (const [what, token, due] of [
  ['30 s', tokenUntil(30 * SECOND), [5 * SECOND]],
  ['an hour', tokenUntil(3600 * SECOND), [3510 * SECOND]],
  ['an unknown time', 'opaque', []],
] as const) {
  test(`a token that lives for ${what} is renewed at ${due}`, async (t) => {
    const { renewal, renewals, pass } = watched(t, token);
    await pass(3515 * SECOND);
    assert.deepEqual(renewals.slice(0, 1), due);
    renewal.stop();
  });
}

test('a token that lives for weeks is left alone until it is due', async (t) => {
  const { renewals, pass } = watched(t, tokenUntil(40 * DAY), () => 'opaque');
  await pass(39 * DAY, DAY / 2);
  assert.deepEqual(renewals, []);
  await pass(DAY, DAY / 2);
  assert.equal(renewals.length, 1);
});

test('a clock that is ahead leads to one needless renewal at most', async (t) => {
  const hour = 3600 * SECOND;
  const threeHoursAgo = () => tokenUntil(Date.now() - 2 * hour, Date.now() - 3 * hour);
  const { renewal, renewals, pass } = watched(t, tokenUntil(-2 * hour, -3 * hour), threeHoursAgo);
  await pass(hour, 5 * SECOND);
  assert.equal(renewals.length, 2, 'at once, and before the new one ends');
  renewal.stop();
});

test('failures are followed by ever longer waits, until a renewal succeeds', async (t) => {
  const outcomes = [undefined, undefined, undefined, undefined, tokenUntil(0), undefined, undefined];
  const { renewals, pass } = watched(t, tokenUntil(SECOND), () => outcomes[renewals.length - 1]);
  await pass(1000 * SECOND);
  const waits = renewals.map((at, index) => (at - (renewals[index - 1] ?? 0)) / SECOND);
  assert.deepEqual(waits.slice(0, 7), [5, 65, 125, 245, 305, 5, 65]);
});
