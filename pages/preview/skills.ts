// The skills of the scripted main process.

import type { MarketItem } from '../../src/bridge/requests/packages.ts';
import type { InstalledSkill, SkillRoutingStatus, SkillSyncStatus } from '../../src/bridge/requests/skills.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * The state lives in variables of this closure, so a second call starts afresh. Changes replace
 * the arrays and objects instead of writing into them, so a list handed out earlier keeps its old
 * content.
 */
export function scriptedSkills({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  // The map fills in what the entries share: `invoice-check` gets the path `/skills/invoice-check`
  // and starts enabled.
  let skills: readonly InstalledSkill[] = [
    {
      name: 'meeting-minutes',
      category: 'office',
      title: 'Meeting minutes',
      summary: 'Decisions, to-dos, open questions.',
    },
    {
      name: 'invoice-check',
      category: 'finance',
      title: 'Invoice check',
      summary: 'Checks an invoice before it is paid.',
    },
  ].map((skill) => ({ ...skill, absPath: `/skills/${skill.name}`, enabled: true }));
  let typed = { raw: '', branch: '' };
  let status: SkillSyncStatus = {
    state: 'idle',
    totalSkills: 3,
    installedSkills: 2,
    repoUrl: 'https://cloud.example/skills.tar.gz',
    sourceLabel: 'Official skills',
    blocked: [{ path: 'office/free-gift', reason: 'Asks AI employees to break their rules' }],
  };
  // Pushes both states in a row without waiting. `fetching` goes into a copy, so getStatus keeps
  // answering with the stored state throughout.
  const sync = async () => {
    push('skill-sync', { ...status, state: 'fetching' });
    push('skill-sync', status);
    return { ok: true as const };
  };
  let routing: SkillRoutingStatus = { enabled: true, judge: false, ready: 2, pending: 3 };
  return {
    getStatus: async () => status,
    trigger: sync,
    onStatusChanged: hear('skill-sync'),
    onMarketStatsChanged: hear('skill-market-stats'),
    source: async () => typed,
    pickSource: async () => '/home/ann/skills',
    // A space in the address is refused before anything changes, as a returned message and not as
    // an exception. Otherwise `status` must be replaced before sync runs, because sync pushes
    // whatever `status` holds then.
    setSource: async (raw: string, branch: string) => {
      if (raw.includes(' ')) return { ok: false, message: `${raw} is no address of skills.` };
      typed = { raw, branch };
      status = { ...status, sourceLabel: raw || 'Official skills' };
      return sync();
    },
    list: async () => skills,
    // Keeps nothing between calls. Without an argument the answer follows the skill; any object,
    // even an empty one, counts as a choice of one's own.
    connectorRoutingSettings: async (change?: { readonly judge?: boolean }) => ({
      judge: change?.judge ?? false,
      followsSkill: change === undefined,
    }),
    // Reads and writes in one: spreading an undefined `change` adds nothing, so a call without an
    // argument returns the current values.
    routingStatus: async (change?: Partial<SkillRoutingStatus>) => {
      routing = { ...routing, ...change };
      return routing;
    },
    // Makes the text from the path alone, without looking into `skills`: `office/meeting-minutes`
    // gives the category `office` and the name `meeting-minutes`. Without a slash the name is
    // empty.
    read: async (path: string) => {
      const [category = '', name = ''] = path.split('/');
      return {
        name,
        category,
        content: `---\nname: ${name}\n---\n# Steps\n\n1. Read **all** of it.\n2. Check each sum.\n`,
      };
    },
    setEnabled: async (name: string, enabled: boolean) => {
      skills = skills.map((skill) => (skill.name === name ? { ...skill, enabled } : skill));
      return skills;
    },
  };
}

export function scriptedMarket({ hear }: Pick<Surroundings, 'hear'>) {
  const item = (id: string, name: string, description: string): MarketItem => ({
    ...{ id, name, description, category: 'office', version: '1.0.0', path: `office/${id}`, status: 'not-installed' },
  });
  let items: readonly MarketItem[] = [
    item('nda-check', 'NDA check', 'Finds what people regret in a non-disclosure agreement.'),
    { ...item('cash-forecast', 'Cash forecast', 'Finds the tightest of the next weeks.'), status: 'update-available' },
    { ...item('minutes', 'Meeting minutes', 'Decisions, to-dos, open questions.'), bundled: true },
  ];
  // An id that is not in the list changes nothing.
  const become = (id: string, status: MarketItem['status']) => {
    items = items.map((each) => (each.id === id ? { ...each, status } : each));
  };
  return {
    onProgress: hear('package-progress'),
    catalog: async () => ({ kind: 'skill', items }),
    // Takes effect at once and pushes no progress; the next catalog call shows the new status,
    // also for an item that had an update waiting.
    download: async (_kind: string, id: string) => become(id, 'installed'),
    remove: async (_kind: string, id: string) => become(id, 'not-installed'),
  };
}
