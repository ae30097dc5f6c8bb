// Makes sure that the person at the computer is its user before a stored secret appears: by the system's own check where
// it has one (Touch ID, Windows Hello), else by a question. Whoever has just been checked isn't asked again for a while.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { askUser } from '../../../base/dialogs/dialogParent.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';

const VALID_MS = 5 * 60_000;
const CHECK_TIMEOUT_MS = 60_000;

/** What people are told when the system asks them, by purpose. */
const reasons = { 'secret-reveal': i18nKey('Quorvane 要显示一个已保存的密钥') } as const;
export type IdentityPurpose = keyof typeof reasons;

export interface IdentityResult {
  readonly ok: boolean;
  readonly method: 'cached' | 'touch-id' | 'windows-hello' | 'confirm';
  readonly message?: 'IDENTITY_REJECTED';
}

export type RequireLocalIdentity = (purpose: IdentityPurpose) => Promise<IdentityResult>;

export interface IdentityChecks {
  /** The system's own. Gives nothing where it isn't set up. */
  readonly system?: {
    readonly method: 'touch-id' | 'windows-hello';
    readonly verify: (reason: string) => Promise<boolean | undefined>;
  };
  readonly confirm: (reason: string) => Promise<boolean>;
  readonly now?: () => number;
}

/** Gives the check, which never fails: an error counts as a refusal. */
export function localIdentity(checks: IdentityChecks = usualChecks()): RequireLocalIdentity {
  const { system, confirm, now = Date.now } = checks;
  const checkedAt = new Map<IdentityPurpose, number>();
  return async (purpose) => {
    const sinceCheck = now() - (checkedAt.get(purpose) ?? Number.NEGATIVE_INFINITY);
    // A clock that was set back must not prolong it, nor a night in which the computer slept.
    if (sinceCheck >= 0 && sinceCheck < VALID_MS) return { ok: true, method: 'cached' };
    const reason = t(reasons[purpose]);
    const bySystem = await system?.verify(reason).catch(() => false);
    const ok = bySystem ?? (await confirm(reason).catch(() => false));
    const method = bySystem === undefined ? 'confirm' : (system?.method ?? 'confirm');
    if (!ok) return { ok, method, message: 'IDENTITY_REJECTED' };
    checkedAt.set(purpose, now());
    return { ok, method };
  };
}

const systemChecks: Partial<Record<NodeJS.Platform, NonNullable<IdentityChecks['system']>>> = {
  darwin: { method: 'touch-id', verify: touchId },
  win32: { method: 'windows-hello', verify: windowsHelloDefault },
};
const usualChecks = (): IdentityChecks => ({ system: systemChecks[process.platform], confirm: confirmByQuestion });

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

/** Written when the system has begun to ask the person. */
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
  return verdictIn(stdout);
}

/** Asks for the finger, where there is no reader for the password. */
const touchIdScript = `
ObjC.import('LocalAuthentication');
function run([reason]) {
  const deviceOwner = 2;
  const context = $.LAContext.alloc.init;
  if (!context.canEvaluatePolicyError(deviceOwner, null)) return 'UNAVAILABLE';
  let answer;
  context.evaluatePolicyLocalizedReasonReply(deviceOwner, reason, (isOwner) => { answer = Boolean(isOwner); });
  $.NSFileHandle.fileHandleWithStandardOutput.writeData($('${ASKING}').dataUsingEncoding($.NSUTF8StringEncoding));
  while (answer === undefined) $.NSRunLoop.currentRunLoop.runUntilDate($.NSDate.dateWithTimeIntervalSinceNow(0.1));
  return answer ? 'Verified' : 'Refused';
}`;

async function touchId(reason: string): Promise<boolean | undefined> {
  const args = ['-l', 'JavaScript', '-e', touchIdScript, reason];
  const run = promisify(execFile)('osascript', args, { timeout: CHECK_TIMEOUT_MS });
  // A script that crashed has decided nothing.
  const written = ({ signal, stdout }: Loose) => ({
    stdout: /ABRT|BUS|ILL|SEGV|TRAP/.test(text(signal)) ? '' : text(stdout),
  });
  const { stdout } = await run.catch(written);
  return verdictIn(stdout);
}

/** Once the system has asked, only a yes is one: nobody gets an easier question by waiting or by ending the check. */
export function verdictIn(output: string): boolean | undefined {
  const [, verdict] = output.split(ASKING);
  return verdict === undefined ? undefined : /^\s*Verified/i.test(verdict);
}
