// Skills: how things are done in this company, for AI employees to read before they work.

export interface SkillRequests {
  /** Changes what is given. */
  SKILL_ROUTING_STATUS: {
    asks: { readonly enabled?: boolean; readonly judge?: boolean } | undefined;
    gets: SkillRoutingStatus;
  };
  /** In the current language. */
  SKILL_LIST_INSTALLED: { gets: readonly InstalledSkill[] };
  /** Asks for "category/name". Null when there is no such skill. */
  SKILL_READ_CONTENT: { asks: string; gets: SkillContent | null };
  SETTINGS_SKILL_SWITCH: {
    asks: { readonly name: string; readonly enabled: boolean };
    gets: readonly InstalledSkill[];
  };
  SKILL_SYNC_GET_STATUS: { gets: SkillSyncStatus };
  /** Begins; how it goes is told by the status. */
  SKILL_SYNC_TRIGGER: { gets: { readonly ok: true } };
  /** What people have typed as the source of their skills; empty for the built-in one. */
  SETTINGS_SKILL_SOURCE_GET: { gets: TypedSkillSource };
  /** Asks for a folder; empty when nobody chose one. */
  SETTINGS_SKILL_SOURCE_PICK: { gets: string };
  /** Also begins to sync. */
  SETTINGS_SKILL_SOURCE_SET: {
    asks: TypedSkillSource;
    gets: { readonly ok: boolean; readonly message?: string };
  };
}

export interface SkillPushes {
  SKILL_SYNC_STATUS_CHANGED: SkillSyncStatus;
  /** The list has other numbers now. */
  SKILL_MARKET_STATS_CHANGED: Readonly<Record<string, never>>;
}

/** Whether employees are told which skill fits, and how many of the installed ones can be found so. */
export interface SkillRoutingStatus {
  readonly enabled: boolean;
  /** A model decides between them. */
  readonly judge: boolean;
  readonly ready: number;
  /** Their source doesn't say what they are for. */
  readonly pending: number;
  /** How well the search did in a test of the source. */
  readonly evalReportPath?: string;
}

export interface InstalledSkill {
  /** Of its folder. */
  readonly name: string;
  readonly category: string;
  readonly title: string;
  readonly summary: string;
  /** Of its folder. */
  readonly absPath: string;
  /** Whether AI employees find it. */
  readonly enabled: boolean;
  /** Where the public registry has it. */
  readonly clawhub?: RegistryRef;
  readonly marketStats?: MarketStats;
  /** When its content last changed, in milliseconds since 1970. */
  readonly updatedAt?: number;
  /** False for one that never says what to do. */
  readonly hasInstructions?: boolean;
}

/** Both in lower case. */
export interface RegistryRef {
  readonly owner: string;
  readonly slug: string;
}

export interface MarketStats {
  readonly downloads: number;
}

export interface SkillContent {
  readonly name: string;
  readonly category: string;
  /** Its `SKILL.md`. */
  readonly content: string;
}

export interface TypedSkillSource {
  /** "owner/repo", a web address, an SSH address or a path. */
  readonly raw: string;
  readonly branch: string;
}

export const SKILL_SYNC_STATES = ['idle', 'fetching', 'installing', 'failed'] as const;

export interface SkillSyncStatus {
  readonly state: (typeof SKILL_SYNC_STATES)[number];
  readonly totalSkills: number;
  readonly installedSkills: number;
  /** Where the skills are fetched from; empty for the built-in source. */
  readonly repoUrl: string;
  /** What kind of source that is, for people. */
  readonly sourceLabel: string;
  /** Skills, or parts of them, that were kept out, and why. */
  readonly blocked: readonly { readonly path: string; readonly reason: string }[];
  /** What went wrong and what to do. */
  readonly message?: string;
}
