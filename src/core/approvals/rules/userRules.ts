// The user's own command rules, and what else that file says: whether a model reviews what waits for a yes, and how long an
// agent waits for it. People may edit the file by hand, so it is read anew whenever it has changed. While it is damaged,
// nothing is added to it.

import { readFileSync, statSync } from 'node:fs';
import { CodedError } from '../../../base/codedError.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile, quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { finiteNumber, isRecord, type Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import type { ExecPolicyRule } from './rule.ts';
import { rulesStillHolding } from './validate.ts';

export interface UserPolicy {
  readonly rules: readonly ExecPolicyRule[];
  /** Sentences for people. */
  readonly errors: readonly string[];
  readonly autoReview: boolean;
  readonly approvalTimeoutSeconds?: number;
}

const FILE = 'exec-policy.json';
const NOTHING: UserPolicy = { rules: [], errors: [], autoReview: false };
const SHORTEST_WAIT_S = 30;
const LONGEST_WAIT_S = 3600;

export class UserRules {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  /** Told once for each change of the file. */
  readonly #onDamaged: (errors: readonly string[]) => void;
  #known: { readonly path: string; readonly stamp: string; readonly policy: UserPolicy } | undefined;

  constructor(scope: Pick<AccountScope, 'accountPath'>, onDamaged: (errors: readonly string[]) => void) {
    this.#scope = scope;
    this.#onDamaged = onDamaged;
  }

  /** The same object until the file changes. */
  readUserPolicy(): UserPolicy {
    const path = this.#scope.accountPath(FILE);
    const stamp = stampOf(path);
    const known = this.#known?.path === path ? this.#known : undefined;
    if (known?.stamp === stamp) return known.policy;
    const policy = stamp === '' ? NOTHING : read(path, known?.policy);
    this.#known = { path, stamp, policy };
    if (policy.errors.length > 0) this.#onDamaged(policy.errors);
    return policy;
  }

  /** A damaged file is set aside first. Fails when it can't be read at the moment. */
  save(rules: readonly ExecPolicyRule[], autoReview: boolean): void {
    const path = this.#scope.accountPath(FILE);
    const { errors } = this.readUserPolicy();
    let stored: Loose = {};
    if (stampOf(path) !== '') {
      const content = readFileSync(path, 'utf8');
      stored = objectIn(content) ?? {};
      if (errors.length > 0 && quarantineCorruptFile(path, errors[0] ?? '') === undefined) {
        throw new CodedError('RULES_UNREADABLE', t('命令策略文件无法读取，已暂停生效'));
      }
    }
    writeJsonAtomic(path, { ...stored, rules, autoReview });
    this.#known = undefined;
  }
}

/** Changes with the file; empty when there is none. */
function stampOf(path: string): string {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    return found ? `${found.ino} ${found.size} ${found.mtimeMs} ${found.ctimeMs}` : '';
  } catch {
    return 'unreadable';
  }
}

function read(path: string, last: UserPolicy = NOTHING): UserPolicy {
  let stored: Loose | undefined;
  try {
    stored = objectIn(readFileSync(path, 'utf8'));
  } catch {
    // It is told below.
  }
  if (!stored) {
    const rules = last.rules.filter(({ decision }) => decision !== 'allow');
    return { rules, errors: [t('命令策略文件无法读取，已暂停生效')], autoReview: false };
  }
  const { rules, errors } = rulesStillHolding(stored.rules ?? []);
  const approvalTimeoutSeconds = waitIn(stored.approvalTimeoutSeconds);
  return {
    rules,
    errors: errors.length > 0 ? [t('命令策略文件有误，已暂停生效'), ...errors] : [],
    autoReview: stored.autoReview === true,
    ...(approvalTimeoutSeconds !== undefined && { approvalTimeoutSeconds }),
  };
}

function objectIn(content: string): Loose | undefined {
  try {
    const stored = parseJsonFile(content);
    return isRecord(stored) ? stored : undefined;
  } catch {
    return undefined;
  }
}

/** The seconds that an agent may wait; nothing for what is no such number. */
export function waitIn(value: unknown): number | undefined {
  const seconds = finiteNumber(value);
  return seconds === undefined ? undefined : Math.round(Math.min(Math.max(seconds, SHORTEST_WAIT_S), LONGEST_WAIT_S));
}
