import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../../base/log/auditTrail.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type IdentityChecks, localIdentity, verdictIn } from './localIdentity.ts';
import { revealSecret } from './secretReveal.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'reveal-'));

/**
 * Each call gets a new home and a new audit trail, so the entries a test reads afterwards come
 * from its own request.
 */
function reveal(request: Sent<'SECRET_REVEAL'>, isUser = true) {
  const home = emptyFolder();
  writeFileSync(join(home, 'config.yaml'), 'auxiliary:\n  vision:\n    api_key: sk-vision\n');
  openAuditTrail(emptyFolder());
  // The two keys lie in different places, one in the saved keys and one in the default profile.
  // The profile spells its provider `DeepSeek` while the request says `deepseek`, so the match has
  // to ignore case.
  const appConfig = {
    workerApiKeys: { openai: 'sk-openai' },
    brain: { profiles: { default: { provider: 'DeepSeek', apiKey: 'sk-deepseek' } } },
  };
  const requireLocalIdentity = localIdentity({ confirm: async () => isUser });
  return revealSecret({ appConfig, agentHome: () => home, requireLocalIdentity }, request);
}

// The last two rows fail for different reasons: `../x` is no acceptable name, whatever the scope,
// whereas `vision` is one but `passwords` is no known scope.
for (const [request, answer, result] of [
  [{ scope: 'model-provider', provider: 'OpenAI' }, { value: 'sk-openai' }, 'ok'],
  [{ scope: 'model-provider', provider: 'deepseek' }, { value: 'sk-deepseek' }, 'ok'],
  [{ scope: 'model-provider', provider: 'xai' }, { value: '', reason: 'NOT_CONFIGURED' }, 'fail'],
  [{ scope: 'aux-slot', slot: 'vision' }, { value: 'sk-vision' }, 'ok'],
  [{ scope: 'aux-slot', slot: '../x' }, { value: '', reason: 'BAD_REQUEST' }, 'fail'],
  [{ scope: 'passwords', slot: 'vision' }, { value: '', reason: 'BAD_REQUEST' }, 'fail'],
] as const) {
  test(`${JSON.stringify(request)} is answered with ${JSON.stringify(answer)} and audited`, async () => {
    assert.deepEqual(await reveal(request), answer);
    const [entry] = listAudit();
    assert.partialDeepStrictEqual(entry, { actor: 'user', action: 'secret.view', result });
    // Every key in the setup begins with `sk-`, so this one pattern shows that none got into the
    // entry.
    assert.doesNotMatch(JSON.stringify(entry), /sk-/);
  });
}

test('nobody else sees a key, and the attempt is audited', async () => {
  const refused = { value: '', reason: 'IDENTITY_REQUIRED', message: 'IDENTITY_REJECTED' };
  assert.deepEqual(await reveal({ scope: 'model-provider', provider: 'openai' }, false), refused);
  assert.partialDeepStrictEqual(listAudit(), [{ result: 'deny', subject: 'model-provider:openai' }]);
});

for (const [what, checks, answer] of [
  [
    'the system decides',
    { system: { method: 'touch-id', verify: async () => false } },
    { ok: false, method: 'touch-id' },
  ],
  [
    'where it is not set up, a question does',
    { system: { method: 'touch-id', verify: async () => undefined } },
    { ok: true, method: 'confirm' },
  ],
  [
    'a failed check is a refusal',
    { system: { method: 'touch-id', verify: () => Promise.reject(new Error()) } },
    { ok: false },
  ],
] as const satisfies readonly (readonly [string, Partial<IdentityChecks>, object])[]) {
  test(`${what}`, async () => {
    // The question would always be answered with yes here, so a refusal can only come from the
    // system check.
    const check = localIdentity({ confirm: async () => true, ...checks });
    assert.partialDeepStrictEqual(await check('secret-reveal'), answer);
  });
}

test('whoever was just checked is asked again only after a while, or when the clock was set back', async () => {
  let now = 0;
  const check = localIdentity({ confirm: async () => true, now: () => now });
  const methods: string[] = [];
  // The loop assigns to the outer `now`, which the clock reads. At 0 the user is asked; a minute
  // later that answer still holds; after an hour it has run out and is renewed. Half an hour lies
  // before this last check, so the clock went back and the user is asked again.
  for (now of [0, 60_000, 3_600_000, 1_800_000]) methods.push((await check('secret-reveal')).method);
  assert.deepEqual(methods, ['confirm', 'cached', 'confirm', 'confirm']);
});

// `undefined` means that the check couldn't be made, so another way may be tried. Once `ASKING`
// was written, anything short of `Verified` is a no, even if the output just ends there.
for (const [output, verdict] of [
  ['', undefined],
  ['UNAVAILABLE\r\n', undefined],
  ['ASKING\r\nVerified\r\n', true],
  ['ASKING\r\nCanceled\r\n', false],
  ['ASKING\r\n', false],
] as const) {
  test(`a check that wrote ${JSON.stringify(output)} means ${verdict}`, () => assert.equal(verdictIn(output), verdict));
}
