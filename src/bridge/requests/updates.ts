// New versions of the application.

export interface UpdateRequests {
  APP_UPDATE_STATUS: { gets: UpdateStatus };
  /** Looks for a new version now, and answers once it is there or isn't. */
  APP_UPDATE_CHECK: { gets: UpdateStatus };
  /** Uses the version that is ready, after a new start if it needs one. False: nothing is, or the user wants to go on working. */
  APP_UPDATE_APPLY: { gets: boolean };
  /** From now on versions of this channel are looked for, at once for the first time. */
  APP_UPDATE_SET_CHANNEL: { asks: { readonly channel: UpdateChannel }; gets: UpdateStatus };
}

export interface UpdatePushes {
  APP_UPDATE_STATUS_CHANGED: UpdateStatus;
}

/** "beta": whole new applications that not everybody gets yet. */
export type UpdateChannel = 'stable' | 'beta';

export interface UpdateStatus {
  /** False where new versions have to be installed by hand. */
  readonly supported: boolean;
  readonly channel: UpdateChannel;
  readonly supportedChannels: readonly UpdateChannel[];
  /** Of the code that runs, and of the application that was installed. */
  readonly codeVersion: string;
  readonly shellVersion: string;
  readonly isChecking: boolean;
  readonly download?: { readonly version: string; readonly percent: number };
  /** Runs from the next start on; a whole new application only once people agree to it. */
  readonly ready?: {
    readonly version: string;
    /** "pages": needs no new start, so work goes on meanwhile. */
    readonly kind: 'hot' | 'pages' | 'package';
    /** The vendor asks everybody to take it. */
    readonly mandatory?: true;
  };
  /** There is a newer version that only a new installation brings; with where to get it, if that is known. */
  readonly needsInstallation?: { readonly downloadUrl: string };
  /** Failed on this computer, and was replaced by the last good version. */
  readonly givenUp?: string;
  /** Why the last check failed, for people. */
  readonly hotError?: string;
  /** Milliseconds since 1970. */
  readonly lastSuccessfulCheckAt?: number;
}
