// Chat programs on which AI employees answer: their accounts, and whether the messaging gateway has taken them.

export interface PlatformRequests {
  /** Its other fields are the account, as the chat program names them. */
  YELVO_API_PLATFORM_CONFIGURE: {
    asks: { readonly platform: ConfigurablePlatform; readonly [field: string]: string | number | boolean };
    gets: ConfiguredPlatform;
  };
  /** The account can come back: it is set aside, not deleted. */
  YELVO_API_PLATFORM_UNBIND: { asks: { readonly platform: string }; gets: PlatformOutcome };
  YELVO_API_WECOM_CONFIGURE: {
    asks: {
      readonly botId: string;
      readonly secret: string;
      /** Of the computer's owner, so that the employees know him. */
      readonly selfUserId?: string;
    };
    gets: ConfiguredPlatform;
  };
  /** While it waits, the answer says how the sign-in stands; once it is "confirmed", also whether it has taken effect. */
  YELVO_API_QQBOT_QR_STATUS: {
    asks: { readonly sessionId: string };
    gets: { readonly state: string; readonly restartedAutomatically?: boolean };
  };
  YELVO_API_WHATSAPP_PAIR_FINISH: { gets: PlatformOutcome };
}

/** Whose account is a few values. Others are joined by a code on the phone. */
export const CONFIGURABLE_PLATFORMS = [
  ...(['wecom_callback', 'qqbot', 'feishu', 'dingtalk', 'telegram'] as const),
  ...(['discord', 'signal', 'slack', 'matrix', 'bluebubbles'] as const),
] as const;
export type ConfigurablePlatform = (typeof CONFIGURABLE_PLATFORMS)[number];

export interface ConfiguredPlatform {
  readonly configured: boolean;
  /** It was only tried. */
  readonly dryRun: boolean;
  /** What runs has taken it. */
  readonly restartedAutomatically: boolean;
}

export interface PlatformOutcome {
  readonly ok: boolean;
  /** The gateway has started anew. */
  readonly restarted: boolean;
  /** For people. */
  readonly message: string;
}
