// Groups of employees, and the project manager who keeps their discussions together.

export interface GroupRequests {
  /** What the project manager is called. */
  PM_GET_NAME: { gets: { readonly displayName: string } };
  /** Without a name it is called as usual. */
  PM_SET_NAME: { asks: { readonly displayName: string }; gets: { readonly displayName: string } };
}

export interface GroupPushes {
  PM_NAME_CHANGED: { readonly displayName: string };
  /** The new card stands in the conversation. */
  PM_SUMMARY_POSTED: {
    readonly taskId: string;
    readonly conversationId: string;
    readonly pmName: string;
    /** The first line of the summary. */
    readonly summaryFirst: string;
    readonly utteranceId: string;
  };
}
