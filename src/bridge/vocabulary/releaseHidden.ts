// Features that this release builds in without showing a way to them. Whoever offers people a destination asks here first.

export const RELEASE_HIDDEN = Object.freeze({
  wecomTodos: true,
  mirawen: false,
  enterprisePanel: true,
  mySolutions: false,
  outboundCall: true,
});
type Flags = Readonly<Record<keyof typeof RELEASE_HIDDEN, boolean>>;

export const OUTBOUND_CALL_ROUTE = '/outbound-call';
export const MIRAWEN_ROUTE_PREFIX = '/solution-studio';
export const ENTERPRISE_SETTINGS_SECTION = 'company';

const isUnder = (path: string, prefix: string) => path === prefix || path.startsWith(`${prefix}/`);

/** `path` comes without a query. */
export function isReleaseHiddenPath(path: unknown, flags: Flags = RELEASE_HIDDEN): boolean {
  if (typeof path !== 'string') return false;
  return (
    (flags.mirawen && isUnder(path, MIRAWEN_ROUTE_PREFIX)) || (flags.outboundCall && isUnder(path, OUTBOUND_CALL_ROUTE))
  );
}

export const isReleaseHiddenSettingsSection = (section: unknown, flags: Flags = RELEASE_HIDDEN): boolean =>
  flags.enterprisePanel && typeof section === 'string' && section.trim() === ENTERPRISE_SETTINGS_SECTION;

/** Whether a link such as "/settings?section=company" leads to a hidden section. */
export function isReleaseHiddenSettingsLink(address: unknown, flags: Flags = RELEASE_HIDDEN): boolean {
  if (typeof address !== 'string') return false;
  const [path, query = ''] = address.split(/\?(.*)/s);
  return path === '/settings' && isReleaseHiddenSettingsSection(new URLSearchParams(query).get('section'), flags);
}
