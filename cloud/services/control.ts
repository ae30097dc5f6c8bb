// The tests' hand in the cloud: scenarios, replies of the practice model, verification codes, requests seen.

import { list, record, text } from '../../src/base/loose.ts';
import type { Accounts } from '../accounts.ts';
import type { VerificationCodes } from '../codes.ts';
import type { Service } from '../http.ts';
import { type PracticeModel, parseReply } from '../practice/model.ts';
import type { Stage } from '../stage.ts';

/**
 * Each route hands its request to an object that startCloud also gives to the rest of the cloud,
 * so what a test sets here acts on the running services. Prepared replies go to the practice model
 * that the relay was given, and the stage is the one whose intercept goes to listen. Where the
 * stage returns nothing, the answer is { ok: true }.
 */
export function controlService(
  stage: Stage,
  practice: PracticeModel,
  codes: VerificationCodes,
  accounts: Accounts,
): Service {
  return {
    routes: [
      ['POST', '/_cloud/scenario', ({ body }) => stage.add(body) ?? { ok: true }],
      ['DELETE', '/_cloud/scenario', () => stage.clear() ?? { ok: true }],
      [
        'POST',
        '/_cloud/replies',
        ({ body }) => ({ waiting: practice.prepare(list(body.replies).map(record).map(parseReply)) }),
      ],
      ['GET', '/_cloud/codes', () => codes.all()],
      // Opens an account that belongs to another one.
      [
        'POST',
        '/_cloud/members',
        ({ body }) => {
          const [phone, masterPhone] = [text(body.phone), text(body.masterPhone)];
          // Only the id goes back. The account is added without a passwordHash, unlike one opened
          // by signing in.
          return { id: accounts.add({ phone }, { masterPhone }).id };
        },
      ],
      ['GET', '/_cloud/requests', () => stage.requests],
    ],
  };
}
