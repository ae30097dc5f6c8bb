// A notice on the desktop, which people see whatever window is in front. The page of a window lends its right to notify.

export interface Notice {
  readonly title: string;
  readonly body?: string;
  /** Without a sound. */
  readonly silent?: boolean;
  /** The user clicked on it. */
  clicked?(): void;
  /** It went, by itself or because somebody closed it. */
  closed?(): void;
}

export interface ShownNotice {
  close(): void;
}
