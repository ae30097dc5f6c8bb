// What the vendor tells everybody who uses this version.

export interface AnnouncementRequests {
  /** Its id: the user has seen it. */
  ANNOUNCEMENT_DISMISS: { asks: string; gets: undefined };
  /** Sends it again to a page that came late. */
  ANNOUNCEMENT_REQUEST: { gets: undefined };
}

export interface AnnouncementPushes {
  ANNOUNCEMENT: Announcement;
}

export interface Announcement {
  readonly id: string;
  readonly title: string;
  readonly text?: string;
  /** A web page that says more. */
  readonly address?: string;
}
