// The skills of the scripted main process.

import type { InstalledSkill } from '../../src/bridge/requests/skills.ts';

export function scriptedSkills() {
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
  return {
    list: async () => skills,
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
