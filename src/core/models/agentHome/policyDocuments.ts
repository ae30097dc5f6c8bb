// Lays down in the agent's home which policies are in force: command rules, what the company demands, what may be done
// unasked and which company data may be used. Each has a small file there, as long as there is such a policy.

import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { POLICY_FILES, POLICY_FOLDER, type PolicyDocuments } from '../../../../agent/contract.ts';
import { canonicalJson } from '../../../base/canonicalJson.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { jsonIn, present } from '../../../base/loose.ts';

type Requirements = PolicyDocuments['requirements'];

/** Each is read anew at every sync; nothing where there is no such policy. */
export interface PolicySources {
  readonly execRules: () => PolicyDocuments['exec-policy']['rules'];
  readonly ignoreLocalRules: () => boolean;
  /**
   * Undefined means that no time is set; 0 is a value and counts as a policy.
   */
  readonly approvalTimeoutSeconds: () => number | undefined;
  /** By the company's names; false closes a gate. */
  readonly adminGates: () => Readonly<Record<string, boolean | undefined>>;
  readonly allowedModes: () => Requirements['allowed_modes'];
  readonly requirements: () => Pick<Requirements, 'source' | 'agent' | 'instructions'> | undefined;
  readonly hooksManagedOnly: () => boolean;
  readonly readOnlySubpaths: () =>
    | { readonly patterns: readonly string[]; readonly onMatch: 'ask' | 'deny' }
    | undefined;
  readonly preauthorized: () => readonly string[];
  /**
   * Undefined says nothing about company data, while an empty list allows none of it. The two lead
   * to different results in `companyDataFrom`.
   */
  readonly dataSourceGrants: () => readonly string[] | undefined;
  /**
   * A missing source counts as two empty lists.
   */
  readonly dataResidency?: () => {
    readonly noEgressSources: readonly string[];
    readonly privateModelHosts: readonly string[];
  };
}

export interface PolicySyncNeeds {
  /**
   * Asked at every sync, so a change of home is followed. Without a home the sync does nothing.
   */
  readonly agentHome: () => string | undefined;
  readonly sources: PolicySources;
  readonly log: Log;
}

type PolicyName = keyof PolicyDocuments;
/**
 * 'unchanged' also covers a policy that has neither a document nor a file.
 */
type FileOutcome = 'written' | 'removed' | 'unchanged' | 'failed';

/**
 * `files` is empty when the sync ended before the first file: no home, a source that threw, no
 * folder to be made, or nothing to put into a new one.
 */
export interface PolicySyncResult {
  readonly agentHome?: string;
  readonly files: Readonly<Partial<Record<string, FileOutcome>>>;
}

const SOURCE = 'policy';
/** Changes often come in bursts. */
const SYNC_DELAY_MS = 200;
/**
 * Longer instructions are cut here, not refused.
 */
const MAX_INSTRUCTIONS = 16_000;

/** How the agent names the gates that it knows. */
const GATE_SNAKE: Readonly<Record<string, string>> = {
  localAutomation: 'local_automation',
  embeddedBrowser: 'embedded_browser',
  externalBrowser: 'external_browser',
  computerUse: 'computer_use',
};

/** Never fails: what goes wrong stands in the log, and the other files are still written. */
export function syncDesktopPolicy({ agentHome, sources, log }: PolicySyncNeeds, reason: string): PolicySyncResult {
  const home = agentHome();
  if (!home) return { files: {} };
  const folder = join(home, POLICY_FOLDER);
  let documents: ReturnType<typeof documentsFrom>;
  try {
    // All documents are computed before a file is touched. When a source throws, the files from
    // the last sync stay as they are, and a policy isn't taken for withdrawn.
    documents = documentsFrom(sources);
  } catch (error) {
    log.warn(SOURCE, 'desktop policy sync: failed to compute policy documents', { reason, error: messageOf(error) });
    return { agentHome: home, files: {} };
  }
  if (!existsSync(folder)) {
    // Without policies no folder is made. One that exists already is still gone through, because
    // files of former policies may have to be removed.
    if (Object.values(documents).every((document) => document === undefined)) return { agentHome: home, files: {} };
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
    } catch (error) {
      log.warn(SOURCE, 'desktop policy sync: cannot create policy directory', { folder, error: messageOf(error) });
      return { agentHome: home, files: {} };
    }
  }
  const files = Object.fromEntries(
    POLICY_FILES.map((name): [string, FileOutcome] => {
      const file = `${name}.json`;
      try {
        // The `try` stands inside the loop, so one failing file costs only its own outcome. An
        // undefined document asks for the removal of its file.
        return [file, writeOrRemove(join(folder, file), documents[name])];
      } catch (error) {
        log.warn(SOURCE, 'desktop policy sync: write failed', { file, reason, error: messageOf(error) });
        return [file, 'failed'];
      }
    }),
  );
  // A sync that changed nothing leaves no line in the log.
  const changed = Object.entries(files).filter(([, outcome]) => outcome === 'written' || outcome === 'removed');
  if (changed.length > 0) {
    log.info(SOURCE, 'desktop policy sync: updated', { reason, files: Object.fromEntries(changed) });
  }
  return { agentHome: home, files };
}

/** What somebody else changed in the file is put right again. */
function writeOrRemove(path: string, document: unknown): FileOutcome {
  // The file is read each time instead of remembering the last write; that is how changes from
  // outside are noticed.
  const stored = existsSync(path) ? readFileSync(path, 'utf8') : undefined;
  if (document === undefined) {
    if (stored === undefined) return 'unchanged';
    rmSync(path);
    return 'removed';
  }
  // Both sides go through the same serialisation, so a file that differs only in spacing isn't
  // written again.
  if (stored !== undefined && canonicalJson(jsonIn(stored)) === canonicalJson(document)) return 'unchanged';
  writeJsonAtomic(path, document);
  return 'written';
}

/**
 * The mapped type asks for an entry per policy name, so a name added to the contract doesn't
 * compile until it is handled here.
 */
function documentsFrom(sources: PolicySources): { readonly [Name in PolicyName]: PolicyDocuments[Name] | undefined } {
  const rules = sources.execRules();
  const ignoreLocalRules = sources.ignoreLocalRules();
  const timeout = sources.approvalTimeoutSeconds();
  // Any one of the three is enough. With no rules, local rules in force and a timeout of 0, there
  // is still a document, with an empty list of rules.
  const hasRules = rules.length > 0 || ignoreLocalRules || timeout !== undefined;
  const entries = sources.preauthorized();
  return {
    'exec-policy': hasRules
      ? present({ version: 1, rules, ignore_local_rules: ignoreLocalRules, approval_timeout_seconds: timeout } as const)
      : undefined,
    requirements: requirementsFrom(sources),
    preauthorized: entries.length > 0 ? { version: 1, entries } : undefined,
    'data-source-grants': companyDataFrom(sources),
  };
}

function companyDataFrom({
  dataSourceGrants,
  dataResidency,
}: PolicySources): PolicyDocuments['data-source-grants'] | undefined {
  const allowed = dataSourceGrants();
  const { noEgressSources = [], privateModelHosts = [] } = dataResidency?.() ?? {};
  // An empty array is truthy, so `allowed: []` stays, while the two residency lists are left out
  // when empty. Grants of [] give `{ version: 1, allowed: [] }`; undefined grants without
  // residency give no document, and an existing file is then removed.
  const facts = {
    ...(allowed && { allowed }),
    ...(noEgressSources.length > 0 && { no_egress: noEgressSources }),
    ...(privateModelHosts.length > 0 && { private_hosts: privateModelHosts }),
  };
  return Object.keys(facts).length > 0 ? { version: 1, ...facts } : undefined;
}

function requirementsFrom(sources: PolicySources): Requirements | undefined {
  // Gates missing from `GATE_SNAKE` and gates set to undefined drop out; false stays. So `{
  // computerUse: false, unknown: false }` becomes `{ computer_use: false }`.
  const gates = Object.entries(sources.adminGates()).flatMap(([gate, isOpen]) => {
    const name = GATE_SNAKE[gate];
    return name && isOpen !== undefined ? [[name, isOpen] as const] : [];
  });
  const subpaths = sources.readOnlySubpaths();
  const { source, agent, instructions } = sources.requirements() ?? {};
  // Fields that are undefined must not survive, because the count of keys below decides whether
  // there is a document. For the same reason a false `hooksManagedOnly` is turned into undefined:
  // alone it would otherwise keep a file alive.
  const facts = present({
    source,
    agent,
    instructions: instructions?.slice(0, MAX_INSTRUCTIONS),
    admin_gates: gates.length > 0 ? Object.fromEntries(gates) : undefined,
    allowed_modes: sources.allowedModes(),
    hooks_managed_only: sources.hooksManagedOnly() || undefined,
    read_only_subpaths: subpaths && { patterns: subpaths.patterns, on_match: subpaths.onMatch },
  });
  return Object.keys(facts).length > 0 ? { version: 1, ...facts } : undefined;
}

/** Syncs at once and soon after each change. `follow` gives the function that ends a subscription. */
export function installDesktopPolicySync(
  needs: PolicySyncNeeds,
  follow: readonly ((changed: (reason: string) => void) => () => void)[],
): () => void {
  let timer: NodeJS.Timeout | undefined;
  // Each change starts the wait again, and the last reason is the one logged: changes at 0 and 150
  // ms give one sync at 350 ms. `unref` lets the process end while a sync is still waiting.
  const scheduleDesktopPolicySync = (reason: string) => {
    clearTimeout(timer);
    timer = setTimeout(() => syncDesktopPolicy(needs, reason), SYNC_DELAY_MS).unref();
  };
  // Subscribing comes before the first sync, so a change reported from here on already schedules
  // another one.
  const ends = follow.map((subscribe) => subscribe(scheduleDesktopPolicySync));
  syncDesktopPolicy(needs, 'startup');
  return () => {
    // Without this a sync that is still waiting would run after the end.
    clearTimeout(timer);
    for (const end of ends) end();
  };
}
