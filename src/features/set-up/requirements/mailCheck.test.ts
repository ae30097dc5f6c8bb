/*
 * Runs the mailbox check against a fake mail service that remembers what it was told to save. A
 * table sends form values through the ask's `apply` and compares either the saved account or the
 * error text. A last test covers when the check asks at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkMail, type MailAccount, type MailSetUp } from './mailCheck.ts';

const about = { key: 'mail', kind: 'credential', title: 'Mail' };

/**
 * Each call makes its own `saved` list, so accounts kept in one test can't show up in another. The
 * password "wrong" is the one that `verify` refuses.
 */
function mailbox(configured: boolean) {
  const saved: MailAccount[] = [];
  const mail: MailSetUp = {
    isConfigured: () => configured,
    verify: async ({ password }) => (password === 'wrong' ? '535' : undefined),
    save: async (account) => void saved.push(account),
  };
  return { mail, saved };
}

// An object lists the fields that the saved account must have; a pattern must match the refusal.
// The first row also shows that the spaces around a password survive.
for (const [values, outcome] of [
  [
    { address: 'me@qq.com', password: ' code ' },
    { smtpHost: 'smtp.qq.com', smtpPort: '465', password: ' code ' },
  ],
  [
    { address: 'me@outlook.com', password: 'code' },
    { smtpHost: 'smtp-mail.outlook.com', smtpPort: '587' },
  ],
  [{ address: 'me@firm.example', password: 'code', smtpHost: 'mail.firm.example' }, { smtpHost: 'mail.firm.example' }],
  [{ address: 'me@firm.example', password: 'code' }, /firm\.example.*SMTP/],
  [{ address: 'me@qq.com', password: 'code', smtpPort: 'x' }, /465/],
  [{ address: 'me at qq.com', password: 'code' }, /格式不对/],
  [{ address: 'me@qq.com', password: ' ' }, /请填写/],
  [{ address: 'me@qq.com', password: 'wrong' }, /535/],
] as const) {
  test(`the mailbox ${JSON.stringify(values)} is ${outcome instanceof RegExp ? 'refused' : 'kept'}`, async () => {
    const { mail, saved } = mailbox(false);
    const check = checkMail(mail, about, false);
    const error = check.state === 'ask' ? await check.ask.apply?.({ ...values }) : assert.fail(check.state);
    if (outcome instanceof RegExp) {
      assert.match(String(error), outcome);
      // A refusal must leave nothing stored, whether the form or `verify` turned the account down.
      assert.equal(saved.length, 0);
    } else assert.partialDeepStrictEqual(saved, [outcome]);
  });
}

test('a mailbox that was refused is asked for again', () => {
  const { mail } = mailbox(true);
  // In order: configured and not reported, configured but reported, and no mail service at all.
  const states = [checkMail(mail, about, false), checkMail(mail, about, true), checkMail(undefined, about, true)];
  assert.deepEqual(
    states.map(({ state }) => state),
    ['ok', 'ask', 'none'],
  );
});
