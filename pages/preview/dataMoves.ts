// A file with an account's data for the scripted main process. Its migration key is "right", the code "123456".

import type { DataFileInspection, DataMove } from '../../src/bridge/requests/dataMoves.ts';
import type {
  MigrationArtifacts,
  MigrationOptions,
  MigrationProgress,
  MigrationSource,
  MigrationState,
  MigrationSummary,
} from '../../src/bridge/requests/migration.ts';
import { MIGRATION_SCOPES, type MigrationScope } from '../../src/bridge/vocabulary/migration.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Plays two ways of bringing data in: a file exported from an account, and a migration from other
 * assistants. Exports and accepted imports are written to a shared history, while refused imports
 * leave no trace there. An import wants the code and the key, checked in that order. The migration
 * sends its progress on the 'migration' channel while it runs and then returns a summary. Its
 * figures are fixed and agree with each other, so change them together.
 */
const KEY = 'right';
const categories = [
  { id: 'conversations', label: '对话', preselected: true },
  { id: 'workflows', label: '任务和工作流', preselected: true },
  { id: 'media', label: '视频素材和成片（体积大）', preselected: false },
];
const file = '/home/ann/Documents/Quorvane-2026-12-30.qvbk';
/**
 * Inspecting the file returns this header, and the history takes its creation time from it, so all
 * moves bear the same time.
 */
const header = {
  ...{ createdAt: '2026-12-30T09:00:00.000Z', appVersion: '1.0.0', binding: 'account' as const },
  categories: ['对话', '任务和工作流'],
};

export function scriptedDataMoves(onProgress: unknown) {
  const moves: DataMove[] = [];
  // The newest move goes to the front. The id is the length before the insertion, so the first
  // move is "0" and the second "1", and ids stay distinct as nothing is removed.
  const note = (type: DataMove['type'], status: DataMove['status']) =>
    moves.unshift({
      id: String(moves.length),
      type,
      at: header.createdAt,
      file,
      binding: 'account',
      categories: [],
      status,
    });
  return {
    categories: async () => categories,
    exportData: async () => {
      note('export', 'done');
      return { ok: true, path: file, migrationKey: 'K7QM-2WXE-9RTA-HB4N-YC6P-3VDF' };
    },
    inspect: async (): Promise<DataFileInspection> => ({ ok: true, file, sizeBytes: 1, header, accountMatch: true }),
    sendVerifyCode: async () => ({ ok: true, target: '138****0001', requestId: 'r' }),
    importData: async (_file: string, migrationKey: string, code: string) => {
      // The code is checked first, so with both wrong the message speaks of the code alone.
      if (code !== '123456') return { ok: false, message: '验证码不正确' };
      if (migrationKey !== KEY) return { ok: false, message: '解密失败：密钥不正确（请核对导出时展示的迁移密钥）' };
      // Noted as 'staged', not 'done': the answer asks for a restart to finish the import.
      note('import', 'staged');
      return { ok: true, needsRestart: true };
    },
    // A copy, so a list already handed out doesn't grow with later moves.
    history: async () => [...moves],
    restart: async () => {},
    onProgress,
  };
}

/**
 * The 128 sessions return as the total in the progress. All three sources share this object, even
 * the one that isn't detected.
 */
const artifacts: MigrationArtifacts = {
  ...{ skills: 6, agents: 2, commands: 3, identity: true, memoryDirs: 4 },
  ...{ sessions: 128, spaces: 9, connectors: 2 },
};

/** What other assistants hold, and how it comes over. */
export function scriptedMigration({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  const tell = (progress: MigrationProgress) => push('migration', progress);
  let state: MigrationState = { lastRunAt: null, dismissed: false, runForSources: [], scope: MIGRATION_SCOPES };
  return {
    scan: async (): Promise<readonly MigrationSource[]> => [
      { id: 'claude-code', displayName: 'Claude Code', detected: true, rootPath: '/home/ann/.claude', artifacts },
      { id: 'ruzurida', displayName: 'RuzuRida', detected: false, rootPath: '/home/ann/.ruzurida', artifacts },
      { id: 'hermes', displayName: 'Hermes', detected: true, rootPath: '/home/ann/.hermes', artifacts },
    ],
    getState: async () => state,
    setScope: async (scope: readonly MigrationScope[]) => ({ ...state, scope }),
    async run({ scope = [] }: MigrationOptions): Promise<MigrationSummary> {
      // Twenty steps of 20 ms, about 0.4 s in all. The count goes from 0 to 19 of 128, so the end
      // shows in the returned summary and not in a full count.
      for (let done = 0; done < 20; done++) {
        tell({ source: 'Claude Code', scope: 'tasks', done, total: 128 });
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      return {
        ...{ copiedFiles: 31, skippedFiles: 0, identityAppended: true, perSource: {}, scope },
        perScope: Object.fromEntries(scope.map((one) => [one, { added: one === 'tasks' ? 100 : 4, skipped: 1 }])),
        notes: ['还有 28 个更早的会话这次没有带，再同步一次会接着带。'],
        errors: [
          {
            path: '/home/ann/.claude/skills/fast-money',
            reason: '技能「fast-money」未通过安全检查：会读取密钥，未迁移。',
          },
        ],
      };
    },
    async dismiss() {
      state = { ...state, dismissed: true };
    },
    onProgress: hear('migration'),
    onFailed: hear('migration-failed'),
  };
}
