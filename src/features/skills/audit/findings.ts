// What people have found when they looked through skills: those turned away, and copies of others. A finding holds for the
// very content that was looked at. Whoever changes these lists raises the revision: then libraries are looked through anew.

import type { CompetitorFinding } from './competitors.ts';

export interface ReviewedFinding {
  /** Of the skill in its source, with "/". */
  readonly path: string;
  /** Of its folder, see `skillDirectoryDigest`. */
  readonly digest: string;
  readonly reason: string;
  /** The one that stays, for a copy. */
  readonly canonicalPath?: string;
}

export interface AuditFindings {
  readonly rejected: readonly ReviewedFinding[];
  readonly duplicates: readonly {
    readonly digest: string;
    readonly keep: string;
    readonly paths: readonly string[];
  }[];
}

export const SKILL_AUDIT_REVISION = '2026-12-30.1';

export const AUDIT_FINDINGS: AuditFindings = { rejected: [], duplicates: [] };

/** Skills that serve only another assistant, though neither name nor description says so. */
export const COMPETITOR_FINDINGS: readonly CompetitorFinding[] = [];
