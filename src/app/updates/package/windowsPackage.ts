// The application as an installer for Windows. It runs only when the system finds the publisher's own signature on it.

import { jsonIn, record, text } from '../../../base/loose.ts';
import { runPowerShell } from '../../../base/processes/systemScript.ts';
import { HotError } from '../hotError.ts';
import { isSameRelease } from '../version.ts';
import type { PackageKind } from './packageUpdates.ts';
import type { Programs } from './programs.ts';

const CHECK_MS = 2 * 60_000;
const QUESTION = `$s = Get-AuthenticodeSignature -LiteralPath $env:QUORVANE_INSTALLER
$v = (Get-Item -LiteralPath $env:QUORVANE_INSTALLER).VersionInfo.ProductVersion
@{ status = "$($s.Status)"; publisher = $s.SignerCertificate.GetNameInfo('SimpleName', $false); version = "$v" } | ConvertTo-Json -Compress`;

/** As JSON. */
const readSignature = (installer: string): Promise<string> =>
  runPowerShell(QUESTION, { env: { QUORVANE_INSTALLER: installer }, timeoutMs: CHECK_MS });

export interface WindowsPackageNeeds {
  /** As it stands in the certificate. */
  readonly publisher: string;
  readonly programs: Pick<Programs, 'start'>;
  readonly signatureOf?: (installer: string) => Promise<string>;
}

export const windowsPackage = ({
  programs,
  publisher,
  signatureOf = readSignature,
}: WindowsPackageNeeds): PackageKind => ({
  channels: ['stable', 'beta'],
  manifestName: (channel) => `${channel}.yml`,
  choose: (files) => files.find(({ url }) => url.endsWith('.exe')),
  async prepare(installer, _folder, version) {
    const found = await signatureOf(installer);
    const signature = record(jsonIn(found));
    if (signature.status !== 'Valid' || publisher === '' || signature.publisher !== publisher) {
      throw new HotError('signer', `The installer is not signed by ${publisher}: ${found}`);
    }
    if (isSameRelease(text(signature.version), version)) return installer;
    throw new HotError('integrity', `The installer is not that of ${version}: ${found}`);
  },
  // It waits for this process to end, asks nothing, and starts the application again.
  handOver: ({ prepared }) =>
    programs.start(prepared, ['/S', '--force-run'], { QUORVANE_UPDATE_PARENT_PID: String(process.pid) }),
});
