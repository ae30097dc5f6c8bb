// The script of a window that shows Google's account sign-in page: adds what that page expects of a desktop browser
// wherever the browser lacks it. It gives the page no way to the main process.

const SIGN_IN_HOST = 'accounts.google.com';

const seconds = (milliseconds: number) => milliseconds / 1000;
const navigation = () => performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined;

/** The page's own timing, in seconds since 1970. */
function loadTimes() {
  const timing = navigation();
  const at = (sinceStart = 0) => seconds(performance.timeOrigin + sinceStart);
  const protocol = timing?.nextHopProtocol ?? '';
  return {
    requestTime: at(timing?.requestStart),
    startLoadTime: at(timing?.startTime),
    commitLoadTime: at(timing?.responseStart),
    finishDocumentLoadTime: at(timing?.domContentLoadedEventEnd),
    finishLoadTime: at(timing?.loadEventEnd),
    firstPaintTime: at(performance.getEntriesByName('first-paint')[0]?.startTime),
    firstPaintAfterLoadTime: 0,
    navigationType: 'Other',
    wasFetchedViaSpdy: protocol.startsWith('h'),
    wasNpnNegotiated: protocol !== '',
    npnNegotiatedProtocol: protocol,
    wasAlternateProtocolAvailable: false,
    connectionInfo: protocol,
  };
}

function csi() {
  const startE = Math.round(performance.timeOrigin);
  const onloadT = startE + Math.round(navigation()?.domContentLoadedEventEnd ?? 0);
  return { startE, onloadT, pageT: performance.now(), tran: 15 };
}

const app = {
  isInstalled: false,
  getDetails: () => null,
  getIsInstalled: () => false,
  runningState: () => 'cannot_run',
};

const vendor: unknown = Reflect.get(globalThis, 'chrome');
if (location.hostname === SIGN_IN_HOST && typeof vendor === 'object' && vendor !== null && !('loadTimes' in vendor)) {
  try {
    Object.assign(vendor, { loadTimes, csi, app });
  } catch {} // the page then works as far as it can without them
}
