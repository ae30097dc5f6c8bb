// Makes sure that the person at the computer is its user before a stored secret appears: by the system's own check where
// it has one (Windows Hello), else by a question. Whoever has just been checked isn't asked again for a while.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { askUser } from '../../../base/dialogs/dialogParent.ts';
import { text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';

const VALID_MS = 5 * 60_000;
const CHECK_TIMEOUT_MS = 60_000;

/** What people are told when the system asks them, by purpose. */
const reasons = { 'secret-reveal': i18nKey('Quorvane 要显示一个已保存的密钥') } as const;
export type IdentityPurpose = keyof typeof reasons;

export interface IdentityResult {
  readonly ok: boolean;
  readonly method: 'cached' | 'windows-hello' | 'confirm';
  readonly message?: 'IDENTITY_REJECTED';
}

export type RequireLocalIdentity = (purpose: IdentityPurpose) => Promise<IdentityResult>;

export interface IdentityChecks {
  /** Gives nothing where it isn't set up. */
  readonly windowsHello?: (reason: string) => Promise<boolean | undefined>;
  readonly confirm: (reason: string) => Promise<boolean>;
  readonly now?: () => number;
}

/** Gives the check, which never fails: an error counts as a refusal. */
export function localIdentity(checks: IdentityChecks = usualChecks()): RequireLocalIdentity {
  const { windowsHello, confirm, now = Date.now } = checks;
  const checkedAt = new Map<IdentityPurpose, number>();
  return async (purpose) => {
    if (now() - (checkedAt.get(purpose) ?? Number.NEGATIVE_INFINITY) < VALID_MS) return { ok: true, method: 'cached' };
    const reason = t(reasons[purpose]);
    const bySystem = await windowsHello?.(reason).catch(() => false);
    const ok = bySystem ?? (await confirm(reason).catch(() => false));
    const method = bySystem === undefined ? 'confirm' : 'windows-hello';
    if (!ok) return { ok, method, message: 'IDENTITY_REJECTED' };
    checkedAt.set(purpose, now());
    return { ok, method };
  };
}

const usualChecks = (): IdentityChecks => ({
  ...(process.platform === 'win32' && { windowsHello: windowsHelloDefault }),
  confirm: confirmByQuestion,
});

async function confirmByQuestion(reason: string): Promise<boolean> {
  const chosen = await askUser({
    kind: 'choose',
    tone: 'question',
    message: reason,
    detail: t('请确认是你本人在操作，并且没有旁人能看到屏幕。'),
    buttons: [t('显示密钥'), t('取消')],
    usual: 1,
  });
  return chosen === 0;
}

/** Written when Windows has begun to ask the person. */
const ASKING = 'ASKING';
const userConsent = (type: string) =>
  `[Windows.Security.Credentials.UI.${type},Windows.Security.Credentials.UI,ContentType=WindowsRuntime]`;
const windowsHelloScript = [
  `$ErrorActionPreference = 'Stop'`,
  'Add-Type -AssemblyName System.Runtime.WindowsRuntime',
  `$verifier = ${userConsent('UserConsentVerifier')}`,
  `$asTask = [WindowsRuntimeSystemExtensions].GetMethods() | Where-Object { $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation\`1' } | Select-Object -First 1`,
  'function Await($operation, $type) { $asTask.MakeGenericMethod($type).Invoke($null, @($operation)).GetAwaiter().GetResult() }',
  `$available = Await ($verifier::CheckAvailabilityAsync()) (${userConsent('UserConsentVerifierAvailability')})`,
  `if ($available -ne 'Available') { 'UNAVAILABLE'; exit 0 }`,
  `[Console]::Out.WriteLine('${ASKING}')`,
  `(Await ($verifier::RequestVerificationAsync($env:IDENTITY_REASON)) (${userConsent('UserConsentVerificationResult')})).ToString()`,
].join('; ');

export async function windowsHelloDefault(reason: string): Promise<boolean | undefined> {
  const run = promisify(execFile)('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', windowsHelloScript], {
    env: { ...process.env, IDENTITY_REASON: reason },
    timeout: CHECK_TIMEOUT_MS,
    windowsHide: true,
  });
  // What it wrote before it failed or was ended counts as well.
  const { stdout } = await run.catch((error) => ({ stdout: text(error.stdout) }));
  return windowsHelloVerdict(stdout);
}

/** Once Windows has asked, only a yes is one: nobody gets an easier question by waiting or by ending the check. */
export function windowsHelloVerdict(output: string): boolean | undefined {
  const [, verdict] = output.split(ASKING);
  return verdict === undefined ? undefined : /^\s*Verified/i.test(verdict);
}
