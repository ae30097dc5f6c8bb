// Which application may take the place of the installed one on macOS: one of the same maker, by what `codesign` says of both.

const OWN_ID = 'com.quorvane.yelvo-app';

/** Of the maker; settings of the build. Without them no change of identity is allowed. */
export interface MakerIdentity {
  /** SHA-1 of the maker's own signing certificate. */
  readonly certificate?: string;
  readonly team?: string;
}

export const extractDesignatedRequirement = (output: string): string =>
  output
    .split('\n')
    .map((line) => line.trim().replace(/\s+/g, ' '))
    .find((line) => line.startsWith('designated =>')) ?? '';

export function hasMatchingDesignatedRequirement(candidate: string, installed: string): boolean {
  const [one, other] = [candidate, installed].map(extractDesignatedRequirement);
  return one !== '' && one === other;
}

export function isOfficialDesignatedRequirement(output: string, { certificate, team }: MakerIdentity): boolean {
  const official = [
    ...(certificate ? [`designated => identifier "${OWN_ID}" and certificate root = h"${certificate}"`] : []),
    ...(team
      ? [
          `designated => identifier "${OWN_ID}" and anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.6] /* exists */ and certificate leaf[field.1.2.840.113635.100.6.1.13] /* exists */ and certificate leaf[subject.ou] = ${team}`,
        ]
      : []),
  ];
  return official.map((text) => text.toLowerCase()).includes(extractDesignatedRequirement(output).toLowerCase());
}

export const isAllowedIdentityTransition = (candidate: string, installed: string, maker: MakerIdentity): boolean =>
  hasMatchingDesignatedRequirement(candidate, installed) ||
  [candidate, installed].every((output) => isOfficialDesignatedRequirement(output, maker));

/** The check failed only because the system doesn't know the maker's own certificate. */
export function isMatchingUntrustedStableSelfSignedSeal(
  verification: string,
  candidate: string,
  installed: string,
  maker: MakerIdentity,
): boolean {
  const lines = verification
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const isUntrusted = (line: string) => line.includes('CSSMERR_TP_NOT_TRUSTED');
  const selfSigned = /^designated => identifier "com\.quorvane\.yelvo-app" and certificate root = h"[0-9a-f]{40}"$/i;
  return (
    lines.some(isUntrusted) &&
    lines.every((line) => isUntrusted(line) || /^In architecture:/i.test(line)) &&
    selfSigned.test(extractDesignatedRequirement(candidate)) &&
    isAllowedIdentityTransition(candidate, installed, maker)
  );
}

/** There the system lets nobody replace the application. */
export function isUnsafeMacUpdateLocation(bundle: string): boolean {
  const path = bundle.replaceAll('\\', '/');
  return path.includes('/AppTranslocation/') || path.startsWith('/Volumes/');
}
