// The company's policy as the vendor's service hands it out: signed, for one account, and for a time. The last good one is
// kept, so that a service that doesn't answer, or somebody in between who changes the answer, lifts nothing before that time.

import { createPublicKey, type KeyObject, verify } from 'node:crypto';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, isRecord, jsonIn, type Loose, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import type { RequirementIssue } from './requirementFields.ts';
import { insteadOfPolicy, type ParsedRequirements, parseRequirements, type Requirements } from './requirements.ts';

export type EnvelopeError =
  | 'bad-envelope'
  | 'no-public-key'
  | 'bad-encoding'
  | 'bad-signature'
  | 'bad-payload'
  | 'account-mismatch'
  | 'account-unknown';

export type OpenedEnvelope =
  | { readonly payload: Loose & { readonly expiresAt: number } }
  | { readonly error: EnvelopeError };

export type CloudStatus =
  /** The service's answer holds. */
  | 'applied'
  /** An earlier one does. */
  | 'cached'
  /** The service has none for this account. */
  | 'none'
  | 'expired'
  | 'rejected'
  | 'unreachable';

export interface CloudResult {
  readonly status: CloudStatus;
  readonly requirements?: Requirements;
  readonly issues?: readonly RequirementIssue[];
  /** Milliseconds since 1970. */
  readonly expiresAt?: number;
  /** For people: why it isn't the newest that holds. */
  readonly message?: string;
  /** Of an earlier policy that holds: what became of the newest. */
  readonly newest?: CloudStatus;
}

const SIGNATURE_BYTES = 64;
const MAX_PAYLOAD_BYTES = 1_048_576;
const BASE64URL = /^[\w-]+$/;
const INITIAL_DELAY_MS = 5000;
const INTERVAL_MS = 6 * 60 * 60_000;

/** The key as it is built in: base64url of its 32 bytes. */
export function policyKey(encoded: string): KeyObject | undefined {
  if (encoded === '') return undefined;
  try {
    return createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: encoded }, format: 'jwk' });
  } catch {
    return undefined;
  }
}

/** Never fails. */
export function openEnvelope(
  envelope: unknown,
  publicKey: KeyObject | undefined,
  accountId: string | undefined,
): OpenedEnvelope {
  const { payload: sent, signature } = record(envelope);
  if (typeof sent !== 'string' || typeof signature !== 'string') return { error: 'bad-envelope' };
  if (!publicKey) return { error: 'no-public-key' };
  const [bytes, mark] = [sent, signature].map((part) =>
    BASE64URL.test(part) ? Buffer.from(part, 'base64url') : undefined,
  );
  if (!bytes || bytes.length > MAX_PAYLOAD_BYTES || mark?.length !== SIGNATURE_BYTES) return { error: 'bad-encoding' };
  if (!isSigned(bytes, publicKey, mark)) return { error: 'bad-signature' };
  const payload = jsonIn(bytes.toString());
  if (!isRecord(payload)) return { error: 'bad-payload' };
  const expiresAt = finiteNumber(payload.expiresAt);
  if (expiresAt === undefined) return { error: 'bad-payload' };
  const account = payload.account ?? undefined;
  if (account !== undefined && accountId === undefined) return { error: 'account-unknown' };
  if (account !== undefined && String(account) !== accountId) return { error: 'account-mismatch' };
  return { payload: { ...payload, expiresAt } };
}

function isSigned(bytes: Buffer, key: KeyObject, signature: Buffer): boolean {
  try {
    return verify(null, bytes, key, signature);
  } catch {
    return false;
  }
}

export interface CloudPolicyNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  /** Asks the service for the envelope; nothing when it has no policy to hand out. */
  readonly fetchEnvelope: () => Promise<unknown>;
  readonly publicKey: () => KeyObject | undefined | Promise<KeyObject | undefined>;
  /** Whose home is in use, also while nobody is signed in. */
  readonly accountId: () => string | undefined;
  readonly now?: () => number;
}

export class CloudPolicy {
  readonly #needs: CloudPolicyNeeds;
  /** The envelope as it came: whoever reads it checks it again. */
  readonly #kept: AccountFile<Loose>;

  constructor(needs: CloudPolicyNeeds) {
    this.#needs = needs;
    this.#kept = new AccountFile(needs.scope, 'cloud-policy.json', record);
  }

  /** What holds without asking the service. */
  async kept(otherwise: CloudResult = { status: 'none' }): Promise<CloudResult> {
    const envelope = this.#kept.read();
    if (envelope.payload === undefined) return otherwise;
    const found = this.#read(envelope, await this.#needs.publicKey());
    if (found.status === 'applied') {
      const { status: newest, message } = otherwise;
      return { ...found, status: 'cached', ...(message && { message, newest }) };
    }
    return otherwise.status === 'none' ? found : otherwise;
  }

  /** Never fails. */
  async fetch(): Promise<CloudResult> {
    let envelope: unknown;
    let publicKey: KeyObject | undefined;
    try {
      publicKey = await this.#needs.publicKey();
      envelope = await this.#needs.fetchEnvelope();
    } catch {
      return this.kept({ status: 'unreachable', message: t('连不上企业策略服务，会自动重试') });
    }
    if (envelope === undefined) return this.kept();
    const found = this.#read(envelope, publicKey);
    if (found.status !== 'applied') return this.kept(found);
    try {
      this.#kept.write(record(envelope));
    } catch {
      // It holds until the application ends, and is fetched again then.
    }
    return found;
  }

  #read(envelope: unknown, publicKey: KeyObject | undefined): CloudResult {
    const { now = Date.now, accountId } = this.#needs;
    const opened = openEnvelope(envelope, publicKey, accountId());
    if ('error' in opened) return { status: 'rejected', message: messageFor(opened.error) };
    const { expiresAt, requirements: policy } = opened.payload;
    if (expiresAt <= now()) return { status: 'expired', expiresAt, message: t('企业策略已过期，请联系企业管理员更新') };
    // The company decides nothing any more.
    if ((policy ?? undefined) === undefined) return { status: 'applied', expiresAt };
    return { status: 'applied', ...policyIn(policy), expiresAt };
  }
}

function policyIn(sent: unknown): ParsedRequirements {
  const source = t('云端企业策略');
  try {
    return parseRequirements(sent, source);
  } catch (error) {
    return insteadOfPolicy(error, source);
  }
}

function messageFor(error: EnvelopeError): string {
  if (error === 'account-mismatch' || error === 'account-unknown') return t('收到的企业策略不属于当前账号，没有采用');
  if (error === 'no-public-key') return t('这个版本不能核对企业策略的签名，没有采用');
  return t('收到的企业策略签名不对，没有采用，请联系企业管理员');
}

export interface PolicyCloudNeeds {
  readonly fetch: () => Promise<CloudResult>;
  /** Only when something has changed. */
  readonly onChange: (result: CloudResult) => unknown;
  readonly logger: Pick<Log, 'warn'>;
  readonly initialDelayMs?: number;
  readonly intervalMs?: number;
}

/** Asks soon after the start, then a few times a day. */
export function startPolicyCloud(needs: PolicyCloudNeeds) {
  const { fetch, onChange, logger, initialDelayMs = INITIAL_DELAY_MS, intervalMs = INTERVAL_MS } = needs;
  let isStopped = false;
  let lastSeen: string | undefined;

  /** One after the other: an older answer never replaces a newer one. */
  let running: Promise<unknown> = Promise.resolve();
  function refresh(): Promise<CloudResult> {
    const next = running.then(run);
    running = next.catch(() => {});
    return next;
  }

  async function run(): Promise<CloudResult> {
    const result = await fetch();
    const status = result.status === 'cached' ? 'applied' : result.status;
    const key = JSON.stringify([status, result.requirements], plainly);
    if (isStopped || key === lastSeen) return result;
    lastSeen = key;
    try {
      await onChange(result);
    } catch (error) {
      logger.warn('policy', 'policy cloud: apply failed', { error: messageOf(error) });
    }
    return result;
  }

  const first = setTimeout(refresh, initialDelayMs).unref();
  const repeated = setInterval(refresh, intervalMs).unref();
  return {
    /** Asks now. */
    refresh,
    stop(): void {
      isStopped = true;
      clearTimeout(first);
      clearInterval(repeated);
    },
  };
}

const plainly = (_: string, value: unknown): unknown => (value instanceof Map ? [...value] : value);
