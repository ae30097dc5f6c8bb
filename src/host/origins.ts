/** Where the application's own pages live. Only they get a bridge; every other address is not ours. */
export const OWN_ORIGIN = 'http://quorvane.localhost';
/** Begins addresses of local media in pages, such as "quorvane-media://local/…". */
export const MEDIA_SCHEME = 'quorvane-media:';
