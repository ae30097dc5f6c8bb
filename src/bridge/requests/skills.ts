// Skills: how things are done in this company, for AI employees to read before they work.

export interface SkillRequests {
  /** In the current language. */
  SKILL_LIST_INSTALLED: { gets: readonly InstalledSkill[] };
  /** Asks for "category/name". Null when there is no such skill. */
  SKILL_READ_CONTENT: { asks: string; gets: SkillContent | null };
  SETTINGS_SKILL_SWITCH: {
    asks: { readonly name: string; readonly enabled: boolean };
    gets: readonly InstalledSkill[];
  };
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
}

export interface SkillContent {
  readonly name: string;
  readonly category: string;
  /** Its `SKILL.md`. */
  readonly content: string;
}
