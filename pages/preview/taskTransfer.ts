// A file with tasks for the scripted main process. Its password is "fair2027".

import type { TaskFileInspection } from '../../src/bridge/requests/taskTransfer.ts';

const PASSWORD = 'fair2027';
const filePath = '/home/ann/Downloads/Trade fair.qvtask';
const names = ['Invitations', 'Stand and travel'];

/**
 * needsPassword stays true after the right password too; what tells an opened file apart is that
 * it has contents. The index sets the numbers: 'Invitations' has 4 steps and no trigger, 'Stand
 * and travel' 5 steps and 1 trigger.
 */
const opened: TaskFileInspection = {
  filePath,
  needsPassword: true,
  contents: {
    digest: 'a',
    chainTitle: 'Trade fair',
    tasks: names.map((name, index) => ({ name, steps: 4 + index, triggers: index })),
    missingRoles: ['Event planner'],
    missingSkills: [],
    missingConnectors: ['Travel agency'],
    localPaths: ['/Users/ben/Documents/guests.xlsx'],
  },
  connectors: [
    {
      ...{ id: 'crm', name: 'CRM', hasSecrets: true, secretFields: ['CRM_KEY'], existsLocally: true },
      transport: { kind: 'stdio', command: 'npx', args: ['-y', 'crm-mcp', '--api-key=******'] },
    },
    {
      ...{ id: 'calendar', name: 'Calendar', hasSecrets: false, secretFields: [], existsLocally: false },
      ...{ needsSignIn: true, transport: { kind: 'http', url: 'https://calendar.example/mcp' } },
    },
  ],
};

export const scriptedTransfer = (add: (name: string) => { readonly id: string; readonly name: string }) => ({
  workspaceTaskExport: async () => ({ ok: true }),
  // A call without an argument or a password counts as an empty password, which is answered with a
  // plain request for one. Only a password that is neither empty nor right gives an error.
  workspaceTaskImportInspect: async ({ password = '' } = {}): Promise<TaskFileInspection> => {
    if (password === PASSWORD) return opened;
    if (password === '') return { filePath, needsPassword: true };
    return { filePath, needsPassword: true, error: '密码不对，或文件在导出后被改动过', passwordError: true };
  },
  // add() runs for the last name first, and the second reversal puts the results back in the order
  // of the file. toReversed() copies, so `names` keeps its order for the next import.
  workspaceTaskImport: async () => ({
    tasks: names.toReversed().map(add).toReversed(),
    connectors: [],
  }),
});
