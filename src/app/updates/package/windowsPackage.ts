// The application as an installer for Windows. It runs only when the system finds the publisher's own signature on it.

import { jsonIn, record, text } from '../../../base/loose.ts';
import { HotError } from '../hotError.ts';
import type { PackageKind } from './packageUpdates.ts';
import type { Programs } from './programs.ts';

const CHECK_MS = 2 * 60_000;
/** The path comes in a variable, so that nothing in it is a command. */
const QUESTION = `$s = Get-AuthenticodeSignature -LiteralPath $env:QUORVANE_INSTALLER
@{ status = "$($s.Status)"; publisher = $s.SignerCertificate.GetNameInfo('SimpleName', $false) } | ConvertTo-Json -Compress`;

export interface WindowsPackageNeeds {
  /** As it stands in the certificate. */
  readonly publisher: string;
  readonly programs: Programs;
}

export const windowsPackage = ({ programs, publisher }: WindowsPackageNeeds): PackageKind => ({
  manifestName: (channel) => `${channel}.yml`,
  choose: (files) => files.find(({ url }) => url.endsWith('.exe')),
  async prepare(installer) {
    const args = ['-NoProfile', '-NonInteractive', '-Command', QUESTION];
    const { output } = await programs.run('powershell.exe', args, CHECK_MS, { QUORVANE_INSTALLER: installer });
    const signature = record(jsonIn(output));
    if (signature.status === 'Valid' && publisher !== '' && text(signature.publisher) === publisher) return installer;
    throw new HotError('integrity', `The installer is not signed by ${publisher}: ${output.trim()}`);
  },
  handOver({ prepared }) {
    // It waits for this process to end, works without questions, and starts the application again.
    programs.start(prepared, ['/S', '--force-run'], { QUORVANE_UPDATE_PARENT_PID: String(process.pid) });
  },
});
