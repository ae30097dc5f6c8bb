// Keeps skills out that people have looked at and turned away. One whose content has changed since then is another skill.

import { access, rm } from 'node:fs/promises';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { AUDIT_FINDINGS, type AuditFindings, type ReviewedFinding } from './findings.ts';
import { skillDirectoryDigest, skillDirectoryStatKey } from './folderDigest.ts';
import { cleanSkillReferences } from './references.ts';
import { folderOf, isUnder, normalSkillPath } from './skillPath.ts';

const CHECKS_AT_ONCE = 8;

/** Whoever keeps it spares reading folders that haven't changed. */
export interface DigestCache {
  get(folder: string): FolderDigest | undefined;
  set(folder: string, digest: FolderDigest): unknown;
}

interface FolderDigest {
  readonly key: string;
  readonly digest: string;
}

export class ReviewedSkills {
  readonly #findings: ReadonlyMap<string, ReviewedFinding>;

  constructor({ rejected, duplicates }: AuditFindings = AUDIT_FINDINGS) {
    const copies = duplicates.flatMap(({ digest, keep, paths }) =>
      paths.filter((path) => path !== keep).map((path) => ({ path, digest, reason: 'duplicate', canonicalPath: keep })),
    );
    this.#findings = new Map([...rejected, ...copies].map((finding) => [finding.path, finding]));
  }

  /** What was found about the skill from that path in its source, if its folder is still the one that was looked at. */
  async reviewedSkillFinding(
    sourcePath: string,
    folder: string,
    { hideMissing = false, cache }: { readonly hideMissing?: boolean; readonly cache?: DigestCache } = {},
  ): Promise<ReviewedFinding | undefined> {
    const finding = this.#findings.get(normalSkillPath(sourcePath));
    if (!finding) return undefined;
    if (!(await exists(folder))) return hideMissing ? finding : undefined;
    try {
      const digest = await (cache ? cachedDigest(folder, cache) : skillDirectoryDigest(folder));
      return digest === finding.digest ? finding : undefined;
    } catch {
      // A folder that can't be read whole isn't known.
      return undefined;
    }
  }

  /** Removes them below `root`, and what other skills there say of them. */
  async removeReviewedSkills(root: string, prefix = ''): Promise<ReviewedFinding[]> {
    const candidates = [...this.#findings.values()].filter(({ path }) => isUnder(path, prefix));
    const checked = await mapLimit(candidates, CHECKS_AT_ONCE, async (finding) => {
      const folder = folderOf(root, finding.path, prefix);
      const isKnown = resolveWithinRoot(root, folder, { mustExist: true }).ok;
      return isKnown && (await this.reviewedSkillFinding(finding.path, folder)) ? { finding, folder } : undefined;
    });
    const found = checked.filter((each) => each !== undefined);
    for (const { folder } of found.toSorted((one, other) => other.folder.length - one.folder.length)) {
      await rm(folder, { recursive: true, force: true });
    }
    const removed = found.map(({ finding }) => finding);
    await cleanSkillReferences(root, removed, prefix);
    return removed;
  }
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

async function cachedDigest(folder: string, cache: DigestCache): Promise<string> {
  const key = await skillDirectoryStatKey(folder);
  const known = cache.get(folder);
  const digest = known?.key === key ? known.digest : await skillDirectoryDigest(folder);
  cache.set(folder, { key, digest });
  return digest;
}
