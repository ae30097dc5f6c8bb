// The experts, for looking at the pages: people can add some, change them and delete them again.

import type { ExpertDraft } from '../../src/bridge/requests/agents.ts';
import type { Employee } from '../bridge.ts';
import { employees } from './script.ts';

/**
 * Keeps the list of experts in one closure variable, starting from the script's employees. Each
 * change replaces the list, so lists handed out earlier stay as they were.
 */
export function scriptedExperts() {
  let all: readonly Employee[] = employees.map((expert, at) => ({
    ...expert,
    custom: false,
    ...(at > 0 && { systemPrompt: expert.description ?? '' }),
  }));
  const change = (id: string, changes: Partial<Employee>) => {
    all = all.map((expert) => (expert.id === id ? { ...expert, ...changes } : expert));
  };
  return {
    expertList: async () => all,
    expertCreate: async (draft: ExpertDraft) => {
      const id = `own-${all.length}`;
      all = [...all, { ...draft, id, custom: true }];
      return { ok: true, id };
    },
    // The roleId is split off to find the expert, so it doesn't end up as a field of the record.
    expertUpdate: async ({ roleId, ...draft }: ExpertDraft & { roleId: string }) => {
      change(roleId, draft);
      return { ok: true, id: roleId };
    },
    expertDelete: async (roleId: string) => {
      all = all.filter(({ id }) => id !== roleId);
      return { ok: true, deletedId: roleId };
    },
    // Without a profile the override is stored as an empty string, not removed.
    roleSetBrainOverride: async (roleId: string, profileId?: string) => change(roleId, { profileId: profileId ?? '' }),
  };
}
